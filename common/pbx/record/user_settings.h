// The settings that a user may have of his own or inherit from configuration templates.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace tarv_os {

class xml_in;
class xml_out;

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
    void drop_where_equal(const user_settings& inherited);

    // As attributes of a user's element.
    enum class form : uint8_t {
        directory, // all that is set
        stored,    // the same for editors, without numbers that stand for none
        effective, // only what is on
    };
    static bool is_attribute(std::string_view name);
    static user_settings read_xml(xml_in element);
    void write_xml(xml_out element, form as) const;

    bool operator==(const user_settings&) const = default;
};

} // namespace tarv_os
