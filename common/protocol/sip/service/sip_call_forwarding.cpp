#include "common/protocol/sip/service/sip_call_forwarding.h"

#include "common/protocol/sip/body/sip_msrtc.h"
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/message/sip_address.h"
#include "common/protocol/sip/transaction/sip_tac.h"

#include <cstdlib>

namespace tarv_os {

static uint32_t next_service_cseq() {
    constexpr uint32_t room_to_count = 0x3fffffff; // CSeq numbers must stay below 2^31
    const auto draw = [] { return static_cast<uint32_t>(std::rand()); };
    static uint32_t last = draw() * draw() * draw() & room_to_count;
    return ++last;
}

static std::string forwarding_uri(const sig_party& target, str::view domain) {
    std::string user(target.number.digits());
    if (user.empty())
        user = target.name.empty() ? "anonymous" : target.name.utf8();
    return sip_address(domain, user).to_short_uri();
}

void sip_publish_forwarding(sip_call& control_call, const sig_party* target) {
    sip_signaling& sig_app = control_call.sig_app;
    const std::string aor = sig_app.registrations.aor();
    SIP_Body body(sip_content_type::msrtc_category_publish);
    body.append(msrtc_routing_publish(
        aor, target ? forwarding_uri(*target, sig_app.registrations.domain()) : "", 0));

    const sip_reg* registration = sig_app.registrations.active();
    const text server_name = registration ? registration->server.name() : text();
    const sip_socket_addr& server = sig_app.addresses.server();
    sip_tac& service =
        sip_tac::create(sig_app.requests, next_service_cseq(),
                        {.addr = server.addr, .port = server.port, .name = server_name});
    control_call.requests.add(sip_purpose::forwarding, service);
    service.xmit_service_request({.request_uri = aor,
                                  .from = "<" + aor + ">;tag=00000001",
                                  .to = "<" + aor + ">",
                                  .contact = sig_app.addresses.contact(),
                                  .call_id = control_call.dialog.call_id()},
                                 body);
}

void sip_interface_requests::on_forwarding_result(const sip_transaction& service, bool accepted) {
    sip_call* asker = sig_app_.find_call_by_call_id({.call_id = service.call_id()});
    if (!asker || !asker->requests.take(sip_purpose::forwarding, service))
        return;

    const uint16_t error = !accepted;
    event facility;
    if (asker->service.is<fty_event_diversion_activate>())
        facility = fty_event_diversion_activate_result{.error = error};
    else if (asker->service.is<fty_event_diversion_deactivate>())
        facility = fty_event_diversion_deactivate_result{.error = error};
    else
        return;
    sig_event_conn conn;
    conn.facilities.add(event_to_packet(std::move(facility)));
    asker->process_net_event(std::move(conn));
}

} // namespace tarv_os
