// Types shared by the facility events: the party of a supplementary service, presence, and charges.
#pragma once

#include "common/voip/party.h"

namespace tarv_os {

// A party of a supplementary service. A number without digits is stored as none.
struct fty_party {
    party_number number;
    ucs2_text name;
    text id; // an address in UTF-8

    fty_party() = default;
    fty_party(const party_number& number, ucs2_text name = {}, text id = {});
    static fty_party from_text(std::string_view number, std::string_view name, text id);
    friend bool operator==(const fty_party&, const fty_party&) = default;
};

namespace presence {
enum status : uint32_t { open, closed, unset };
enum activity : uint32_t {
    none,
    appointment,
    away,
    breakfast,
    busy,
    dinner,
    holiday,
    in_transit,
    looking_for_work,
    lunch,
    meal,
    meeting,
    on_the_phone,
    other,
    performance,
    permanent_absence,
    playing,
    presentation,
    shopping,
    sleeping,
    spectator,
    steering,
    travel,
    tv,
    unknown,
    vacation,
    working,
    worship,
    dnd,
};
} // namespace presence

const char* presence_status_name(uint32_t status);            // null for other values
presence::status presence_status_from_name(const char* name); // unset for an unknown one
const char* presence_activity_name(uint32_t activity);
presence::activity presence_activity_from_name(const char* name);

// An amount of money: the value times 0.001, 0.01, 0.1, 1, 10, 100 or 1000 for the multipliers 0 to
// 6; empty for others.
std::string charge_amount_text(uint32_t value, unsigned multiplier);

} // namespace tarv_os
