// Messages that a transport sends without a transaction.
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/transaction/sip_building.h"
#include "common/protocol/sip/transport/sip_transport.h"

namespace tarv_os {

bool sip_transport::xmit_ack(const SIPMessage& response, const sip_destination& to) {
    note("sip_transport::xmit_ack() ...");
    SIPMessage ack(sip_short_message, {.trace = stack().traces.message});
    ack.set_request_line(sip_method::ack, sip_remote_target_of(response));
    sip_copy_headers(ack, response,
                     {sip_header::via, sip_header::from, sip_header::to, sip_header::call_id});
    ack.add_parameter(SIP_CSeq(SIP_CSeq(response).number, sip_method::ack));
    ack.add_parameter(SIP_Max_Forwards(sip_default_max_forwards));
    const sip_route_set routes = sip_build_route_set(response);
    sip_add_routes(ack, routes);
    return xmit(ack, nullptr, sip_first_hop_of(routes, to));
}

bool sip_transport::xmit_response(const SIPMessage& request, unsigned code,
                                  const sip_destination& to) {
    note("sip_transport::xmit_response() ...");
    SIPMessage response(sip_response_length(request, sip_short_message),
                        {.trace = stack().traces.message});
    response.set_status_line(code);
    sip_copy_headers(
        response, request,
        {sip_header::via, sip_header::from, sip_header::to, sip_header::call_id, sip_header::cseq});
    if (code == 405)
        response.add_header(sip_header::allow, sip_allowed_methods);
    return xmit(response, nullptr, to);
}

} // namespace tarv_os
