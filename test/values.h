// The common syntax of all values in scripts. An absent attribute leaves the output unchanged, so
// callers preset it with the default or with the value that the code under test gave.
#pragma once

#include "common/lib/format.h"
#include "common/lib/packet.h"
#include "common/os/event.h"

namespace tarv_os {

class script_element;

// These functions read numbers as C does: decimal, 0x for hexadecimal, 0 for octal.
void test_read_attr_u8(uint8_t& out, const script_element& element, const char* name);
void test_read_attr_u16(uint16_t& out, const script_element& element, const char* name);
void test_read_attr_u32(uint32_t& out, const script_element& element, const char* name);
void test_read_attr_i16(int16_t& out, const script_element& element, const char* name);
void test_read_attr_i32(int32_t& out, const script_element& element, const char* name);

// Reads a number or a script variable. `$name` is the value of the variable. `$>name` stores the
// current output in the variable.
void test_read_attr_var(context_t& out, const script_element& element, const char* name);

// Reads a script variable that holds a serial, or the name of a test object that has one. The
// output is null if that serial no longer exists.
void test_read_attr_serial(serial*& out, const script_element& element, const char* name);

// Only the text "true" means true.
void test_read_attr_bool(bool& out, const script_element& element, const char* name);
void test_read_attr_unless_false(bool& out, const script_element& element, const char* name);

void test_read_attr_text(text& out, const script_element& element, const char* name);
// Reads at most 7 characters.
void test_read_attr_id8(id8& out, const script_element& element, const char* name);
void test_read_attr_ip6(ip_addr& out, const script_element& element, const char* name);
void test_read_attr_addr(ip_addr& out, const script_element& element, const char* name);

// These functions read lists of named constants and numbers joined with "|", without blanks.
void test_read_attr_flags(uint32_t& out, const script_element& element, const char* name);
void test_read_attr_flags16(uint16_t& out, const script_element& element, const char* name);
uint32_t test_read_flags(const char* list); // returns 0 if the list is null
uint64_t test_read_flags64(const char* list);

// Returns the serial that `value` names: "$" and a script variable, or a test object. Returns null
// if there is none, or if it was deleted.
serial* test_read_serial(const char* value);

// Limits the attributes "len" and "padding", with which scripts repeat or pad data.
constexpr uint32_t test_max_length = 200000;

// Returns the packet that the element describes, or `otherwise` if there is no element.
packet test_read_packet(const script_element& element, packet otherwise = {});
// Writes an element with the given name that describes the packet.
std::string test_packet_source(const char* name, const packet& from);
std::string test_hex_source(const packet& from); // the bytes as hexadecimal digits
bool test_is_text(std::string_view bytes);       // printable ASCII and line ends only
std::string test_text_source(std::string_view text);

// Returns an element's content, including the output of nested encoders. With type="hex", text is
// read as hexadecimal digits.
std::string test_read_data(const script_element& element);
// Reads the content as if type="hex" were given.
std::string test_read_hex_data(const script_element& element);
// Reads the content as if there were no type.
std::string test_read_text_data(const script_element& element);
std::string test_read_hex(std::string_view digits); // reads pairs of digits and skips the rest

bool test_packet_equal(const packet& a, const packet& b); // compares bytes and sort keys

// A named constant that scripts may use in lists of flags. All are static objects.
class test_constant_int {
public:
    test_constant_int(const char* name, uint64_t value);
    static const test_constant_int* find(std::string_view name);
    // Returns the first constant in the list of all constants, which has no order.
    static const test_constant_int* first();
    const test_constant_int* next() const { return next_; }
    const char* name() const { return name_; }
    uint64_t value() const { return value_; }

private:
    const char* name_;
    uint64_t value_;
    const test_constant_int* next_;
};

} // namespace tarv_os
