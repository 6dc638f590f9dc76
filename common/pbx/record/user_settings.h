// The settings that a user may have of his own or inherit from configuration templates.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace tarv_os {

class record_io;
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
    bool layout(record_io& io, form as);
    void write_xml(xml_body_node element, form as) const;

    bool operator==(const user_settings&) const = default;

    // Hands over each setting's attribute, its member, and the value that it has where nobody sets
    // it.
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
