// The element "gw" among the "pbx" values of an entry: a handset that a user has at one DECT
// system.
#pragma once

#include "common/dect/dectendpoint.h"

#include <optional>
#include <span>
#include <vector>

namespace tarv_os {

struct gw_value {
    static constexpr size_t longest = 2047; // a longer value isn't a handset of this system
    static constexpr size_t max_display_text = 96;
    static constexpr size_t max_code = 15;

    text name; // name of the DECT system
    text ipei;
    text subs; // subscription in hexadecimal digits
    text cki;
    text ciph; // cipher key in hexadecimal digits
    text ac;
    text dsp;
    text fc;
    text master_id;
    bool user_assigned = false;
    bool hot_desk = false;

    // All data of the handset; the display text only if it isn't the user's name.
    static gw_value of(const dectendpoint& handset, std::string_view system,
                       const dectuser_if& user);
    static std::optional<gw_value> read(std::string_view value); // none for another element

    std::vector<const char*> differences(const gw_value& other) const; // the attributes' names

    // Writes those attributes of `order` that are set, in this order.
    using order = std::span<const char* const>;
    static constexpr const char* in_update[] = {"name",      "subs",          "ipei",     "ciph",
                                                "cki",       "dsp",           "ac",       "fc",
                                                "master-id", "user-assigned", "mihotdesk"};
    static constexpr const char* in_form[] = {
        "name", "ipei", "cki",       "subs",          "ciph",     "ac",
        "dsp",  "fc",   "master-id", "user-assigned", "mihotdesk"};
    static constexpr const char* in_import[] = {"name", "ipei", "dsp", "ac"};
    static constexpr const char* in_release[] = {"name", "dsp", "ac", "fc"};
    static constexpr const char* in_exchange[] = {"name", "subs", "ipei",          "ciph", "cki",
                                                  "dsp",  "ac",   "user-assigned", "fc"};
    static constexpr const char* in_new_user[] = {
        "name", "ipei", "subs", "ciph", "cki", "master-id", "fc", "user-assigned", "mihotdesk"};
    std::string write(order attributes) const;
};

} // namespace tarv_os
