// Settings that a user has or inherits from configuration templates.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace tarv_os {

class record_io;
class xml_body_node;

// A member that isn't set is inherited from the templates. If no template sets it
// either, it has the default value given in for_each().
struct user_settings {
    static constexpr uint32_t no_busy_limit = 0xffff;

    std::optional<std::string> filter; // name of the filter for numbers that the user may call
    // Name of the filter for numbers to which the user may divert calls.
    std::optional<std::string> cd_filter;
    std::optional<uint32_t> cfnr;     // no-reply timeout in seconds; 0: the PBX's timeout
    std::optional<uint32_t> busy_out; // number of calls that make the user busy
    // "twin" in forms: the user is busy as soon as one phone is.
    bool is_busy_with_any_phone() const { return busy_out == 0u; }
    std::optional<bool> rej_ext;
    std::optional<bool> no_disc;
    std::optional<bool> dnd;
    std::optional<bool> phone_config; // the PBX provisions the user's phones
    std::optional<bool> phone_discard_config;
    std::optional<bool> colr;
    std::optional<std::string> voicemail_name;
    std::optional<std::string> voicemail_num;
    std::optional<std::string> uc;

    void inherit(const user_settings& from); // sets the members that aren't set yet
    // Applies what `wanted` sets. Unsets values that equal the inherited ones.
    void change(const user_settings& wanted, const user_settings& inherited);

    // Selects the settings that a <user> element has. In the directory, other attributes stand
    // between the switches and the numbers, so these are written separately.
    enum class form : uint8_t {
        directory_switches, // all that are set, except numbers
        directory_numbers,
        exported,  // all that are set
        stored,    // for editors: all that are set, except numbers that mean "none"
        effective, // all settings except those that are off
    };
    bool layout(record_io& io, form as);
    void write_xml(xml_body_node element, form as) const;

    bool operator==(const user_settings&) const = default;

    // Passes each setting's attribute name, member and default value.
    template <class Visit>
    static void for_each(Visit visit) {
        using s = user_settings;
        visit("filter", &s::filter, std::string());
        visit("cd-filter", &s::cd_filter, std::string());
        visit("cfnr", &s::cfnr, uint32_t{0});
        visit("busy-out", &s::busy_out, no_busy_limit);
        visit("rej-ext", &s::rej_ext, false);
        visit("no-disc", &s::no_disc, false);
        visit("dnd", &s::dnd, false);
        visit("phone-config", &s::phone_config, false);
        visit("phone-discard-config", &s::phone_discard_config, false);
        visit("colr", &s::colr, false);
        visit("voicemail-name", &s::voicemail_name, std::string());
        visit("voicemail-num", &s::voicemail_num, std::string());
        visit("uc", &s::uc, std::string());
    }
};

} // namespace tarv_os
