#include "common/dect/radio/registration/master_profile.h"

#include "common/lib/str.h"

namespace tarv_os {

bool master_profile::has_id(std::string_view id) const {
    return str::equal_nocase(id_, id);
}

// Keeps only the names of a list such as "telephoneNumber:+49,mobile"; the rest is for masters.
static std::string names_alone(std::string_view attributes) {
    std::string names;
    bool in_name = true;
    for (const char c : attributes) {
        in_name = c == ',' || (in_name && c != ':');
        if (in_name)
            names += c;
    }
    return names;
}

static void apply_search(master_settings& settings, const dect_directory_search& search) {
    const auto str = [](const text& value) { return std::string(value.view()); };
    settings.directory = {.server = str(search.server),
                          .user = str(search.user),
                          .password = str(search.password),
                          .base = str(search.base),
                          .name_attributes = str(search.name_attributes),
                          .number_attributes = names_alone(search.number_attributes)};
    number_settings& numbers = settings.numbers;
    numbers.clear();
    numbers.set("cc", search.cc);
    numbers.set("ac", search.ac);
    numbers.set("ntp", search.ntp);
    numbers.set("itp", search.itp);
    numbers.set("col", search.col);
    numbers.set("pbx", search.subscriber);
}

void master_profile::apply(const radio_info& received) {
    constexpr size_t longest_id = 31;
    if (received.id)
        id_ = str::copy_utf8(received.id, longest_id);
    dev_mm_support_ = static_cast<uint8_t>(received.dev_mm_support);
    settings_.mirror = received.mirror;
    settings_.conf_unit_number = received.conference_unit;
    settings_.region_code = received.region_code;
    settings_.record = received.recording;
    settings_.directory = {}; // a master that sends no directory has switched the search off
    if (received.search)
        apply_search(settings_, *received.search);
}

} // namespace tarv_os
