// One user's settings of his phone, as they are stored with him and in templates.
//
//     phone_values.h        the kinds of values
//     phone_settings.h      the records of a configuration
//     phone_key_function.h  its function keys; phone_key_types.h has their types
//     phone_attributes.h    tables that name members as XML attributes
//     phone_elements.h      the table of XML elements
#pragma once

#include "common/pbx/phone/phone_key_function.h"
#include "common/pbx/phone/phone_settings.h"
#include "common/voip/number_settings.h"

namespace tarv_os {

enum class phone_second_directory : uint8_t { disabled, enabled };

enum class phone_removal : uint8_t {
    named,    // the elements; without an id all entries or keys
    matching, // the values that are the same; the location and a key only as a whole
};

// A value: it owns all that it holds, and is copied as one.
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
    // Over what is there. The password is that of the account "ldap-guest" in the third directory.
    void apply_defaults(phone_second_directory second, std::string_view guest_password);

    std::string write_xml(phone_write_options options = {}, std::string_view root = "user") const;

    // These take the children of an element, and count what they have handled. What is unknown or
    // empty is ignored, and so is a text that isn't sound XML.
    //
    // Loading replaces a directory or a key as a whole; merging, the location or a key, and an f
    // without id deletes all keys. Otherwise only the values change that are given.
    int load_xml(const xml_io& xml, xml_io::index element);
    int load_text(std::string_view text, std::string_view root = "user");
    int merge_xml(const xml_io& xml, xml_io::index element);
    int merge_elements(std::string_view phones); // "<phone>...</phone>", and further ones behind it
    int remove_xml(const xml_io& xml, xml_io::index element, phone_removal what);
    int remove_text(std::string_view text, phone_removal what); // whatever its root is

    // "pref.callwait", "div.0.e164". Null is no value. False when it isn't taken.
    bool set_attribute(std::string_view path, const char* value);
};

} // namespace tarv_os
