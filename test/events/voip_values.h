// How scripts write the values that the signalling, registration, channel and facility events
// share.
#pragma once

#include "common/voip/fty/fty_party.h"
#include "common/voip/media/channels.h"
#include "common/voip/sig_event.h"
#include "test/script_form.h"

namespace tarv_os {

void test_read_attr(char& out, const script_element& element, const char* name); // first character
void test_read_attr(call_identifier& out, const script_element& element, const char* name);

// Numbers are equal when they print alike: type, restriction and digits.
void test_read_attr(party_number& out, const script_element& element, const char* name);
void test_read_attr(ucs2_text& out, const script_element& element, const char* name);
bool test_equal(const party_number& a, const party_number& b);
std::string script_value(const party_number& value);
std::string script_value(const ucs2_text& value);

// Writes a child element with the attributes "number" and "email", for a fty_party also "url".
void test_read_attr(sig_party& out, const script_element& element, const char* name);
void test_read_attr(fty_party& out, const script_element& element, const char* name);
bool test_equal(const sig_party& a, const sig_party& b);
std::string script_child(const char* name, const sig_party& value);
std::string script_child(const char* name, const fty_party& value);
std::string script_child(const char* name, const party_number& value) = delete; // not a party

// True if neither packet exists or both hold the same bytes. Sort keys aren't compared.
bool test_same_bytes(const packet& a, const packet& b);

// The user-user data: the protocol discriminator from "pd", then the bytes from "uui". Without
// "uui" there is none.
octets test_read_user_user(const script_element& element);

// The child "fty" lists facility events. A check must name all that were sent, in their order.
void read_facilities(script_fields& f, packet_list& field, as how = as::plain);

// A channels record, as the child element of that name describes it.
void read_channels(script_fields& f, const char* name, packet& field, as how = as::plain);

// The "mode" of an SRTP key, such as "aes128-32". "" if no cipher suite is set.
std::string srtp_mode(const srtp_key& key);

// ICE data, as the child element of that name describes it. Without the element the section is
// unchanged.
void test_read_attr(candidate_section& out, const script_element& element, const char* name);
std::string script_child(const char* name, const candidate_section& value);

} // namespace tarv_os
