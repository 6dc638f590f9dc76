// A user's phone settings, as stored in the user's entry and in templates.
//
//     phone_values.h        the kinds of values
//     phone_settings.h      the records of a configuration
//     phone_key_function.h  its function keys; phone_key_types.h has their types
//     phone_attributes.h    tables that map members to XML attributes
//     phone_elements.h      the table of XML elements
#pragma once

#include "common/pbx/phone/phone_key_function.h"
#include "common/pbx/phone/phone_settings.h"
#include "common/voip/number_settings.h"

namespace tarv_os {

enum class phone_second_directory : uint8_t { disabled, enabled };

enum class phone_removal : uint8_t {
    named,    // removes whole elements; an element without an id removes all entries or keys
    matching, // removes equal values, but the location and keys only as a whole
};

// A copy of the configuration is independent of the original.
struct phone_user_config {
    phone_preferences pref;
    phone_language lang;
    number_settings loc;
    std::array<phone_signal, 8> sig;
    std::array<phone_ring, 5> ring;
    phone_recording rec;
    phone_dnd dnd;
    std::array<phone_diversion, 3> div; // unconditional, busy, no reply
    phone_favourites favs;
    phone_key_list keys;
    std::array<phone_ldap_config, 4> ldap;
    phone_key_defaults key_defaults = phone_key_defaults::none;

    void clear() { *this = {}; }
    // Overwrites the values that have defaults. `guest_password` belongs to the account
    // "ldap-guest" in the third directory.
    void apply_defaults(phone_second_directory second, std::string_view guest_password);

    std::string write_xml(phone_write_options options = {}, std::string_view root = "user") const;

    // The following functions apply the children of an element, and return the number of attributes
    // or elements handled. They ignore unknown and empty ones, and malformed XML.
    //
    // Loading replaces directories and keys as a whole. Merging replaces the location and keys as a
    // whole, and an <f> without an id deletes all keys. Otherwise only the values given are
    // changed.
    int load_xml(const xml_io& xml, xml_io::index element);
    int load_text(std::string_view text, std::string_view root = "user");
    int merge_xml(const xml_io& xml, xml_io::index element);
    int merge_elements(std::string_view phones); // one or more <phone> elements
    int remove_xml(const xml_io& xml, xml_io::index element, phone_removal what);
    int remove_text(std::string_view text, phone_removal what); // `text` may have any root element

    // Sets a value by its path, such as "pref.callwait" or "div.0.e164". Null means that no value
    // was given. Returns false if the value is rejected.
    bool set_attribute(std::string_view path, const char* value);
};

} // namespace tarv_os
