#include "common/dect/users/gw_value.h"

#include "common/dect/dectuser_if.h"
#include "common/lib/document/xml_body.h"

namespace tarv_os {

static constexpr struct {
    const char* name;
    text gw_value::*value;
} text_attributes[] = {
    {"name", &gw_value::name}, {"ipei", &gw_value::ipei}, {"subs", &gw_value::subs},
    {"cki", &gw_value::cki},   {"ciph", &gw_value::ciph}, {"ac", &gw_value::ac},
    {"dsp", &gw_value::dsp},   {"fc", &gw_value::fc},     {"master-id", &gw_value::master_id},
};
static constexpr struct {
    const char* name;
    bool gw_value::*value;
} flag_attributes[] = {
    {"user-assigned", &gw_value::user_assigned},
    {"mihotdesk", &gw_value::hot_desk},
};

gw_value gw_value::of(const dectendpoint& handset, std::string_view system,
                      const dectuser_if& user) {
    const bool is_users_name = user.address.dn && user.address.dn.view() == handset.display_name;
    return {.name = system,
            .ipei = handset.ipei,
            .subs = lib_string("%H", handset.subscription),
            .cki = text::unless_empty(handset.cki),
            .ciph = text::unless_empty(lib_string("%H", handset.cipher_key)),
            .ac = text::unless_empty(handset.authentication_code),
            .dsp = is_users_name ? text() : text::unless_empty(handset.display_name),
            .fc = handset.fc,
            .master_id = handset.get_master_id(),
            .user_assigned = handset.is_user_assigned(),
            .hot_desk = user.hot_desk};
}

std::optional<gw_value> gw_value::read(std::string_view value) {
    if (!str::trim(value).starts_with("<gw"))
        return std::nullopt;
    const xml_body_reader document(value, longest);
    const xml_body_element gw = document.root("gw");
    if (!gw)
        return std::nullopt;
    gw_value read;
    for (const auto& [name, member] : text_attributes)
        read.*member = gw.attribute(name);
    for (const auto& [name, member] : flag_attributes)
        read.*member = gw.flag_attribute(name);
    return read;
}

std::vector<const char*> gw_value::differences(const gw_value& other) const {
    std::vector<const char*> names;
    for (const auto& [name, member] : text_attributes)
        if ((this->*member).view() != (other.*member).view()) // a null text equals an empty text
            names.push_back(name);
    for (const auto& [name, member] : flag_attributes)
        if (this->*member != other.*member)
            names.push_back(name);
    return names;
}

std::string gw_value::write(order attributes) const {
    xml_body_writer document(xml_declaration::none, "gw");
    const xml_body_node gw = document.root();
    for (const std::string_view wanted : attributes) {
        for (const auto& [name, member] : text_attributes)
            if (wanted == name)
                gw.attribute(name, this->*member);
        for (const auto& [name, member] : flag_attributes)
            if (wanted == name)
                gw.flag(name, this->*member);
    }
    return document.str();
}

} // namespace tarv_os
