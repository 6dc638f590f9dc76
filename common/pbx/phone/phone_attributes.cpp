#include "common/pbx/phone/phone_attributes.h"

#include <algorithm>

namespace tarv_os {

static constexpr const char* phone_lamp_names[] = {"off", "on", "blink", "flicker"};
static constexpr const char* phone_protocol_names[] = {"h323", "th323", "sh323",
                                                       "sip",  "tsip",  "sips"};

template <class Choice>
static Choice choice_named(std::span<const char* const> names, std::string_view name,
                           Choice otherwise) {
    for (size_t i = 0; i < names.size(); i++)
        if (str::equal_nocase(names[i], name))
            return static_cast<Choice>(i);
    return otherwise;
}

phone_protocol phone_prot_index(std::string_view name) {
    return choice_named(phone_protocol_names, name, phone_protocol::h323);
}

const char* phone_prot_name(phone_protocol protocol) {
    const auto index = static_cast<size_t>(protocol);
    return phone_protocol_names[index < std::size(phone_protocol_names) ? index : 0];
}

// ---- From text

void phone_value_parse(phone_switch& value, std::string_view text) {
    value.on = str::is_true(text) || str::to_unsigned(text) != 0;
    value.set_off |= !value.on;
}

void phone_value_parse(uint8_t& value, std::string_view text) {
    value = std::min<uint32_t>(str::to_unsigned(text), UINT8_MAX);
}

void phone_value_parse(uint16_t& value, std::string_view text) {
    value = std::min<uint32_t>(str::to_unsigned(text), UINT16_MAX);
}

void phone_value_parse(ip_addr& value, std::string_view text) {
    value = str::to_ip(text).address;
}

void phone_value_parse(phone_digits& value, std::string_view text) {
    value.digits = text.substr(0, phone_digits::max_length);
}

void phone_value_parse(std::string& value, std::string_view text) {
    value = text;
}

void phone_value_parse(phone_password& value, std::string_view text) {
    if (text != phone_password::mask)
        value.secret = text;
}

void phone_value_parse(phone_lamp& value, std::string_view text) {
    value = choice_named(phone_lamp_names, text, value);
}

void phone_value_parse(phone_protocol& value, std::string_view text) {
    value = phone_prot_index(text);
}

// ---- To text

std::string phone_value_text(phone_switch value) {
    return value.on ? "1" : "0";
}

std::string phone_value_text(unsigned value) {
    return std::to_string(value);
}

std::string phone_value_text(const ip_addr& value) {
    return lib_string("%a", value);
}

std::string phone_value_text(const phone_digits& value) {
    return value.digits;
}

std::string phone_value_text(const std::string& value) {
    return value;
}

std::string phone_value_text(const phone_password& value) {
    return value.secret;
}

std::string phone_value_text(phone_lamp value) {
    return phone_lamp_names[static_cast<size_t>(value)];
}

std::string phone_value_text(phone_protocol value) {
    return phone_prot_name(value);
}

std::string phone_attr_text(std::string_view name, std::string_view value) {
    return ' ' + std::string(name) + "='" + str::xml_escape(value) + '\'';
}

std::string phone_element_text(std::string_view name, std::string_view attributes) {
    if (attributes.empty())
        return {};
    return '<' + std::string(name) + std::string(attributes) + "/>";
}

} // namespace tarv_os
