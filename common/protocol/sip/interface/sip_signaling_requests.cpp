// The requests that an interface sends and answers by itself.
#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/provider/sip_options_answer.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/transaction/sip_tac.h"

namespace tarv_os {

void sip_signaling::recv_response(sip_tac& tac, SIPMessage& response) {
    const unsigned code = response.response_code();
    if (tac.method() == sip_method::subscribe)
        subscriptions.recv_response(tac, response);
    else if (tac.method() == sip_method::options)
        proxy_check.on_result(tac, true);
    else if (tac.method() == sip_method::service)
        on_forwarding_result(tac, code == 200);
    else if (tac.method() == sip_method::refer)
        on_refer_response(tac, response);
    else if (trace)
        debug::printf("sip_signaling::recv_response() method: %u, result: %u ...", tac.method(),
                      code);
}

void sip_signaling::recv_timeout(sip_transaction& transaction, SIPMessage& request, bool) {
    if (transaction.method() == sip_method::subscribe)
        subscriptions.recv_timeout(transaction, request);
    else if (transaction.method() == sip_method::options)
        proxy_check.on_result(transaction, false);
    else if (transaction.method() == sip_method::service)
        on_forwarding_result(transaction, false);
}

bool sip_signaling::answer_challenge(sip_tac& tac, const SIPMessage& response, str::view uri) {
    if (!sip_is_challenge(response.response_code()) ||
        !sip_can_authorize(tac, config.account, registrations.aor()))
        return false;
    calc_auth_data(provider, response, uri, config.account, auth_);
    return tac.restart(auth_,
                       tac.method() == sip_method::refer ? next_cseq() : sip_next_sequence());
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
    const std::string own =
        registrations.active() ? registrations.aor() : lib_string("sip:%#a", local);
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
    if (const sip_reg* active = registrations.active())
        send_options(active->destination(), sip_own_data_body(e));
}

} // namespace tarv_os
