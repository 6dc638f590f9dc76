#include "common/pbx/trunk/trunk_config.h"

#include "common/lib/str.h"
#include "common/pbx/record/stored_address.h"

namespace tarv_os {
namespace {

struct trunk_attribute {
    enum form_type : uint8_t {
        if_true,
        if_present,
        if_present_as_given, // its option's value is stored, not "true"
        any_text,
        alias,
        digits,
    };
    const char* name;
    form_type form;
    bool trunk_config::*flag = nullptr;
    std::string trunk_config::*value = nullptr;
};

constexpr auto trunk_attributes = std::to_array<trunk_attribute>({
    {"int-loopback", trunk_attribute::if_true, &trunk_config::int_loopback},
    {"fake-conn", trunk_attribute::if_true, &trunk_config::fake_conn},
    {"auto-hangup", trunk_attribute::if_true, &trunk_config::auto_hangup},
    {"no-resp-time", trunk_attribute::any_text, nullptr, &trunk_config::no_resp_time},
    {"reroute", trunk_attribute::if_present, &trunk_config::reroute},
    {"diverting", trunk_attribute::if_present, &trunk_config::diverting},
    {"restricted", trunk_attribute::if_present, &trunk_config::restricted},
    {"out-cgpn", trunk_attribute::any_text, nullptr, &trunk_config::out_cgpn},
    {"no-name", trunk_attribute::if_present_as_given, &trunk_config::no_name},
    {"no-subscribe", trunk_attribute::if_present_as_given, &trunk_config::no_subscribe},
    {"num-name", trunk_attribute::alias, nullptr, &trunk_config::num_name},
    {"num-prefix", trunk_attribute::digits, nullptr, &trunk_config::num_prefix},
    {"country", trunk_attribute::digits, nullptr, &trunk_config::country},
    {"area", trunk_attribute::digits, nullptr, &trunk_config::area},
    {"subscriber", trunk_attribute::digits, nullptr, &trunk_config::subscriber},
    {"ntl", trunk_attribute::digits, nullptr, &trunk_config::ntl},
    {"intl", trunk_attribute::digits, nullptr, &trunk_config::intl},
    {"public-prefix", trunk_attribute::digits, nullptr, &trunk_config::public_prefix},
});

// The editor has "fake-conn" and "auto-hangup" after "no-subscribe".
constexpr auto editor_attributes = [] {
    auto order = trunk_attributes;
    std::rotate(&order[1], &order[3], &order[10]);
    return order;
}();

struct trunk_destination {
    const char* name;
    endpoint_addr trunk_config::*address;
};

constexpr trunk_destination trunk_destinations[] = {
    {"loopback", &trunk_config::loopback}, {"incomplete", &trunk_config::incomplete},
    {"invalid", &trunk_config::invalid},   {"no-resp", &trunk_config::no_resp},
    {"busy", &trunk_config::busy},         {"rej", &trunk_config::rej},
};

constexpr size_t max_num_name = 128;

} // namespace

void trunk_config::read_xml(const xml_io& xml, xml_io::index pseudo) {
    for (const auto& [name, form, flag, value] : trunk_attributes) {
        const char* given = xml.get_attrib(pseudo, name);
        if (!given)
            continue;
        if (flag)
            this->*flag = form != trunk_attribute::if_true || str::view(given) == "true";
        else if (form == trunk_attribute::digits)
            this->*value = party_number::from_text(given).digits();
        else if (form == trunk_attribute::alias)
            this->*value = ucs2_text::from_utf8(given, max_num_name).utf8();
        else
            this->*value = given;
    }
    for (const auto& [name, address] : trunk_destinations)
        if (const xml_io::index child = xml.get_tag(pseudo, name); child != xml_io::none)
            (this->*address).read_xml(xml, child);
}

void trunk_config::write_xml(xml_io& xml, xml_io::index pseudo) const {
    for (const auto& [name, form, flag, value] : trunk_attributes) {
        if (flag && this->*flag)
            xml.add_attrib(pseudo, name, "true");
        else if (value && !(this->*value).empty())
            xml.add_attrib(pseudo, name, this->*value);
    }
    for (const auto& [name, address] : trunk_destinations)
        store_address({xml, pseudo}, name, this->*address);
}

void trunk_config::write_options(arguments options, xml_io& xml, xml_io::index pseudo) {
    const auto option = [&](const char* name, const char* part = "") -> std::optional<std::string> {
        const char* given = str::args_value(options, lib_string("/%s%s", name, part).c_str());
        return given ? std::optional(str::url_decode(given)) : std::nullopt;
    };
    for (const auto& [name, form, flag, value] : editor_attributes) {
        const auto given = option(name);
        const bool has_value = !given.value_or("").empty();
        if (has_value && (value || form == trunk_attribute::if_present_as_given))
            xml.add_attrib(pseudo, name, *given);
        else if (given && flag)
            xml.add_attrib(pseudo, name, "true");
    }
    for (const char* name : {"loopback", "incomplete", "invalid", "busy", "rej", "no-resp"}) {
        const std::string h323 = option(name, ".h323").value_or("");
        const std::string e164 = option(name, ".e164").value_or("");
        if (h323.empty() && e164.empty())
            continue;
        const xml_io::index child = xml.add_tag(pseudo, name);
        if (!h323.empty())
            xml.add_attrib(child, "h323", h323);
        if (!e164.empty())
            xml.add_attrib(child, "e164", e164);
    }
}

} // namespace tarv_os
