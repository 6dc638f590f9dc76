// The common syntax of all values in scripts. An absent attribute leaves the output unchanged, so
// callers preset it with the default or with the value that the code under test gave.
#pragma once

#include "common/lib/format.h"
#include "common/lib/packet.h"
#include "common/os/event.h"

namespace tarv_os {

class script_element;

// Numbers are C numbers: decimal, 0x hexadecimal, 0 octal.
void test_read_attr_u8(uint8_t& out, const script_element& element, const char* name);
void test_read_attr_u16(uint16_t& out, const script_element& element, const char* name);
void test_read_attr_u32(uint32_t& out, const script_element& element, const char* name);
void test_read_attr_i16(int16_t& out, const script_element& element, const char* name);
void test_read_attr_i32(int32_t& out, const script_element& element, const char* name);

// A number or a script variable: $name demands its value, $>name stores what the output holds.
void test_read_attr_var(context_t& out, const script_element& element, const char* name);

// A script variable that holds a serial, or the name of a test object that has one. The output is
// null if that serial no longer exists.
void test_read_attr_serial(serial*& out, const script_element& element, const char* name);

void test_read_attr_bool(bool& out, const script_element& element, const char* name); // only "true"
void test_read_attr_unless_false(bool& out, const script_element& element, const char* name);

void test_read_attr_text(text& out, const script_element& element, const char* name);
void test_read_attr_id8(id8& out, const script_element& element, const char* name); // 7 characters
void test_read_attr_ip6(ip_addr& out, const script_element& element, const char* name);
void test_read_attr_addr(ip_addr& out, const script_element& element, const char* name);

// Lists of named constants and numbers joined with "|", without blanks.
void test_read_attr_flags(uint32_t& out, const script_element& element, const char* name);
void test_read_attr_flags16(uint16_t& out, const script_element& element, const char* name);
uint32_t test_read_flags(const char* list); // 0 for null
uint64_t test_read_flags64(const char* list);

// Finds the object that `value` names: "$" and a script variable, or a test object. Returns null if
// there is none, or if it was deleted.
serial* test_read_serial(const char* value);

// The limit of the attributes "len" and "padding", which repeat or pad data.
constexpr uint32_t test_max_length = 200000;

// The packet that the element describes, or `otherwise` if there is no element.
packet test_read_packet(const script_element& element, packet otherwise = {});
// Writes an element of that name that describes the packet.
std::string test_packet_source(const char* name, const packet& from);
std::string test_hex_source(const packet& from); // the bytes as hexadecimal digits
bool test_is_text(std::string_view bytes);       // printable ASCII and line ends
std::string test_text_source(std::string_view text);

// An element's content with its inline encoders. The type "hex" reads text as hexadecimal digits.
std::string test_read_data(const script_element& element);
std::string test_read_hex_data(const script_element& element);  // as if it had the type "hex"
std::string test_read_text_data(const script_element& element); // as if it had no type
std::string test_read_hex(std::string_view digits); // skips everything but pairs of digits

bool test_packet_equal(const packet& a, const packet& b); // compares bytes and sort keys

// A named constant that scripts may use in lists of flags. All are static objects.
class test_constant_int {
public:
    test_constant_int(const char* name, uint64_t value);
    static const test_constant_int* find(std::string_view name);
    static const test_constant_int* first(); // of the list of all constants, which has no order
    const test_constant_int* next() const { return next_; }
    const char* name() const { return name_; }
    uint64_t value() const { return value_; }

private:
    const char* name_;
    uint64_t value_;
    const test_constant_int* next_;
};

} // namespace tarv_os
