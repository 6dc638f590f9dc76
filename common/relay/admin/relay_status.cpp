// Lists the current calls and registrations.
#include "common/lib/str.h"
#include "common/relay/admin/relay_xml.h"
#include "common/relay/call/call_records.h"
#include "common/voip/cause_names.h"

namespace tarv_os {

static void add_call_side(xml_io& xml, xml_io::index element, const relay_connector& leg) {
    const auto add_party = [&](const char* number_key, const party_number& number,
                               const char* name_key, const ucs2_text& name) {
        if (number.digit_count())
            xml.add_attrib(element, number_key, number.digits());
        if (name)
            xml.add_attrib_utf16(element, name_key, name);
    };
    add_party("l-num", leg.other().local, "l-name", leg.other().dst_name);
    xml.add_attrib(element, "prot", leg.media_prot);
    xml.add_attrib(element, "mode", leg.media_mode);
    xml.add_attrib(element, "coder", sending_coder_text(leg));
    xml.add_attrib_id8(element, "id", leg.at.id);
    add_party("r-num", leg.remote, "r-name", leg.reg_name);
}

packet call_xml(const relay_entity& call) {
    xml_io xml;
    const auto element = xml.add_tag(xml_io::none, "call");
    xml.add_attrib(element, "state", call.progress.state_name());
    xml.add_attrib(element, "type", call.type_name());
    xml.add_attrib_int(element, "time", static_cast<int32_t>(call.progress.begun()));
    if (!call.counter().empty())
        xml.add_attrib(element, "counter", call.counter());
    if (const cause_ie& cause = call.routing.cause(); !cause.empty())
        xml.add_attrib(element, "cau", external_cause_text(cause.value()));
    add_call_side(xml, xml.add_tag(element, "a"), call.incoming);
    add_call_side(xml, xml.add_tag(element, "b"), call.outgoing);
    return xml.encode();
}

const gk_registration* registration_of(const gk_alias& alias, const gk_interface& of,
                                       const gk_registrar& registrar) {
    const gk_registration* holder = registrar.find(alias.holder);
    return holder ? holder : of.static_reg();
}

static std::string alias_line(const gk_alias& alias, const gk_registration* holder) {
    const auto or_dash = [](const std::string& value) { return value.empty() ? "-" : value; };
    std::string product = holder ? holder->product : "";
    std::ranges::replace_if(
        product, [](char c) { return c == '\r' || c == '\n'; }, ' ');
    return lib_string("%s%-8s %-24s %s\r\n",
                      holder ? lib_string("%s %18a Up   ", holder->kind_name(), holder->addr)
                             : "-  0.0.0.0           Down ",
                      or_dash(alias.number),
                      or_dash(lib_string("%E", str::ucs2_to_latin1(alias.name))), or_dash(product));
}

std::string status_text(const gk_interface_table& interfaces, const gk_registrar& registrar) {
    std::string lines;
    for (const gk_interface* interface : interfaces.all()) {
        const gk_registration* own = interface->static_reg();
        if (interface->settings().disabled)
            continue;
        if (interface->is_port())
            lines +=
                lib_string("IF - %s - %I\r\n", interface->is_up() ? "Up" : "Down", interface->id());
        else if (!interface->aliases().all().empty())
            for (const auto& alias : interface->aliases().all())
                lines += alias_line(*alias, registration_of(*alias, *interface, registrar));
        else if (interface->settings().type != voip_type::gateway)
            lines += lib_string("GK %a %s\r\n", own ? own->addr : ip_addr(), own ? "Up" : "Down");
        else if (own)
            lines += lib_string("GW %a\r\n", own->addr);
    }
    return lines;
}

} // namespace tarv_os
