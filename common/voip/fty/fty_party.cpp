#include "common/voip/fty/fty_party.h"

#include "common/lib/enum_words.h"
#include "common/lib/str.h"

namespace tarv_os {

fty_party::fty_party(const party_number& number, ucs2_text name, text id)
    : number(number.if_digits()), name(std::move(name)), id(std::move(id)) {}

fty_party fty_party::from_text(std::string_view number, std::string_view name, text id) {
    return {party_number::from_text(number), ucs2_text::from_utf8(name, 128), std::move(id)};
}

// ---- Presence

constexpr enum_words<presence::status> status_names{"open", "closed", nullptr};

constexpr enum_words<presence::activity> activity_names{
    "",
    "appointment",
    "away",
    "breakfast",
    "busy",
    "dinner",
    "holiday",
    "in-transit",
    "looking-for-work",
    "lunch",
    "meal",
    "meeting",
    "on-the-phone",
    "other",
    "performance",
    "permanent-absence",
    "playing",
    "presentation",
    "shopping",
    "sleeping",
    "spectator",
    "steering",
    "travel",
    "tv",
    "unknown",
    "vacation",
    "working",
    "worship",
    "dnd",
};

const char* presence_status_name(uint32_t status) {
    return status_names.word_of(static_cast<presence::status>(status), nullptr);
}

presence::status presence_status_from_name(const char* name) {
    return status_names.value_of(name).value_or(presence::unset);
}

const char* presence_activity_name(uint32_t activity) {
    return activity_names.word_of(static_cast<presence::activity>(activity), nullptr);
}

presence::activity presence_activity_from_name(const char* name) {
    return activity_names.value_of(name).value_or(presence::none);
}

// ---- Charges

std::string charge_amount_text(uint32_t value, unsigned multiplier) {
    static constexpr uint64_t factors[] = {1, 10, 100, 1000};
    switch (multiplier) {
    case 0:
        return lib_string("%u.%03u", value / 1000, value % 1000);
    case 1:
        return lib_string("%u.%02u", value / 100, value % 100);
    case 2:
        return lib_string("%u.%u", value / 10, value % 10);
    case 3 ... 6:
        return lib_string("%u.00", value * factors[multiplier - 3]);
    default:
        return {};
    }
}

} // namespace tarv_os
