#include "common/pbx/phone/phone_elements.h"

#include "common/os/debug.h"

namespace tarv_os {

namespace {

uint32_t phone_id_of(const xml_io& xml, xml_io::index element) {
    const char* id = xml.get_attrib(element, "id");
    return id ? str::to_unsigned(id) : phone_config_element::no_id;
}

template <class Record>
const phone_attr_desc<Record>* phone_attr_named(std::string_view name) {
    for (const auto& attribute : phone_attrs_of<Record>())
        if (attribute.name == name)
            return &attribute;
    return nullptr;
}

template <class Record>
void edit_value(Record& record, const phone_attr_desc<Record>& attribute, phone_edit how,
                std::string_view text) {
    if (how == phone_edit::remove_matching)
        attribute.remove_matching(record, text);
    else
        attribute.parse(record, text);
}

template <class Record>
int edit_values(Record& record, phone_edit how, const xml_io& xml, xml_io::index element) {
    return phone_attrs_given<Record>(
        phone_attrs_of<Record>(), xml, element,
        [&](auto& attribute, str::view text) { edit_value(record, attribute, how, text); });
}

// Loading replaces all values of a directory. The case of attribute names is ignored.
int edit_values(phone_ldap_config& directory, phone_edit how, const xml_io& xml,
                xml_io::index element) {
    if (how == phone_edit::load)
        directory = {};
    int count = 0;
    for (auto node = xml.get_first(xml_io::node_type::attribute, element); node != xml_io::none;
         node = xml.get_next(xml_io::node_type::attribute, element, node)) {
        const str::view text = xml.get_attrib(element, xml.text(node));
        for (const auto& attribute : phone_attrs_of<phone_ldap_config>())
            if (!text.empty() && str::equal_nocase(attribute.name, xml.text(node))) {
                edit_value(directory, attribute, how, text);
                count++;
            }
    }
    return count;
}

// ---- Elements that occur once

template <auto Member>
int edit_single(phone_user_config& config, phone_edit how, const xml_io& xml,
                xml_io::index element) {
    if (how != phone_edit::remove_named)
        return edit_values(config.*Member, how, xml, element);
    config.*Member = {};
    return 1;
}

template <auto Member>
std::string write_single(const phone_user_config& config, const char* name,
                         phone_write_options options) {
    using record = std::remove_cvref_t<decltype(config.*Member)>;
    const record& defaults =
        options.inherited ? options.inherited->*Member : phone_attr_desc<record>::untouched();
    return phone_element_text(
        name, phone_attrs_write(config.*Member, phone_attrs_of<record>(), options, defaults));
}

template <auto Member>
bool set_single(phone_user_config& config, const char* name, uint32_t, std::string_view attribute,
                const char* value) {
    using record = std::remove_cvref_t<decltype(config.*Member)>;
    if (!value)
        return false;
    const auto* found = phone_attr_named<record>(attribute);
    if (!found) {
        debug::printf("load_%s_attr(%s,%s) Unknown!", name, std::string(attribute), value);
        return false;
    }
    if constexpr (std::is_same_v<record, number_settings>)
        config.loc.set(attribute, value);
    else
        found->parse(config.*Member, value);
    return true;
}

// ---- The location: its values only make sense together

int load_location(number_settings& location, const xml_io& xml, xml_io::index element) {
    return phone_attrs_given<number_settings>(
        phone_attrs_of<number_settings>(), xml, element,
        [&](auto& attribute, str::view text) { location.set(attribute.name, text); });
}

int edit_location(phone_user_config& config, phone_edit how, const xml_io& xml,
                  xml_io::index element) {
    if (how == phone_edit::remove_matching) {
        number_settings given;
        load_location(given, xml, element);
        if (given != config.loc)
            return 0;
    }
    if (how != phone_edit::load)
        config.loc.clear();
    const bool loads = how == phone_edit::load || how == phone_edit::merge;
    return loads ? load_location(config.loc, xml, element) : 1;
}

std::string write_location(const phone_user_config& config, const char* name, phone_write_options) {
    return write_single<&phone_user_config::loc>(config, name, {});
}

// ---- Elements with a fixed number of entries

template <auto Member>
int edit_entry(phone_user_config& config, phone_edit how, const xml_io& xml,
               xml_io::index element) {
    auto& entries = config.*Member;
    const uint32_t id = phone_id_of(xml, element);
    if (how == phone_edit::remove_named && id == phone_config_element::no_id) {
        entries.fill({});
        return 1;
    }
    if (id >= entries.size())
        return 0;
    if (how != phone_edit::remove_named)
        return 1 + edit_values(entries[id], how, xml, element); // the id counts as one attribute
    entries[id] = {};
    return 1;
}

template <auto Member>
std::string write_entries(const phone_user_config& config, const char* name,
                          phone_write_options options) {
    const auto& entries = config.*Member;
    using record = std::remove_cvref_t<decltype(entries[0])>;
    constexpr bool is_directory = std::is_same_v<record, phone_ldap_config>;
    const bool writes_empty = options.all_entries && !is_directory;
    std::string xml;
    for (unsigned id = 0; id < entries.size(); id++) {
        const record& defaults = options.inherited ? (options.inherited->*Member)[id]
                                                   : phone_attr_desc<record>::untouched();
        const auto values =
            phone_attrs_write(entries[id], phone_attrs_of<record>(), options, defaults);
        if (writes_empty || !values.empty())
            xml += phone_element_text(name, phone_attr_text("id", phone_value_text(id)) + values);
    }
    return xml;
}

template <class Record>
bool set_named_value(Record& record, std::string_view attribute, const char* value) {
    const auto* found = phone_attr_named<Record>(attribute);
    if (!found || !value)
        return false;
    found->parse(record, value);
    return true;
}

bool set_entry_value(phone_signal& signal, std::string_view attribute, const char* value) {
    return set_named_value(signal, attribute, value);
}

bool set_entry_value(phone_ring& ring, std::string_view attribute, const char* value) {
    if (attribute != "filter" || !value)
        return set_named_value(ring, attribute, value);
    ring.ext.on |= value == std::string_view("ext");
    ring.div.on |= value == std::string_view("group");
    return true;
}

bool set_entry_value(phone_diversion& diversion, std::string_view attribute, const char* value) {
    return set_named_value(diversion, attribute, value ? value : "");
}

bool set_entry_value(phone_ldap_config& directory, std::string_view attribute, const char* value) {
    return directory.set_attribute(attribute, value);
}

template <auto Member>
bool set_entry(phone_user_config& config, const char*, uint32_t id, std::string_view attribute,
               const char* value) {
    auto& entries = config.*Member;
    return id < entries.size() && set_entry_value(entries[id], attribute, value);
}

// ---- Function keys: each is replaced or removed as a whole

bool has_same_key(const phone_user_config& config, uint16_t id, const xml_io& xml,
                  xml_io::index element) {
    const phone_key_function* own = config.keys.find_key(id);
    phone_key_function given;
    given.load_xml(xml, element);
    return own && own->write_xml(id, {.passwords = true}, config.key_defaults) ==
                      given.write_xml(id, {.passwords = true}, config.key_defaults);
}

int edit_function_key(phone_user_config& config, phone_edit how, const xml_io& xml,
                      xml_io::index element) {
    const uint32_t id = phone_id_of(xml, element);
    const bool means_all_keys = id == phone_config_element::no_id;
    if (means_all_keys && (how == phone_edit::merge || how == phone_edit::remove_named)) {
        config.keys.clear();
        return how == phone_edit::merge ? 0 : 1;
    }
    if (id > UINT16_MAX)
        return 0;
    if (how == phone_edit::load || how == phone_edit::merge)
        return config.keys.get_key(id).load_xml(xml, element);
    if (how == phone_edit::remove_matching && !has_same_key(config, id, xml, element))
        return 0;
    config.keys.delete_key(id);
    return 1;
}

std::string write_function_keys(const phone_user_config& config, const char*,
                                phone_write_options options) {
    return config.keys.write_xml(options, config.key_defaults);
}

// ---- The table

template <auto Member>
constexpr phone_config_element single_element(const char* name) {
    return {name, edit_single<Member>, write_single<Member>, set_single<Member>};
}

template <auto Member>
constexpr phone_config_element element_with_entries(const char* name) {
    return {name, edit_entry<Member>, write_entries<Member>, set_entry<Member>};
}

} // namespace

std::span<const phone_config_element> phone_config_element::all() {
    using config = phone_user_config;
    static constexpr phone_config_element elements[] = {
        single_element<&config::pref>("pref"),
        single_element<&config::lang>("lang"),
        {"loc", edit_location, write_location, set_single<&config::loc>},
        element_with_entries<&config::sig>("sig"),
        element_with_entries<&config::ring>("ring"),
        single_element<&config::rec>("rec"),
        single_element<&config::dnd>("dnd"),
        element_with_entries<&config::div>("div"),
        single_element<&config::favs>("favs"),
        {"f", edit_function_key, write_function_keys, nullptr},
        element_with_entries<&config::ldap>("ldap"),
    };
    return elements;
}

const phone_config_element* phone_config_element::find(std::string_view name) {
    for (const phone_config_element& element : all())
        if (str::equal_nocase(element.name, name))
            return &element;
    return nullptr;
}

} // namespace tarv_os
