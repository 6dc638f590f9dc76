// How scripts write values that signalling, registration, channel and facility events have in
// common.
#pragma once

#include "common/voip/fty/fty_party.h"
#include "common/voip/media/channels.h"
#include "common/voip/sig_event.h"
#include "test/script_form.h"

namespace tarv_os {

// Reads the first character.
void test_read_attr(char& out, const script_element& element, const char* name);
void test_read_attr(call_identifier& out, const script_element& element, const char* name);

// Party numbers are equal if their type, presentation restriction and digits are.
void test_read_attr(party_number& out, const script_element& element, const char* name);
void test_read_attr(ucs2_text& out, const script_element& element, const char* name);
bool test_equal(const party_number& a, const party_number& b);
std::string script_value(const party_number& value);
std::string script_value(const ucs2_text& value);

// Writes a child element with the attributes "number" and "email". For a fty_party it also has
// "url".
void test_read_attr(sig_party& out, const script_element& element, const char* name);
void test_read_attr(fty_party& out, const script_element& element, const char* name);
bool test_equal(const sig_party& a, const sig_party& b);
std::string script_child(const char* name, const sig_party& value);
std::string script_child(const char* name, const fty_party& value);
std::string script_child(const char* name, const party_number& value) = delete; // not a party

// True if neither packet exists or both hold the same bytes. Sort keys aren't compared.
bool test_same_bytes(const packet& a, const packet& b);

// Reads user-user data: the protocol discriminator from "pd", then the bytes from "uui". Returns
// none if "uui" is missing.
octets test_read_user_user(const script_element& element);

// Reads the facility events listed in the child "fty". A check must name all events that were sent,
// in the same order.
void read_facilities(script_fields& f, packet_list& field, as how = as::plain);

// Reads a channels record from the child element of that name.
void read_channels(script_fields& f, const char* name, packet& field, as how = as::plain);

// Returns the "mode" of an SRTP key, such as "aes128-32", or "" if no cipher suite is set.
std::string srtp_mode(const srtp_key& key);

// Reads ICE data from the child element of that name. Without the element the section is unchanged.
void test_read_attr(candidate_section& out, const script_element& element, const char* name);
std::string script_child(const char* name, const candidate_section& value);

} // namespace tarv_os
