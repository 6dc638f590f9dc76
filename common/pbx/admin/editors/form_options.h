// Options that a form of the administration has sent, with URL-encoded values.
#pragma once

#include "common/lib/command_line.h"

#include <initializer_list>
#include <map>

namespace tarv_os {

class xml_body_node;

// An answer that closes the form's page in the browser.
constexpr const char* form_is_closed = "<show state=\"ok\"/>";

struct form_option {
    std::string_view name; // without its '/'; valid as long as the words
    std::string value;     // empty if the option has no value
};

// Separates options from values before decoding the values, so that no value can pass for an
// option.
std::vector<form_option> form_options_of(arguments words);

// The options that describe one entry of a form, in any order.
class form_entry {
public:
    void set(const form_option& option);
    bool has(std::string_view name) const { return values_.contains(name); }
    std::string_view operator[](std::string_view name) const; // empty if the option is missing
    // True if one of these options has a value.
    bool has_one_of(std::initializer_list<std::string_view> names) const;

    void forget() { values_.clear(); }
    void forget(std::initializer_list<std::string_view> names);
    void forget_all_but(std::initializer_list<std::string_view> names);

    // Writes options as XML attributes. An option's name is the prefix followed by the attribute's
    // name. write_flags() writes "true" for each option that has a value.
    using names = std::initializer_list<const char*>;
    void write(xml_body_node element, names attributes, std::string_view prefix = {}) const;
    void write_flags(xml_body_node element, names attributes, std::string_view prefix = {}) const;

private:
    std::map<std::string, std::string, std::less<>> values_;
};

} // namespace tarv_os
