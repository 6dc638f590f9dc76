#include "common/pbx/phone/phone_attributes.h"

#include "common/lib/enum_words.h"
#include "common/os/hidden_password.h"

#include <algorithm>

namespace tarv_os {

constexpr enum_words<phone_lamp> phone_lamp_names{"off", "on", "blink", "flicker"};
constexpr enum_words<phone_protocol> phone_protocol_names{"h323", "th323", "sh323",
                                                          "sip",  "tsip",  "sips"};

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
    if (text != hidden_password)
        value.secret = text;
}

void phone_value_parse(phone_lamp& value, std::string_view text) {
    value = phone_lamp_names.value_of_nocase(text).value_or(value);
}

void phone_value_parse(phone_protocol& value, std::string_view text) {
    value = phone_protocol_names.value_of_nocase(text).value_or(phone_protocol::h323);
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
    return phone_lamp_names[value];
}

std::string phone_value_text(phone_protocol value) {
    return phone_protocol_names[value];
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
