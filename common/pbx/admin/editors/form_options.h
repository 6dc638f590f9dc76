// What a form of the administration has sent: options with their values, URL-encoded.
#pragma once

#include "common/lib/command_line.h"

#include <initializer_list>
#include <map>

namespace tarv_os {

class xml_body_node;

constexpr const char* form_is_closed = "<show state=\"ok\"/>"; // the answer that closes its page

struct form_option {
    std::string_view name; // without its '/'; lives as long as the words
    std::string value;     // empty when there is none
};

// Options are told from values before these are decoded, so that no value can pass for an option.
std::vector<form_option> form_options_of(arguments words);

// The options that describe one entry of a form, whatever their order.
class form_entry {
public:
    void take(const form_option& option);
    bool has(std::string_view name) const { return values_.contains(name); }
    std::string_view operator[](std::string_view name) const; // empty when it isn't given
    bool has_one_of(std::initializer_list<std::string_view> names) const; // with a value

    void forget() { values_.clear(); }
    void forget(std::initializer_list<std::string_view> names);
    void forget_all_but(std::initializer_list<std::string_view> names);

    // The options of these names, with the prefix in front, as attributes; the second form writes
    // "true" for each that has a value.
    using names = std::initializer_list<const char*>;
    void write(xml_body_node element, names attributes, std::string_view prefix = {}) const;
    void write_flags(xml_body_node element, names attributes, std::string_view prefix = {}) const;

private:
    std::map<std::string, std::string, std::less<>> values_;
};

} // namespace tarv_os
