// The options of interface lines. Each has a row in one of the tables of interface_options.cpp, and
// sets a member of interface_settings, or a bit of one.
#pragma once

#include "common/relay/config/interface_settings.h"

#include <ranges>

namespace tarv_os {

struct interface_option {
    enum class value : uint8_t {
        none,    // the option is a switch
        on,      // the same, but "sip" lines accept it only with a value: "/no-video on"
        word,    // written unchanged
        encoded, // URL-encoded
        host,    // URL-encoded only if necessary
    };

    const char* name;
    const char* lines; // kinds of lines: g for "gateway", i for "interface", s for "sip"
    value takes;
    // `decoded` is null without a value.
    void (*read)(interface_settings& into, const char* decoded);
    // Returns none if the option isn't written.
    std::optional<std::string> (*stored)(const interface_settings& of);
    const char* other_key = nullptr; // the option's name in forms and XML, if that differs

    const char* key() const { return other_key ? other_key : name; }
    bool is_switch() const { return takes == value::none || takes == value::on; }
    bool is_for(interface_kind kind) const;
    void apply(interface_settings& into, const char* word) const;
    std::string written(std::string_view its_value) const; // " /NAME VALUE"

    // A new row in `sip` or `media` is all that lines, forms and pages need. Keep the order of the
    // rows: lines and pages have the same, and scripts compare them. The others have their own
    // places: interface_writer.cpp must name each, or saving a form removes it from the line.
    // admin/interface_xml.cpp names those that the interface's page shows.
    static const std::span<const interface_option> sip, media, others;
    static auto all() { return std::views::join(std::array{sip, media, others}); }
    static const interface_option* find(std::string_view name);  // ignores case; null if none
    static const interface_option& named(std::string_view name); // the option must exist
};

std::vector<interface_alias> parse_alias_list(std::string_view list); // "100:Anna,101:"
std::string alias_list_text(const std::vector<interface_alias>& aliases);

} // namespace tarv_os
