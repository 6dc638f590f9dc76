#include "common/pbx/users/user_object.h"

#include "common/pbx/users/pbx_user.h"

namespace tarv_os {

void user_object::update() {
    update_pseudo(user_.record().pseudo);
    update_indication(user_.record().gi);
}

void user_object::end() {
    update_indication({});
    update_pseudo({});
}

std::string user_object::stored_element() const {
    if (!pseudo_)
        return user_.record().pseudo;
    xml_io xml;
    const xml_io::index pseudo = xml.add_tag(xml_io::none, "pseudo");
    xml.add_attrib(pseudo, "type", handler_->type());
    pseudo_->config_xml(xml, pseudo);
    pseudo_->stored_lists_xml(xml, pseudo);
    return xml.encode().str();
}

// Unchanged settings don't update the object: many end their calls when they are updated.
void user_object::update_pseudo(const std::string& element) {
    const bool was_outdated = std::exchange(outdated_, false);
    if (!was_outdated && (element == element_ || (pseudo_ && element == stored_element())))
        return;
    element_ = element;
    xml_io xml(element);
    const xml_io::index pseudo = xml.decode() ? xml.get_tag(xml_io::none, "pseudo") : xml_io::none;
    const char* type = pseudo == xml_io::none ? nullptr : xml.get_attrib(pseudo, "type");
    const pbx_pseudo_handler* handler = type ? pbx_pseudo_handler::find(type) : nullptr;
    if (pseudo_ && handler == handler_ && pseudo_->update_config(xml, pseudo))
        return;
    pseudo_.reset();
    handler_ = handler;
    if (handler)
        pseudo_ = handler->create(user_.pbx(), user_, xml, pseudo);
}

void user_object::update_indication(const std::string& group) {
    if (group == indicated_group_)
        return;
    indicated_group_ = group;
    indication_.reset();
    if (group.empty() || !pbx_gi::create)
        return;
    indication_ = pbx_gi::create(user_, group);
    indication_->start();
}

} // namespace tarv_os
