#include "common/dect/handset_user.h"
#include "common/dect/master/call/dectmaster_call.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/master_context.h"
#include "common/dect/master/master_statistics.h"
#include "common/os/kernel.h"

namespace tarv_os {

static const handset_user* user_of(const dectmaster_ep* endpoint) {
    return endpoint && endpoint->handset() ? endpoint->handset()->user() : nullptr;
}

static void write_party(xml_body_node element, const endpoint_addr& party) {
    party.write_xml(element.document(), element.index());
}

// ---- Faults

void dectmaster_call::report_fault(log_event_error fault) const {
    report_.fault(std::move(fault), "master", [&](xml_body_node call) {
        call.attribute("direction", from_ == from::handset ? "Out" : "In")
            .attribute("ipei", ipei_)
            .attribute("duration", call_duration(kernel::get_uptime() - started_));
        if (const handset_user* user = user_of(get_ep()))
            write_party(call.add("user"), user->address);
        write_party(call.add("remote"), dialling_.remote());
    });
}

void dectmaster_call::report_abnormal_release(const leg& releasing, const cause_ie& cause) const {
    ++master_.statistics.abnormal_disc;
    const handset_user* user = user_of(get_ep());
    const leg* const selected = legs.selected();

    xml_body_writer details(xml_declaration::none, "additional");
    const auto add = [&](const char* name, std::string_view value) {
        details.root().add("detail").attribute("name", name).attribute("value", value);
    };
    if (user)
        add("User", user->address.cn.view());
    add("IPEI", ipei_);
    if (selected)
        add("Source radio", selected->radio_name());
    add("Call duration", call_duration(kernel::get_uptime() - started_));
    if (selected != &releasing)
        add("Releasing radio", releasing.radio_name());
    if (cause.value())
        add("Release cause code", lib_string("0x%02X", cause.value()));

    report_fault(
        {.code = 0x30210,
         .message = user ? lib_string("Abnormal call release (User '%s').", user->address.cn)
                         : "Abnormal call release.",
         .source = master_.name,
         .details = details.to_packet()});
}

// ---- For the administration

static const char* phase_name(master_call_phase phase) {
    switch (phase) {
    case master_call_phase::begun:
        return "-";
    case master_call_phase::pbx_awaits_digits:
        return "Incomplete";
    case master_call_phase::pbx_proceeds:
    case master_call_phase::radio_proceeds:
        return "Complete";
    case master_call_phase::pbx_alerts:
    case master_call_phase::radio_alerts:
        return "Alerting";
    case master_call_phase::connected:
        return "Connected";
    case master_call_phase::cleared:
    case master_call_phase::pbx_disconnects:
        return "Disconnecting";
    }
    return nullptr;
}

void dectmaster_call::write_xml(xml_body_node parent) const {
    const bool outgoing = from_ == from::handset;
    const xml_body_node call = parent.add("call");
    call.number_attribute("time", started_)
        .attribute("dir", outgoing ? ">>" : "<<")
        .attribute("state", phase_name(phase_));
    if (pbx_.get_call() && pbx_.get_call()->conf_id != call_identifier())
        call.document().add_attrib_hexstring(call.index(), "conf", pbx_.get_call()->conf_id);

    const xml_body_node handset = call.add("a-leg");
    handset.number_attribute("id", id_).attribute("dir", outgoing ? "Out" : "In");
    if (const handset_user* user = user_of(get_ep()))
        write_party(handset, user->address);
    media_.radio.write_xml(handset);

    const xml_body_node pbx = call.add("b-leg");
    pbx.number_attribute("id", id_)
        .attribute("dir", outgoing ? "In" : "Out")
        .attribute("state", phase_name(phase_));
    write_party(pbx, dialling_.remote());
    media_.pbx.write_xml(pbx);

    if (const leg* selected = legs.selected())
        call.add("radio").attribute("name", selected->radio_name());
}

} // namespace tarv_os
