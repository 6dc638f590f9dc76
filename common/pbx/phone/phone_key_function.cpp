#include "common/pbx/phone/phone_key_function.h"

#include "common/pbx/phone/phone_key_types.h"

namespace tarv_os {

static constexpr phone_attr_desc<phone_key_display> key_display_attrs[] = {
    {"label", &phone_key_display::label}, {"icon", &phone_key_display::icon},
    {"led", &phone_key_display::led},     {"lamp", &phone_key_display::lamp},
    {"dly", &phone_key_display::dly},     {"ro", &phone_key_display::ro},
};
static constexpr phone_attr_desc<phone_key_diversion> key_diversion_attrs[] = {
    {"nop", &phone_key_diversion::nop},
    {"e164", &phone_key_diversion::e164},
    {"h323", &phone_key_diversion::h323},
};
static constexpr std::array key_diversion_names = {"u", "b", "nr"};
static constexpr std::array key_cond_names = {"aon", "moff", "mon"};

// ---- The states of a call forwarding key

static int load_cf_state(phone_key_cf_state& state, const xml_io& xml, xml_io::index element) {
    int count = phone_attrs_load(state.display, key_display_attrs, xml, element);
    for (auto child = xml.get_tag(element); child != xml_io::none;
         child = xml.get_next_tag(element, nullptr, child))
        for (size_t i = 0; i < key_diversion_names.size(); i++)
            if (str::equal_nocase(xml.text(child), key_diversion_names[i]))
                count += phone_attrs_load(state.diversions[i], key_diversion_attrs, xml, child);
    return count;
}

static int load_cf_states(phone_key_function& key, const xml_io& xml, xml_io::index cf) {
    int count = 0;
    for (auto child = xml.get_tag(cf);
         child != xml_io::none && key.cf_states.size() < phone_key_function::max_cf_states;
         child = xml.get_next_tag(cf, nullptr, child))
        if (str::equal_nocase(xml.text(child), "state"))
            count += load_cf_state(key.cf_states.emplace_back(), xml, child);
    return count;
}

static std::string write_cf_state(const phone_key_cf_state& state, phone_write_options options) {
    std::string diversions;
    for (size_t i = 0; i < key_diversion_names.size(); i++)
        diversions += phone_element_text(
            key_diversion_names[i],
            phone_attrs_write(state.diversions[i], key_diversion_attrs, options));
    if (diversions.empty())
        return {};
    return "<state" + phone_attrs_write(state.display, key_display_attrs, options) + '>' +
           diversions + "</state>";
}

// ---- A key

static int load_cond_displays(phone_key_function& key, const xml_io& xml, xml_io::index cond) {
    int count = 0;
    for (const char* name : key_cond_names) {
        phone_key_display& display = key.cond_displays.emplace_back();
        if (const auto child = xml.get_tag(cond, name); child != xml_io::none)
            count += phone_attrs_load(display, key_display_attrs, xml, child);
    }
    return count;
}

static std::string write_key_children(const phone_key_function& key, phone_write_options options) {
    std::string children;
    for (const phone_key_cf_state& state : key.cf_states)
        children += write_cf_state(state, options);
    for (size_t i = 0; i < key.cond_displays.size() && i < key_cond_names.size(); i++)
        children += phone_element_text(
            key_cond_names[i], phone_attrs_write(key.cond_displays[i], key_display_attrs, options));
    return children;
}

int phone_key_function::load_xml(const xml_io& xml, xml_io::index f) {
    *this = {};
    const auto element = xml.get_tag(f);
    const auto* type = element == xml_io::none ? nullptr : phone_key_type::find(xml.text(element));
    if (!type)
        return 0;

    code = type->code;
    settings = type->initial();
    // The id counts as one attribute.
    int count = 1 + phone_attrs_load(display, key_display_attrs, xml, f);
    if (type->element == phone_key_type::form::with_display)
        count += phone_attrs_load(type_display, key_display_attrs, xml, element);
    count += phone_attrs_load(settings, type->attributes, xml, element);
    if (code == phone_key_code::cf)
        count += load_cf_states(*this, xml, element);
    if (code == phone_key_code::cond)
        count += load_cond_displays(*this, xml, element);
    return count;
}

std::string phone_key_function::write_xml(uint16_t id, phone_write_options options,
                                          phone_key_defaults defaults) const {
    const auto* type = phone_key_type::find(code);
    if (!type)
        return {};

    std::string xml = "<f" + phone_attr_text("id", phone_value_text(id)) +
                      phone_attrs_write(display, key_display_attrs, options) + "><" + type->name;
    if (type->element == phone_key_type::form::with_display)
        xml += phone_attrs_write(type_display, key_display_attrs, options);
    xml += phone_attrs_write(settings, type->attributes, options,
                             defaults == phone_key_defaults::applied ? type->defaults()
                                                                     : type->initial());
    if (type->element != phone_key_type::form::nested)
        return xml + "/></f>";
    return xml + '>' + write_key_children(*this, options) + "</" + type->name + "></f>";
}

// ---- The list

phone_key_list::phone_key_list(const phone_key_list& other) {
    for (const auto& [id, key] : other.keys_)
        get_key(id) = *key;
}

phone_key_list& phone_key_list::operator=(phone_key_list other) {
    keys_.swap(other.keys_);
    return *this;
}

phone_key_function& phone_key_list::get_key(uint16_t id) {
    auto& key = keys_[id];
    if (!key)
        key = std::make_unique<phone_key_function>();
    return *key;
}

const phone_key_function* phone_key_list::find_key(uint16_t id) const {
    const auto found = keys_.find(id);
    return found == keys_.end() ? nullptr : found->second.get();
}

std::string phone_key_list::write_xml(phone_write_options options,
                                      phone_key_defaults defaults) const {
    std::string xml;
    for (const auto& [id, key] : keys_)
        xml += key->write_xml(id, options, defaults);
    return xml;
}

} // namespace tarv_os
