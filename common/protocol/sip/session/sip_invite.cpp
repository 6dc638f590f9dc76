// Decides what an INVITE is for: a new call, more digits, or replacing a call (RFC 3891).
#include "common/protocol/sip/call/sip_call_address.h"
#include "common/protocol/sip/dialog/sip_identity.h"
#include "common/protocol/sip/interface/sip_request_filter.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/session/sip_incoming.h"

namespace tarv_os {

namespace {

// Handles one INVITE of an endpoint.
class received_invite {
public:
    received_invite(sip_client& client, sip_tas_invite& tas, const SIPMessage& invite)
        : client_(client), tas_(tas), invite_(invite) {}

    void handle();

private:
    void invite_for_new_call(event extra_facility = {});
    void invite_for_existing_call(sip_call& call);
    void invite_with_replaces();
    bool may_replace(const sip_call& call) const;

    bool repeats_former_hold(sip_call& call, const sip_tac_invite* refused) const;
    void give_up_own_reinvite(sip_call& call);
    void refuse_for_now(sip_call& call);
    void overlap(sip_call& call);
    void answer_outgoing_call(sip_call& call);
    void report_connect(sip_call& call);
    void begin_transfer(sip_call& replaced);
    void pick_up(const SIP_Replaces& replaces);

    void reject(unsigned code) { tas_.xmit_reject(code); }

    sip_client& client_;
    sip_tas_invite& tas_;
    const SIPMessage& invite_;
};

void received_invite::handle() {
    if (sip_call* call = client_.calls.find(invite_))
        invite_for_existing_call(*call);
    else if (tas_.in_dialog)
        reject(481);
    else if (invite_.has_header(sip_header::replaces))
        invite_with_replaces();
    else
        invite_for_new_call();
}

void received_invite::invite_for_new_call(event extra_facility) {
    const sip_provider& provider = client_.provider;
    client_.peer.read_invite(invite_);
    std::vector<event> facilities = sip_read_call_history(invite_, provider.settings);
    if (extra_facility)
        facilities.push_back(std::move(extra_facility));

    if (provider.settings.always_send_100_trying ||
        str::contains(invite_.header(sip_header::user_agent), "RTC/1.5"))
        tas_.xmit_response(100);

    if (sip_start_call(client_, tas_, std::move(facilities)) && client_.behind_nat &&
        provider.protocol() != sip_protocol::udp)
        client_.keep_connection(tas_.connection());
}

// ---- Existing calls

void received_invite::invite_for_existing_call(sip_call& call) {
    call.route.set_last_source(tas_.source_addr());
    sip_call_invites& open = call.invites;
    // Our re-INVITE that waits to be sent again. Scripts expect only one query of its timer.
    const sip_tac_invite* refused = open.sent() && open.awaits_retry() ? open.sent() : nullptr;
    if (repeats_former_hold(call, refused))
        return reject(491);
    if (refused)
        give_up_own_reinvite(call);

    if (open.sent())
        reject(open.sent()->cseq() == tas_.cseq() ? 482 : 491); // 482: our own INVITE came back
    else if (call.outgoing && !call.was_connected())
        reject(481); // our first INVITE waits for digits, so there is no dialog yet
    else if (open.modifying() || open.update())
        refuse_for_now(call);
    else if (!open.opening())
        sip_recv_reinvite(client_, call, tas_, invite_);
    else if (call.dialling.proceeds() || open.opening()->is_final())
        refuse_for_now(call);
    else
        overlap(call);
}

// True if the call is being retrieved and the peer's SDP still describes the hold. A held phone may
// refresh its session just then, and an answer to that would leave it on hold. Over TCP, devices of
// this vendor don't retry after a 491, so their SDP is accepted.
bool received_invite::repeats_former_hold(sip_call& call, const sip_tac_invite* refused) const {
    using enum sip_reinvite_reason;
    const bool is_due = refused ? refused->reason == retrieve || refused->reason == retrieve_notify
                                : call.hold.retrieves_with_offer();
    const char* sdp = sip_sdp_of(invite_);
    return is_due && sdp && !client_.port().reliable() && sip_sdp_text(sdp).limits_audio();
}

// Both re-INVITEs got 491, and the peer retries first: its offer, or its request for one, replaces
// ours.
void received_invite::give_up_own_reinvite(sip_call& call) {
    call.invites.forget_sent();
    if (sip_sdp_of(invite_) || call.exchange.is(sip_exchange::peer_must_offer))
        call.exchange.accept(sip_exchange_event::peer_wins_glare);
}

// Refuses an INVITE because an earlier one is still open. If the earlier INVITE has a final
// response, only its ACK was lost. It then ends here, so that the peer's next attempt succeeds. It
// stays open if the ACK had to bring an SDP answer.
void received_invite::refuse_for_now(sip_call& call) {
    reject(491);
    const sip_call_invites& open = call.invites;
    sip_tas_invite* last = open.modifying() ? open.modifying() : open.opening();
    if (last && last->is_final() && tas_.in_dialog && last->cseq() < tas_.cseq() &&
        call.exchange.is_idle())
        sip_end_unacknowledged_invite(call, *last);
}

// Overlap dialling (RFC 3578): each INVITE has the whole number dialled so far.
void received_invite::overlap(sip_call& call) {
    client_.note_function("invite_for_existing_call", "Overlapping INVITE transaction ...");
    call.invites.opening()->xmit_reject(484);
    call.invites.set_opening(tas_);

    const char* sdp = sip_sdp_of(invite_);
    if (sdp && call.media.peer().sdp && call.media.peer().sdp != sdp &&
        call.sdp.read(sdp, sip_call_sdp::carrier::request, sip_reinvite_reason::call_setup) ==
            sip_call_sdp::result::handled)
        call.app_media.report_channels();
    if (!call.client())
        return;

    const party_number whole = SIP_URI(invite_.header(sip_header::to)).get_party().number;
    if (const std::string more = call.parties.dial_whole(whole); !more.empty())
        call.process_net_event(sig_event_info{.cdpn = party_number(party_number::unknown, more)});
    call.dialog.read_parties(invite_);
    sip_init_contact(call);
    sip_init_identity(call); // shows the caller the whole number, not only its first digits
}

// ---- INVITE with Replaces

// A caller that bypasses the phone's server may not take over a call that runs through the server.
bool received_invite::may_replace(const sip_call& call) const {
    return !sip_bypasses_server(call.sig_app, tas_.source_addr()) || !call.client() ||
           sip_bypasses_server(call.sig_app, call.client()->remote().addr);
}

void received_invite::invite_with_replaces() {
    const SIP_Replaces replaces(invite_);
    sip_call* call = sip_find_replaced_call(client_.port(), replaces);
    if (!call)
        return pick_up(replaces);
    if (!may_replace(*call))
        return reject(481);

    const sip_call_state state = call->state();
    if (state == sip_call_state::waiting || state == sip_call_state::alerting)
        answer_outgoing_call(*call);
    else if (replaces.early_only)
        reject(486);
    else if (state == sip_call_state::connected || state == sip_call_state::suspended)
        begin_transfer(*call);
    else
        reject(481);
}

// The call to be replaced still rings at another phone. It continues in the dialog of this INVITE,
// as if our own INVITE had been answered.
void received_invite::answer_outgoing_call(sip_call& call) {
    call.invites.cancel(200);
    call.requests.take(sip_purpose::cancel);
    call.dialling.stop_awaiting();
    if (const sip_client* old = call.client(); old != &client_) {
        client_.note("sip_client::invite_with_replaces() Change call's binding: %s.%u -> %s.%u",
                     old->name(), old->level(), client_.name(), client_.level());
        client_.calls.adopt(call);
    }
    call.route.follow(invite_, tas_);
    call.adopt_dialog(invite_);
    call.session_timer.read_replacing_invite(invite_);

    const char* sdp = sip_sdp_of(invite_);
    if (sdp) {
        call.sdp.read(sdp, sip_call_sdp::carrier::success, sip_reinvite_reason::call_setup);
        if (!call.client() || call.state() == sip_call_state::disconnected)
            return reject(488);
    }
    call.invites.accept(tas_, call.sdp.describe());

    report_connect(call);
    if (event complete = call.postponed_facilities.take_complete())
        call.send_facility_to_call_user(std::move(complete));
}

void received_invite::report_connect(sip_call& call) {
    sip_identity connected = sip_read_identity(invite_, sip_header::from);
    const bool asserted = invite_.has_header(sip_header::p_asserted_identity) ||
                          invite_.has_header(sip_header::p_preferred_identity);
    if (!asserted && connected.restricted)
        connected.uri.parse(invite_.header(sip_header::from));
    connected.restricted = false;
    sig_event_conn conn{.cn = connected.party().number, .media = sip_selected_media()};
    connected.add_name(conn.facilities, name_kind::connected);
    call.process_net_event(std::move(conn));
}

// The INVITE waits until the call layer has named its identity for the replaced call.
void received_invite::begin_transfer(sip_call& replaced) {
    const sip_client* rival = replaced.transfer.replacing_client();
    if (client_.calls.replacing() || (rival && rival->calls.replacing()))
        return reject(491);
    replaced.hold.report_retrieval();
    replaced.report_facility(fty_event_ct_identify{});
    replaced.transfer.await_replacement(client_);
    client_.calls.keep_replacing(tas_);
}

// The Call-ID in Replaces may be the call layer's identifier of a call: phones get these
// identifiers in dialog notifications.
void received_invite::pick_up(const SIP_Replaces& replaces) {
    if (!client_.registered()) {
        debug::printf("SIP: Cannot find referenced transfer call call-id=%s from-tag=%s to-tag=%s",
                      replaces.call_id, replaces.from_tag, replaces.to_tag);
        return reject(481);
    }
    fty_event_cp_pick_direct pickup;
    str::hex_to_bytes(replaces.call_id, pickup.call_id);
    invite_for_new_call(pickup);
}

} // namespace

void sip_client::recv_invite(sip_tas_invite& tas, SIPMessage& invite) {
    note_function("recv_invite");
    if (sip_call* call = calls.find(invite)) {
        // The network may deliver a second copy of the INVITE after the ACK. A response to the copy
        // would look like that of another callee, and the peer would end the call.
        if (call->dialog.is_begun_by(invite))
            return tas.abandon();
        if (call->invites.sent())
            call->invites.set_crossed(); // even if the peer must still prove its identity
    }
    if (!admission.admit(tas, invite, "recv_invite"))
        return;
    received_invite(*this, tas, invite).handle();
    unregister_if_unused();
}

} // namespace tarv_os
