#include "common/dect/master/call/master_call_record.h"

#include "common/dect/master/context/master_statistics.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/interface/dectmaster_call_if.h"
#include "common/os/kernel.h"

namespace tarv_os {

master_call_record::master_call_record(master_context& master, const std::string& ipei, from side,
                                       uint16_t id)
    : master_(master), ipei_(ipei), from_(side), report_(master_report(master, "MASTER", id)) {}

const dectuser_if* master_call_record::user() const {
    const dectmaster_ep* endpoint = master_.endpoints.find(ipei_);
    return endpoint ? endpoint->user() : nullptr;
}

void master_call_record::attempt() {
    ++(is_from(from::pbx) ? master_.statistics.calls_in : master_.statistics.calls_out);
    master_.statistics.count_attempt();
}

void master_call_record::delivered() {
    master_.statistics.calls_in_response += !std::exchange(delivered_, true);
}

void master_call_record::taken_elsewhere() {
    ++master_.statistics.calls_in;
    master_.statistics.calls_in_response += delivered_;
}

void master_call_record::start_duration() {
    since_ = kernel::get_uptime();
}

// ---- Faults

std::string master_call_record::duration() const {
    return call_duration(kernel::get_uptime() - since_);
}

void master_call_record::fault(log_event_error fault, const endpoint_addr& remote) const {
    const auto write_party = [](xml_body_node element, const endpoint_addr& party) {
        party.write_xml(element.document(), element.index());
    };
    report_.fault(std::move(fault), "master", [&](xml_body_node call) {
        call.attribute("direction", is_from(from::handset) ? "Out" : "In")
            .attribute("ipei", ipei_)
            .attribute("duration", duration());
        if (user())
            write_party(call.add("user"), user()->address);
        write_party(call.add("remote"), remote);
    });
}

void master_call_record::report_abnormal_release(const leg_offer& legs,
                                                 const dectmaster_radio_call_if& releasing,
                                                 const cause_ie& cause,
                                                 const endpoint_addr& remote) const {
    ++master_.statistics.abnormal_disc;
    const auto* const selected = legs.selected();

    xml_body_writer details(xml_declaration::none, "additional");
    const auto add = [&](const char* name, std::string_view value) {
        details.root().add("detail").attribute("name", name).attribute("value", value);
    };
    if (user())
        add("User", user()->address.cn.view());
    add("IPEI", ipei_);
    if (selected)
        add("Source radio", selected->radio_name());
    add("Call duration", duration());
    if (selected != &releasing)
        add("Releasing radio", releasing.radio_name());
    if (cause.value())
        add("Release cause code", lib_string("0x%02X", cause.value()));

    fault({.code = 0x30210,
           .message = user() ? lib_string("Abnormal call release (User '%s').", user()->address.cn)
                             : "Abnormal call release.",
           .source = master_.name,
           .details = details.to_packet()},
          remote);
}

} // namespace tarv_os
