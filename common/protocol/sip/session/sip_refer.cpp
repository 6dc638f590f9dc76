// The peer asks for a call to be transferred (RFC 3515, RFC 5589).
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/session/sip_incoming.h"

namespace tarv_os {

namespace {

sip_call* find_referred_call(const sip_client& client, const SIPMessage& refer) {
    sip_call* call = client.calls.find(refer);
    if (call || !refer.has_header(sip_header::target_dialog))
        return call;
    const SIP_Target_Dialog target(refer); // Target-Dialog (RFC 4538)
    return sip_find_dialog(
        client.port(),
        {.call_id = target.call_id, .remote_tag = target.remote_tag, .local_tag = target.local_tag},
        &client);
}

// The header fields that the URI asks for in the new INVITE.
std::string header_lines_of(const SIP_URI& target) {
    constexpr size_t limit = 1023;
    std::string lines;
    for (const std::string_view field : target.headers) {
        const size_t equals = field.find('=');
        if (equals == field.npos)
            continue;
        std::string line = sip_raw_header_line(field.substr(0, equals), field.substr(equals + 1));
        if (const size_t colon = line.find(": "); colon != line.npos)
            line.erase(colon + 1, 1);
        if (lines.size() + line.size() <= limit)
            lines += line;
    }
    return lines;
}

// Finds the peer's other call, which the peer wants to join with this one. Null if there is none,
// or if it has just ended: its party must be called again.
sip_call* find_consultation(const sip_client& client, const sip_tas& tas, const SIP_URI& target) {
    if (target.replaces.empty())
        return nullptr;
    sip_call* found = sip_find_replaced_call(client.port(), SIP_Replaces(target.replaces));
    const bool has_party = found && found->state() != sip_call_state::disconnected;
    const sip_client* peer = has_party ? found->client() : nullptr;
    return peer && (peer == &client || peer->admission.is_at_peer(tas.source_addr(), found))
               ? found
               : nullptr;
}

// Both calls of the peer belong to this system, so the call layer can join them.
void begin_attended_transfer(const sip_client& client, sip_call& call, sip_call& replaced) {
    call.transfer.link(replaced);
    client.note_function("recv_refer", "Transfer of [0x%X] and [0x%X] ...", call.call_number,
                         replaced.call_number);
    for (sip_call* held : {&call, &replaced})
        held->hold.peer_joins_parties();
    replaced.report_facility(fty_event_ct_identify{});
}

void begin_blind_transfer(const sip_client& client, sip_call& call, const SIPMessage& refer) {
    const SIP_Refer_To refer_to(refer);
    const SIP_URI target(refer_to.address);
    client.note_function("recv_refer", "Blind transfer to %s ...", target.user);
    const sig_party party = target.get_party();
    fty_event_ct_initiate initiate{.rerouting = party.number, .name = party.name};

    // The new call will probably be a SIP call, too. Its INVITE needs the details of the REFER.
    const sip_signaling& sig_app = call.sig_app;
    if (sig_app.registrations.up() || sig_app.config.voip_type == sip_voip_type::gateway ||
        sig_app.config.voip_type == sip_voip_type::enum_gateway) {
        const bool named = refer.has_header(sip_header::referred_by);
        const bool withheld = !call.outgoing && call.parties.calling().restricted;
        const text referrer = named ? SIP_Referred_By(refer).address : SIP_From(refer).address;
        initiate.id = call.transfer.keep({.referrer = withheld ? text() : referrer,
                                          .refer_to = refer_to.address,
                                          .raw_headers = header_lines_of(target)});
    }
    call.transfer.peer_leaves(true);
    // For the call layer, this ends the hold. If the transfer fails, the phone's own retrieval must
    // bring back its media.
    if (call.state() == sip_call_state::suspended)
        call.media.forget_agreement();
    call.hold.report_retrieval();
    call.report_facility(std::move(initiate));
}

} // namespace

void sip_client::recv_refer(sip_tas& tas, SIPMessage& request) {
    note_function("recv_refer");
    const SIP_URI target(SIP_Refer_To(request).address);
    sip_call* call = find_referred_call(*this, request);
    if (!call && request.has_header(sip_header::content_id) && target.scheme == sip_scheme::cid)
        return recv_cisco_remotecc(tas, request);
    // A call on hold accepts REFER, too: a 481 would end the dialog (RFC 3261, section 12.2.1.2).
    if (!call || call->state() < sip_call_state::connected ||
        call->state() == sip_call_state::disconnected) {
        tas.xmit_response(481);
        return unregister_if_unused();
    }
    if (!admission.require_address_or_credentials(tas, request))
        return;

    sip_call* replaced = find_consultation(*this, tas, target);
    if (replaced && replaced != call)
        begin_attended_transfer(*this, *call, *replaced);
    else
        begin_blind_transfer(*this, *call, request);
    tas.xmit_response(202);
}

} // namespace tarv_os
