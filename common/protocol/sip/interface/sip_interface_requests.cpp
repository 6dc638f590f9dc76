#include "common/protocol/sip/interface/sip_interface_requests.h"

#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/interface/sip_request_filter.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/provider/sip_options_answer.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/transaction/sip_tas.h"

#include <cstdlib>

namespace tarv_os {

sip_interface_requests::sip_interface_requests(sip_signaling& sig_app)
    : sig_app_(sig_app), cseq_(static_cast<uint16_t>(std::rand())) {}

// ---- Interface data for requests

std::string sip_interface_requests::get_user_agent() {
    return sig_app_.user_agent().c_str();
}

std::string sip_interface_requests::get_local_addr_text() {
    return lib_string("%#a", sig_app_.addresses.local());
}

uint16_t sip_interface_requests::get_local_port() {
    return sig_app_.addresses.local_port();
}

// ---- Responses

void sip_interface_requests::recv_response(sip_tac& tac, SIPMessage& response) {
    const unsigned code = response.response_code();
    if (tac.method() == sip_method::subscribe)
        sig_app_.subscriptions.recv_response(tac, response);
    else if (tac.method() == sip_method::options)
        sig_app_.proxy_check.on_result(tac, true);
    else if (tac.method() == sip_method::service)
        on_forwarding_result(tac, code == 200);
    else if (tac.method() == sip_method::refer)
        on_refer_response(tac, response);
    else
        sig_app_.trace("sip_signaling::recv_response() method: %u, result: %u ...", tac.method(),
                       code);
}

void sip_interface_requests::recv_timeout(sip_transaction& transaction, SIPMessage& request, bool) {
    if (transaction.method() == sip_method::subscribe)
        sig_app_.subscriptions.recv_timeout(transaction, request);
    else if (transaction.method() == sip_method::options)
        sig_app_.proxy_check.on_result(transaction, false);
    else if (transaction.method() == sip_method::service)
        on_forwarding_result(transaction, false);
}

bool sip_interface_requests::answer_challenge(sip_tac& tac, const SIPMessage& response,
                                              str::view uri) {
    if (!sip_is_challenge(response.response_code()) ||
        !sip_can_authorize(tac, sig_app_.config.account, sig_app_.registrations.aor()))
        return false;
    sip_auth_data auth;
    calc_auth_data(sig_app_.provider, response, uri, sig_app_.config.account, auth);
    return tac.restart(auth, tac.method() == sip_method::refer ? cseq_++ : next_cseq());
}

// ---- OPTIONS

void sip_interface_requests::recv_options(sip_tas& tas, SIPMessage& request) {
    sig_app_.note("sip_signaling::recv_options(%s.%u) ...", sig_app_.name(), sig_app_.level());
    if (!sip_options_want_sdp(request))
        if (std::optional<ras_event_tarvelonics_data> data = sip_read_own_data(request);
            data && !sip_bypasses_server(sig_app_, tas.source_addr()))
            sig_app_.send_bound(std::move(*data));
    sip_answer_options(tas, request);
}

sip_tac& sip_interface_requests::send_options(const sip_destination& to, const SIP_Body& body) {
    const ip_addr local = sig_app_.addresses.local();
    const std::string own = sig_app_.registrations.active() ? sig_app_.registrations.aor()
                                                            : lib_string("sip:%#a", local);
    const std::string target = lib_string("sip:%#a:%u", to.addr, to.port);
    const sip_dialog dialog{.request_uri = target,
                            .from = sip_own_from(own, sig_app_.config.endpoint_id),
                            .to = "<" + target + ">",
                            .contact = sig_app_.addresses.contact(),
                            .call_id = sip_make_call_id(local)};
    sip_tac& options_request = create(to);
    options_request.xmit_options_request(dialog, body);
    return options_request;
}

} // namespace tarv_os
