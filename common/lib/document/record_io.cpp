#include "common/lib/document/record_io.h"

#include <charconv>

namespace tarv_os {

// ---- Values

constexpr size_t max_bytes_read = 32;

const std::string& value_text(const std::string& value) {
    return value;
}

std::string value_text(bool value) {
    return value ? "true" : "false";
}

std::string value_text(int32_t value) {
    return std::to_string(value);
}

std::string value_text(uint32_t value) {
    return std::to_string(value);
}

std::string value_text(uint64_t value) {
    return std::to_string(value);
}

std::string value_text(const ip_addr& value) {
    return lib_string("%a", value);
}

std::string value_text(const octets& value) {
    return lib_string("%H", value);
}

void read_value(const text& from, std::string& value) {
    value = from.view();
}

void read_value(const text& from, bool& value) {
    value = from && from != "false";
}

void read_value(const text& from, uint8_t& value) {
    value = static_cast<uint8_t>(str::to_int(from));
}

void read_value(const text& from, uint16_t& value) {
    value = static_cast<uint16_t>(str::to_int(from));
}

void read_value(const text& from, int32_t& value) {
    value = str::to_int(from);
}

void read_value(const text& from, uint32_t& value) {
    value = str::to_unsigned(from);
}

// 64-bit numbers are dates, which are always decimal.
void read_value(const text& from, uint64_t& value) {
    std::from_chars(from.c_str(), from.c_str() + from.size(), value);
}

void read_value(const text& from, ip_addr& value) {
    value = str::to_ip(from).address;
}

void read_value(const text& from, octets& value) {
    uint8_t bytes[max_bytes_read];
    const size_t n = str::hex_to_bytes(from, bytes);
    value = n ? octets(bytes, n) : octets();
}

// ---- Attributes and children

bool record_io::element(const char* name, const char* cmd) {
    if (!to_)
        return from_.name() == name && (!cmd || from_.attribute("cmd") == cmd);
    node_ = to_->add_tag(node_, name);
    return !cmd || write("cmd", cmd);
}

text record_io::read(const char* name) {
    text found = from_.attribute(name);
    if (found)
        named_.emplace_back(name);
    return found;
}

bool record_io::write(const char* name, document_text value) {
    to_->add_attrib(node_, name, value);
    return true;
}

bool record_io::given(const char* name, text& value) {
    if (to_)
        return write(name, value);
    value = read(name);
    return true;
}

bool record_io::flag(const char* name, bool& value, const char* set) {
    if (to_)
        return !value || write(name, set);
    read_value(read(name), value);
    return true;
}

bool record_io::flag(const char* name, uint32_t& bits, uint32_t bit) {
    bool set = bits & bit;
    flag(name, set);
    bits = set ? bits | bit : bits & ~bit;
    return true;
}

bool record_io::others(std::vector<std::pair<std::string, std::string>>& attributes) {
    if (to_) {
        for (const auto& [name, value] : attributes)
            write(to_->keep(name), value);
        return true;
    }
    attributes.clear();
    for (const auto& [name, value] : from_.attributes())
        if (!std::ranges::count(named_, name))
            attributes.emplace_back(name, value);
    return true;
}

bool record_io::source(const char* name, packet& child) {
    if (to_)
        to_->add_packet(node_, child);
    else if (const xml_body_element found = from_.child(name))
        child = packet(found.source());
    return true;
}

} // namespace tarv_os
