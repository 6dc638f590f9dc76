// The elements of a phone configuration in XML, and the operations on each.
#pragma once

#include "common/pbx/phone/phone_attributes.h"
#include "common/pbx/phone/phone_user_config.h"

namespace tarv_os {

// The attribute table of a record in phone_settings.h, or of the location. Tables don't contain the
// id of an entry, which is its index in the configuration.
template <class Record>
phone_attr_table<Record> phone_attrs_of();

template <>
phone_attr_table<phone_preferences> phone_attrs_of<phone_preferences>();
template <>
phone_attr_table<phone_language> phone_attrs_of<phone_language>();
template <>
phone_attr_table<number_settings> phone_attrs_of<number_settings>();
template <>
phone_attr_table<phone_signal> phone_attrs_of<phone_signal>();
template <>
phone_attr_table<phone_ring> phone_attrs_of<phone_ring>();
template <>
phone_attr_table<phone_recording> phone_attrs_of<phone_recording>();
template <>
phone_attr_table<phone_dnd> phone_attrs_of<phone_dnd>();
template <>
phone_attr_table<phone_diversion> phone_attrs_of<phone_diversion>();
template <>
phone_attr_table<phone_favourites> phone_attrs_of<phone_favourites>();
template <>
phone_attr_table<phone_ldap_config> phone_attrs_of<phone_ldap_config>();

// How an element changes a configuration.
enum class phone_edit : uint8_t { load, merge, remove_named, remove_matching };

struct phone_config_element {
    static constexpr uint32_t no_id = UINT32_MAX;

    const char* name;
    // Returns the number of attributes or elements handled.
    int (*edit)(phone_user_config& config, phone_edit how, const xml_io& xml,
                xml_io::index element);
    std::string (*write)(const phone_user_config& config, const char* name,
                         phone_write_options options);
    // Null if single values of the element can't be set.
    bool (*set)(phone_user_config& config, const char* name, uint32_t id,
                std::string_view attribute, const char* value);

    // All elements, in the order in which they are written.
    static std::span<const phone_config_element> all();
    static const phone_config_element* find(std::string_view name); // ignores case
};

} // namespace tarv_os
