// The settings that a user may have of his own or inherit from configuration templates.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tarv_os {

class xml_body_element;
class xml_body_node;

// What isn't set is left to the templates. What nobody sets is empty, off or 0, and no limit.
struct user_settings {
    static constexpr uint32_t no_busy_limit = 0xffff;

    std::optional<std::string> filter;    // of the numbers that he may call
    std::optional<std::string> cd_filter; // of those that he may divert to
    std::optional<uint32_t> cfnr;         // seconds until there is no reply; 0: the PBX's time
    std::optional<uint32_t> busy_out;     // so many calls make him busy
    std::optional<bool> rej_ext;
    std::optional<bool> no_disc;
    std::optional<bool> dnd;
    std::optional<bool> phone_config; // the PBX provisions his phones
    std::optional<bool> phone_discard_config;
    std::optional<bool> colr;
    std::optional<std::string> voicemail_name;
    std::optional<std::string> voicemail_num;
    std::optional<std::string> uc;

    void inherit(const user_settings& from); // what isn't set here
    // Takes what the change sets; what the templates give anyway is left to them.
    void change(const user_settings& wanted, const user_settings& inherited);

    // As attributes of a user's element. The directory has the numbers behind other attributes,
    // and so takes the settings in two goes.
    enum class form : uint8_t {
        directory_switches, // all that is set, but the numbers
        directory_numbers,
        stored,    // for editors: all that is set, but numbers that stand for none
        effective, // only what is on
    };
    static bool is_attribute(std::string_view name);
    static user_settings read_xml(xml_body_element element);
    void write_xml(xml_body_node element, form as) const;

    bool operator==(const user_settings&) const = default;
};

} // namespace tarv_os
