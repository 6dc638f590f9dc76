#include "common/pbx/pbx_pseudo.h"

namespace tarv_os {

pbx_pseudo_handler::pbx_pseudo_handler(const char* type, const char* text, traits common)
    : type_(type), text_(text), common_(common) {
    pbx_pseudo_handler** place = &first_;
    while (*place && std::string_view((*place)->type_) < type)
        place = &(*place)->next_;
    next_ = std::exchange(*place, this);
}

packet pbx_pseudo_handler::type_xml(arguments, text&) const {
    xml_io xml;
    xml.add_attrib(xml.add_tag(xml_io::none, "pseudo"), "type", type_);
    return xml.encode();
}

const pbx_pseudo_handler* pbx_pseudo_handler::find(std::string_view type) {
    const pbx_pseudo_handler* handler = first_;
    while (handler && handler->type_ != type)
        handler = handler->next_;
    return handler;
}

} // namespace tarv_os
