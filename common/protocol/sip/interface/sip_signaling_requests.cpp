// The requests that an interface sends and answers by itself.
#include "common/protocol/sip/body/sip_msrtc.h"
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/message/sip_address.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/service/sip_options_answer.h"
#include "common/protocol/sip/transaction/sip_tac.h"

#include <cstdlib>

namespace tarv_os {

void sip_signaling::recv_response(sip_tac& tac, SIPMessage& response) {
    const unsigned code = response.response_code();
    if (tac.method() == sip_method::subscribe)
        recv_subscribe_response(tac, response);
    else if (tac.method() == sip_method::options)
        proxy_check_.on_result(tac, true);
    else if (tac.method() == sip_method::service)
        on_service_result(tac, code == 200 ? outcome::success : outcome::failure);
    else if (tac.method() == sip_method::refer)
        on_refer_response(tac, response);
    else if (trace)
        debug::printf("sip_signaling::recv_response() method: %u, result: %u ...", tac.method(),
                      code);
}

void sip_signaling::recv_timeout(sip_transaction& transaction, SIPMessage& request, bool) {
    if (transaction.method() == sip_method::subscribe)
        recv_subscribe_timeout(transaction, request);
    else if (transaction.method() == sip_method::options)
        proxy_check_.on_result(transaction, false);
    else if (transaction.method() == sip_method::service)
        on_service_result(transaction, outcome::failure);
}

bool sip_signaling::answer_challenge(sip_tac& tac, const SIPMessage& response, str::view uri) {
    if (!sip_is_challenge(response.response_code()) ||
        !sip_can_authorize(tac, config.account, active_aor()))
        return false;
    calc_auth_data(provider, response, uri, config.account, auth_);
    return tac.restart(auth_,
                       tac.method() == sip_method::refer ? next_cseq() : sip_next_sequence());
}

// The Call-ID of a remote control is the number of the call that it is about.
void sip_signaling::on_refer_response(sip_tac& refer, const SIPMessage& response) {
    const sip_call* about = provider.find_call(str::to_unsigned(refer.call_id(), 16));
    const bool known =
        about && !about->is_control() && about->client() && &about->client()->port() == port();
    const bool hopeless =
        refer.is_signed() || config.account.password.empty(); // is reported in any case
    if (known || hopeless)
        answer_challenge(refer, response, lib_string("sip:%a", server_.addr));
}

// ---- OPTIONS

void sip_signaling::recv_options(sip_tas& tas, SIPMessage& request) {
    note("sip_signaling::recv_options(%s.%u) ...", name(), level());
    if (!sip_options_want_sdp(request))
        if (std::optional<ras_event_tarvelonics_data> data = sip_read_own_data(request))
            send_bound(std::move(*data));
    sip_answer_options(tas, request);
}

sip_tac& sip_signaling::send_options(const sip_destination& to, const SIP_Body& body) {
    const ip_addr local = get_local_addr();
    const std::string own = failover_.active() ? active_aor() : lib_string("sip:%#a", local);
    const std::string target = lib_string("sip:%#a:%u", to.addr, to.port);
    const sip_dialog dialog{.request_uri = target,
                            .from = sip_own_from(own, config.endpoint_id),
                            .to = "<" + target + ">",
                            .contact = local_uri(),
                            .call_id = sip_make_call_id(local)};
    sip_tac& options_request = sip_tac::create(*this, next_cseq(), to);
    options_request.xmit_options_request(dialog, body);
    return options_request;
}

void sip_signaling::on_own_data(ras_event_tarvelonics_data& e, serial*) {
    if (const sip_reg* active = failover_.active())
        send_options(active->destination(), sip_own_data_body(e));
}

// ---- Call forwarding at a unified-communications server

static uint32_t next_service_cseq() {
    constexpr uint32_t room_to_count = 0x3fffffff; // a CSeq number stays below 2^31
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

void sip_signaling::publish_routing(sip_call& control_call, const sig_party* target) {
    const std::string aor = active_aor();
    SIP_Body body(sip_content_type::msrtc_category_publish);
    body.append(
        msrtc_routing_publish(aor, target ? forwarding_uri(*target, server_domain()) : "", 0));

    const text server_name = failover_.active() ? failover_.active()->proxy_name : text();
    sip_tac& service =
        sip_tac::create(*this, next_service_cseq(),
                        {.addr = server_.addr, .port = server_.port, .name = server_name});
    control_call.transactions.service = &service;
    service.xmit_service_request({.request_uri = aor,
                                  .from = "<" + aor + ">;tag=00000001",
                                  .to = "<" + aor + ">",
                                  .contact = local_uri(),
                                  .call_id = control_call.call_id()},
                                 body);
}

void sip_signaling::on_service_result(sip_transaction& service, outcome result) {
    sip_call* asker = find_call_by_call_id({.call_id = service.call_id()});
    if (!asker || asker->transactions.service != &service)
        return;
    asker->transactions.service = {};

    const uint16_t error = result == outcome::failure;
    event facility;
    if (asker->control.fty_type == fty_event_diversion_activate::type.number)
        facility = fty_event_diversion_activate_result{.error = error};
    else if (asker->control.fty_type == fty_event_diversion_deactivate::type.number)
        facility = fty_event_diversion_deactivate_result{.error = error};
    else
        return;
    sig_event_conn conn;
    conn.facilities.add(event_to_packet(std::move(facility)));
    asker->process_net_event(std::move(conn));
}

} // namespace tarv_os
