#include "common/pbx/phone/phone_user_config.h"

#include "common/os/kernel.h"
#include "common/pbx/phone/phone_elements.h"

namespace tarv_os {

static int edit_phone_config(phone_user_config& config, phone_edit how, const xml_io& xml,
                             xml_io::index parent) {
    int count = 0;
    for (auto child = xml.get_tag(parent); child != xml_io::none;
         child = xml.get_next_tag(parent, nullptr, child))
        if (const auto* element = phone_config_element::find(xml.text(child)))
            count += element->edit(config, how, xml, child);
    return count;
}

void phone_user_config::apply_defaults(phone_second_directory second,
                                       std::string_view guest_password) {
    load_text(lib_string("<user><pref callwait='dfl'/><lang lang='%s' time='24h'/>"
                         "<dnd mode='mute' type='any'/><rec mode='off' to='x'/>"
                         "<ldap id='0' enable='1'/><ldap id='1' enable='%c'/>"
                         "<ldap id='2' enable='1' dn='ldap-guest' pw='%s'/>"
                         "<ldap id='3' enable='0'/></user>",
                         str::xml_escape(kernel::get_oem_language()),
                         second == phone_second_directory::enabled ? '1' : '0',
                         str::xml_escape(guest_password)));
    key_defaults = phone_key_defaults::applied;
}

std::string phone_user_config::write_xml(phone_write_options options, std::string_view root) const {
    std::string xml = '<' + std::string(root) + '>';
    for (const phone_config_element& element : phone_config_element::all())
        xml += element.write(*this, element.name, options);
    return xml + "</" + std::string(root) + '>';
}

int phone_user_config::load_xml(const xml_io& xml, xml_io::index element) {
    return edit_phone_config(*this, phone_edit::load, xml, element);
}

int phone_user_config::load_text(std::string_view text, std::string_view root) {
    xml_io xml(xml_io::unlimited_nodes(), std::string{text});
    return xml.decode() && str::equal_nocase(xml.text(0), root) ? load_xml(xml, 0) : 0;
}

int phone_user_config::merge_xml(const xml_io& xml, xml_io::index element) {
    return edit_phone_config(*this, phone_edit::merge, xml, element);
}

int phone_user_config::merge_elements(std::string_view phones) {
    xml_io xml(xml_io::unlimited_nodes(), "<c>" + std::string(phones) + "</c>");
    int count = 0;
    if (xml.decode())
        for (auto phone = xml.get_tag(0, "phone"); phone != xml_io::none;
             phone = xml.get_next_tag(0, "phone", phone))
            count += merge_xml(xml, phone);
    return count;
}

int phone_user_config::remove_xml(const xml_io& xml, xml_io::index element, phone_removal what) {
    const auto how =
        what == phone_removal::named ? phone_edit::remove_named : phone_edit::remove_matching;
    return edit_phone_config(*this, how, xml, element);
}

int phone_user_config::remove_text(std::string_view text, phone_removal what) {
    xml_io xml(xml_io::unlimited_nodes(), std::string{text});
    return xml.decode() ? remove_xml(xml, 0, what) : 0;
}

bool phone_user_config::set_attribute(std::string_view path, const char* value) {
    if (!str::contains(path, "."))
        return false;
    const auto* element = phone_config_element::find(str::take_until(path, "."));
    if (!element || !element->set)
        return false;

    uint32_t id = phone_config_element::no_id;
    size_t end = 0;
    const uint32_t number = str::to_unsigned(path, 10, &end);
    if (end && path.substr(end).starts_with('.')) {
        id = number;
        path.remove_prefix(end + 1);
    }
    return element->set(*this, element->name, id, path, value);
}

} // namespace tarv_os
