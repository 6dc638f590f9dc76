#include "test/values.h"

#include "common/lib/str.h"
#include "test/registry.h"
#include "test/test.h"

#include <cstdlib>
#include <cstring>

namespace tarv_os {

template <class T, class Convert>
static void read_attribute(T& out, const script_element& element, const char* name,
                           Convert convert) {
    if (const char* value = element.attribute(name))
        out = static_cast<T>(convert(value));
}

// Adds a remark if anything but spaces follows the part of the value that counts.
static void remark_on_rest(const char* value, size_t end) {
    if (value[end + strspn(value + end, " ")])
        remark(lib_string("counts as %s: %s", std::string(value, end), value));
}

// Adds a remark if only the beginning of the value is a number, as in "20ms" or "0800".
static void remark_on_rest(const char* value) {
    size_t end = 0;
    str::to_unsigned(value, 0, &end);
    remark_on_rest(value, end);
}

// Returns the value.
static const char* remark_unless_number(const char* value) {
    if (*value && !str::is_digit(value[*value == '-']))
        remark(lib_string("no number: %s", value));
    else
        remark_on_rest(value);
    return value;
}

static int32_t to_signed(const char* value) {
    return str::to_int(remark_unless_number(value));
}

static uint32_t to_unsigned(const char* value) {
    return str::to_unsigned(remark_unless_number(value));
}

static ip_addr to_address(const char* value) {
    const str::ip_text found = str::to_ip(value);
    if (*value && !found)
        remark(lib_string("no address: %s", value));
    else
        remark_on_rest(value, found.end);
    return found.address;
}

void test_read_attr_u8(uint8_t& out, const script_element& element, const char* name) {
    read_attribute(out, element, name, to_unsigned);
}

void test_read_attr_u16(uint16_t& out, const script_element& element, const char* name) {
    read_attribute(out, element, name, to_unsigned);
}

void test_read_attr_u32(uint32_t& out, const script_element& element, const char* name) {
    read_attribute(out, element, name, to_unsigned);
}

void test_read_attr_i16(int16_t& out, const script_element& element, const char* name) {
    read_attribute(out, element, name, to_signed);
}

void test_read_attr_i32(int32_t& out, const script_element& element, const char* name) {
    read_attribute(out, element, name, to_signed);
}

// Reads a truth value. Returns `otherwise` for any word but "true" and "false", and adds a remark
// if the word looks like a mistake.
static bool truth_of(std::string_view value, bool otherwise) {
    if (value == "true" || value == "false")
        return value == "true";
    const bool meant = value != "0" && value != "no";
    if (meant != otherwise)
        remark(lib_string("counts as %s: %s", otherwise ? "true" : "false", value));
    return otherwise;
}

void test_read_attr_bool(bool& out, const script_element& element, const char* name) {
    read_attribute(out, element, name, [](std::string_view v) { return truth_of(v, false); });
}

void test_read_attr_unless_false(bool& out, const script_element& element, const char* name) {
    read_attribute(out, element, name, [](std::string_view v) { return truth_of(v, true); });
}

void test_read_attr_text(text& out, const script_element& element, const char* name) {
    read_attribute(out, element, name, [](const char* value) { return text(value); });
}

void test_read_attr_id8(id8& out, const script_element& element, const char* name) {
    read_attribute(out, element, name, [](std::string_view value) {
        return str::to_id8(value.substr(0, std::tuple_size_v<id8> - 1));
    });
}

void test_read_attr_ip6(ip_addr& out, const script_element& element, const char* name) {
    read_attribute(out, element, name,
                   [](const char* value) { return str::to_ip6_prefix(value).address; });
}

void test_read_attr_addr(ip_addr& out, const script_element& element, const char* name) {
    read_attribute(out, element, name, to_address);
}

// ---- Variables

// The script variables. They keep their values from script to script.
static auto& variables() {
    static auto& all = *new std::unordered_map<std::string, context_t>;
    return all;
}

void test_read_attr_var(context_t& out, const script_element& element, const char* name) {
    const char* value = element.attribute(name);
    if (!value)
        return;
    if (value[0] != '$') {
        // In scripts, contexts have 32 bits, so -1 means 0xffffffff.
        out = value[0] == '-' ? to_unsigned(value)
                              : std::strtoull(remark_unless_number(value), nullptr, 0);
    } else if (value[1] == '>') {
        variables()[value + 2] = out;
    } else if (const auto found = variables().find(value + 1); found != variables().end()) {
        out = found->second;
    } else {
        remark(lib_string("no variable %s", value));
    }
}

static serial* living(context_t address) {
    const auto candidate = reinterpret_cast<serial*>(address);
    return serial_is_alive(candidate) ? candidate : nullptr;
}

serial* test_read_serial(const char* value) {
    if (!value)
        return nullptr;
    if (value[0] == '$') {
        const auto found = variables().find(value + 1);
        serial* stored = found == variables().end() ? nullptr : living(found->second);
        if (!stored)
            remark(found == variables().end()
                       ? lib_string("no variable %s", value)
                       : lib_string("%s holds no sender, or one that is gone", value));
        return stored;
    }
    test_object* object = find_test_object(value);
    if (!object)
        remark(lib_string("no object %s", value));
    return object ? object->get_serial() : nullptr;
}

void test_read_attr_serial(serial*& out, const script_element& element, const char* name) {
    const char* value = element.attribute(name);
    if (!value)
        return;
    if (value[0] != '$') {
        out = test_read_serial(value);
        return;
    }
    const auto before = reinterpret_cast<context_t>(out);
    context_t address = before;
    test_read_attr_var(address, element, name);
    if (address != before)
        out = living(address);
}

// ---- Flag lists

static constinit const test_constant_int* last_constant = nullptr;

test_constant_int::test_constant_int(const char* name, uint64_t value)
    : name_(name), value_(value), next_(std::exchange(last_constant, this)) {}

const test_constant_int* test_constant_int::first() {
    return last_constant;
}

const test_constant_int* test_constant_int::find(std::string_view name) {
    return find_registered<test_constant_int>(name);
}

template <class Convert>
static auto read_flags(str::view list, Convert to_number) {
    decltype(to_number("")) flags = 0;
    while (!list.empty()) {
        const std::string name(list.substr(0, list.find('|')));
        list.remove_prefix(std::min(list.size(), name.size() + 1));
        const test_constant_int* constant = test_constant_int::find(name);
        const auto value = constant ? constant->value() : to_number(name.c_str());
        if (!constant && !value && name.find_first_of("0123456789") != 0)
            remark("no constant " + name);
        else if (!constant)
            remark_on_rest(name.c_str());
        flags |= value;
    }
    return flags;
}

uint32_t test_read_flags(const char* list) {
    return read_flags(list, [](const char* value) { return str::to_unsigned(value); });
}

uint64_t test_read_flags64(const char* list) {
    return read_flags(list,
                      [](const char* value) { return uint64_t{std::strtoull(value, nullptr, 0)}; });
}

void test_read_attr_flags(uint32_t& out, const script_element& element, const char* name) {
    read_attribute(out, element, name, test_read_flags);
}

void test_read_attr_flags16(uint16_t& out, const script_element& element, const char* name) {
    read_attribute(out, element, name, test_read_flags);
}

} // namespace tarv_os
