// Passes received messages to their transactions, or to the owner of a new one.
#include "common/protocol/sip/message/sip_header_fields.h"
#include "common/protocol/sip/message/sip_headers_dialog.h"
#include "common/protocol/sip/message/sip_headers_routing.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/transaction/sip_message_memory.h"
#include "common/protocol/sip/transaction/sip_tas.h"
#include "common/protocol/sip/transaction/sip_transaction_table.h"
#include "common/protocol/sip/transport/sip_transport.h"

#include <algorithm>

namespace tarv_os {

constexpr int shortest_sip_message = 11;
constexpr uint32_t overload_alarm = 0x70003;

static void hand_over(sip_transaction& transaction, std::unique_ptr<SIPMessage> message,
                      const sip_arrival& arrival) {
    transaction.receive(std::move(message), {.connection = arrival.connection,
                                             .address = arrival.source.addr,
                                             .port = arrival.source.port,
                                             .multicast = arrival.multicast(),
                                             .local = arrival.local.addr});
}

// During an overload, UDP requests that begin something are dropped, because the sender retransmits
// them. All other requests are served until messages hold twice the memory limit.
bool sip_transport::is_dropped_in_overload(const SIPMessage& request) const {
    constexpr sip_set<sip_method> endings = {sip_method::ack, sip_method::bye, sip_method::cancel};
    if (!stack_.overloaded || reliable() || endings.has(SIP_CSeq(request).method))
        return false;
    return SIPMessage::allocations().alloc_size > 2 * stack_.overload_limit ||
           !is_follow_up(request);
}

void sip_transport::recv_sip_msg(packet data, const sip_arrival& arrival) {
    const auto& [addr, port] = arrival.source;
    if (data.length() < shortest_sip_message)
        return;
    note("sip_transport::recv_sip_msg() %u bytes received from %#a:%u -> %#a:%u", data.length(),
         addr, port, arrival.local.addr, arrival.local.port);
    check_overload();

    auto message = std::make_unique<SIPMessage>(
        data.length(), sip_message_options{.trace = stack_.traces.message});
    if (!message->decode(std::move(data)))
        return debug::printf("SIP: Failed to decode message from %#a:%u", addr, port);
    if (message->call_id().empty())
        return;

    sip_transaction* known = transactions_->find(*message);
    if (known && known->kind() == sip_transaction::kind_id::tas && known->is_final() &&
        is_played_again(*message, known->number())) {
        known->remove_from_indexes();
        known = nullptr;
    }
    if (known)
        hand_over(*known, std::move(message), arrival);
    else if (message->is_response())
        recv_stray_response(*message, arrival);
    else if (!is_dropped_in_overload(*message))
        recv_new_request(std::move(message), arrival);
}

// Checks whether messages hold too much memory. All transports of the stack share one alarm.
void sip_transport::check_overload() {
    sip_message_memory::reduce_to(stack_.overload_limit / 2);
    const sip_message_allocations& live = SIPMessage::allocations();
    const bool overloaded = live.alloc_size > stack_.overload_limit;
    if (overloaded == std::exchange(stack_.overloaded, overloaded))
        return;
    if (!overloaded)
        return stack_.clear_alarm(*this, overload_alarm);
    const std::string details =
        lib_string("<overload allocations='%u' alloc_size='%u' alloc_size_max='%u' />",
                   live.messages, live.alloc_size, live.alloc_size_max);
    stack_.raise_alarm(*this, overload_alarm, "Overload", details);
    if (stack_.traces.debug)
        dump(nullptr);
}

void sip_transport::recv_stray_response(const SIPMessage& response, const sip_arrival& arrival) {
    const auto& [addr, port] = arrival.source;
    note("SIP: Unexpected response message from %#a:%u", addr, port);
    if (SIP_CSeq(response).method != sip_method::invite || response.response_code() < 200)
        return;
    acknowledge_and_end(response, {.connection = arrival.connection, .addr = addr, .port = port});
}

void sip_transport::acknowledge_and_end(const SIPMessage& response, const sip_destination& source) {
    xmit_ack(response, source);
    late_invite_response(response, source);
}

static bool can_be_answered(const SIPMessage& request) {
    using enum sip_header;
    return std::ranges::all_of(std::array{via, from, to, cseq},
                               [&](sip_header row) { return request.has_header(row); });
}

// Credentials are computed with the method in the first line, so a different method in CSeq is
// refused (RFC 3261, section 8.1.1.5).
static bool agrees_with_first_line(const sip_new_request& request) {
    return SIP_Request_Method(request.message).method == request.method;
}

// During an overload only new calls are refused: they hold memory longest. Other requests are
// served over TCP, where nothing is retransmitted. Unregistered senders can't use the last quarter
// of the memory.
bool sip_transport::exceeds_memory_limit(const sip_new_request& request) {
    if (!sip_get_tag(request.message.header(sip_header::to)).empty())
        return false;
    const size_t room = stack_.overload_limit;
    return (stack_.overloaded && request.method == sip_method::invite) ||
           (SIPMessage::allocations().alloc_size > room - room / 4 &&
            is_from_unregistered(request));
}

// Returns the code of a refusal that doesn't depend on the owner of the request, or 0 if the
// request is acceptable.
unsigned sip_transport::refusal_code(const sip_new_request& request) {
    if (request.method == sip_method::none)
        return 405;
    if (!agrees_with_first_line(request))
        return 400;
    if (exceeds_memory_limit(request))
        return 503;
    const auto sent = transactions_->remembered_answer(request.message);
    return sent && !is_played_again(request.message, sent->number) ? sent->code : 0;
}

// Returns the code that answers a request without an owner, or 0 for no answer.
unsigned sip_transport::code_without_owner(sip_method method) const {
    if (method == sip_method::service)
        return 405;
    if (method != sip_method::options)
        return 481;
    return stack_.transport_settings().answer_all_options ? 200 : 0;
}

void sip_transport::answer_without_transaction(const sip_new_request& request, unsigned code,
                                               tsip_conn_ref connection) {
    if (code && !request.multicast)
        xmit_response(request.message, code, {connection, request.reply.addr, request.reply.port});
}

// Returns the address in the Via header. If that is a host name, returns the source address,
// provided that the ports agree.
static sip_socket_addr sent_by(const SIPMessage& request, const sip_socket_addr& source) {
    const SIP_Via via(request);
    const sip_socket_addr named{str::to_ip(via.host).address, via.port_or(sip_default_port())};
    return ip_addr_is_any(named.addr) && named.port == source.port ? source : named;
}

// True if the sender expects responses at the port from which it has sent the request (RFC 3581).
// After a NAT has changed that port, the Via still names the former one.
static bool expects_source_port(const SIPMessage& request) {
    return sip_has_flag(sip_first_token(request.header(sip_header::via), ","), "rport");
}

// Adds our To tag to the request, because all responses copy the To header from there.
static sip_transaction& open_transaction(sip_transaction_user& owner,
                                         const sip_new_request& request) {
    const auto& [addr, port] = request.reply;
    sip_server_transaction* opened = nullptr;
    if (request.method == sip_method::invite)
        opened = &sip_tas_invite::create(owner, addr, port);
    else
        opened = &sip_tas::create(owner, addr, port);
    opened->in_dialog = !sip_get_tag(request.message.header(sip_header::to)).empty();
    if (!opened->in_dialog && request.method != sip_method::cancel &&
        !request.message.add_to_tag(sip_next_sequence()))
        debug::printf("ERROR: Failed to add To tag!");
    return *opened;
}

void sip_transport::recv_new_request(std::unique_ptr<SIPMessage> message,
                                     const sip_arrival& arrival) {
    const sip_method method = SIP_CSeq(*message).method;
    if (method == sip_method::ack || !can_be_answered(*message))
        return;

    // Responses never go to an address that the request only claims.
    const sip_socket_addr claimed = sent_by(*message, arrival.source);
    const bool behind_nat = claimed.addr != arrival.source.addr;
    const sip_socket_addr& sender = behind_nat ? arrival.source : claimed;
    // The source port is 0 if a script leaves it out.
    const bool to_source = !reliable() && arrival.source.port && expects_source_port(*message);
    const sip_new_request request{.message = *message,
                                  .method = method,
                                  .source = arrival.source,
                                  .sender = sender,
                                  .reply = to_source ? arrival.source : sender,
                                  .behind_nat = behind_nat,
                                  .multicast = arrival.multicast(),
                                  .cert_name = arrival.cert_name};
    if (const unsigned code = refusal_code(request))
        return answer_without_transaction(request, code, arrival.connection);
    if (behind_nat)
        note("sip_transport::recv_sip_msg() Probably a client behind NAT: %#a:%u <-> %#a:%u",
             claimed.addr, claimed.port, arrival.source.addr, arrival.source.port);
    note("sip_transport::recv_sip_msg() New request received on local port %u ...",
         arrival.local.port);

    sip_transaction_user* owner = find_owner(request);
    if (!owner)
        return answer_without_transaction(request, code_without_owner(method), arrival.connection);
    sip_transaction& opened = open_transaction(*owner, request);
    hand_over(opened, std::move(message), arrival);
}

} // namespace tarv_os
