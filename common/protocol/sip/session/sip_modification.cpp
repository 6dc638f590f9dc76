// The peer changes or refreshes a session, by re-INVITE or by UPDATE (RFC 3311).
#include "common/protocol/sip/call/sip_identity.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/session/sip_incoming.h"

namespace tarv_os {

namespace {

class session_modification {
public:
    session_modification(sip_client& client, sip_call& call, const SIPMessage& request,
                         const char* handler)
        : client_(client), call_(call), request_(request), handler_(handler),
          sdp_(sip_sdp_of(request)), version_before_(call.channels_net.version),
          was_suspended_(call.state() == sip_call_state::suspended) {}

    void by_reinvite(sip_tas_invite& tas);
    void by_update(sip_tas& tas);

private:
    using result = sip_call::sdp_result;

    void update_identity();
    void update_call_type();

    result take_offer();
    result take_request_for_offer();
    bool is_acceptable(result outcome) const;

    bool has_new_offer() const {
        return call_.media_is(sip_media_state::offer_received, sip_side::network);
    }
    bool has_new_version() const { return call_.channels_net.version != version_before_; }
    bool has_retrieved() const {
        return was_suspended_ && call_.state() == sip_call_state::connected;
    }
    bool switches_to_fax() const;
    bool relay_can_answer() const;
    bool ends_media_here() const {
        return call_.channel() && call_.app_type == channels_type::local;
    }

    void answer_from_channel();
    void ask_call_layer();
    void get_answer_for_reinvite();
    void get_answer_for_update();
    void get_offer();

    void note(const char* what) const {
        client_.note("sip_client::%s(%s.%u) %s", handler_, client_.name(), client_.level(), what);
    }

    sip_client& client_;
    sip_call& call_;
    const SIPMessage& request_;
    const char* const handler_;
    const char* const sdp_; // null for none
    const uint64_t version_before_;
    const bool was_suspended_;
};

// ---- What it says beside its media

// Another party at the far end means that the call was transferred there (RFC 4916).
void session_modification::update_identity() {
    const bool from_counts = client_.peer.supported.has(sip_option_tag::from_change);
    const sip_identity remote =
        sip_read_identity(request_, from_counts ? std::optional(sip_header::from) : std::nullopt);
    if (!remote || call_.remote_identity == std::string_view(remote.address))
        return;
    call_.remote_identity = remote.address;

    const sig_party party = remote.party();
    sig_event_facility changed;
    changed.facilities.add(
        event_to_packet(fty_event_ct_complete{.redirection = {party.number, party.name}}));
    changed.facilities.add(event_to_packet(remote.name_facility(sip_name_kind::connected)));
    call_.process_net_event(std::move(changed));
}

void session_modification::update_call_type() {
    if (call_.read_call_type(request_))
        call_.give_security_info();
}

// ---- Its offer

session_modification::result session_modification::take_offer() {
    const result outcome = call_.decode_session_description(sdp_, sip_call::sdp_carrier::request,
                                                            sip_reinvite_reason::modification);
    if (outcome == result::no_change)
        call_.channels_net.set_sdp(sdp_);
    return outcome;
}

session_modification::result session_modification::take_request_for_offer() {
    if (call_.media_idle()) {
        call_.await_app_offer();
        return result::handled;
    }
    if (!call_.media_is(sip_media_state::await_answer, sip_side::network))
        return result::rejected;
    call_.change_media_state(sip_media_state::offer_received, "collision"); // ours goes again
    return result::handled;
}

bool session_modification::is_acceptable(result outcome) const {
    switch (outcome) {
    case result::unusable:
        note("No supported type of media offered!");
        return false;
    case result::rejected:
        note("Not ready for media re-negotiation!");
        return false;
    case result::no_change:
        note("Request for NO-CHANGE ...");
        break;
    case result::handled:
        note("Request for RE-NEGOTIATION ...");
        break;
    }
    return true;
}

// ---- Who answers it

bool session_modification::switches_to_fax() const {
    return channels_first_coder(call_.channels_net.record) == coder::t38udp &&
           call_.current_coder().coder != coder::t38udp;
}

// A relay needn't ask the other side while its coder stays, or when it can convert to the new one.
bool session_modification::relay_can_answer() const {
    const sip_channel* channel = call_.channel();
    if (!channel || call_.app_type != channels_type::relay)
        return false;
    return channels_first_coder(call_.channels_net.record) == call_.current_coder().coder ||
           (channel->local_fax && !switches_to_fax());
}

void session_modification::answer_from_channel() {
    call_.change_media_state(sip_media_state::await_answer);
    call_.channel()->get_local_answer();
}

// A far side without T.38 can only choose the present coder when the offer has it.
void session_modification::ask_call_layer() {
    channels_descriptor& offer = call_.channels_net;
    if (switches_to_fax() && !channels_has_audio(offer.record)) {
        offer.record.add_coder(call_.current_coder());
        offer.modifying = true;
    }
    call_.give_channels();
}

void session_modification::get_answer_for_reinvite() {
    if (ends_media_here())
        return answer_from_channel();
    if (!relay_can_answer())
        return ask_call_layer();
    // A paused channel answers when the retrieval lets it go on.
    if (!has_retrieved() || call_.channel()->state() != sip_channel::state_id::paused)
        answer_from_channel();
}

void session_modification::get_answer_for_update() {
    if (ends_media_here())
        return answer_from_channel();
    if (!relay_can_answer())
        return ask_call_layer();
    if (has_retrieved())
        return;
    call_.change_media_state(sip_media_state::await_answer);
    call_.send_to_call_user(sig_event_channels{
        .media = {.channels = call_.channels_net.record.encode_as(channels_type::relay),
                  .command = channels_command::select}});
}

void session_modification::get_offer() {
    note("Request for reverse media negotiation ...");
    sip_channel* channel = call_.channel();
    if (ends_media_here() ||
        (channel && channel->local_fax && call_.app_type == channels_type::relay))
        channel->get_local_offer();
    else
        call_.give_channels();
}

// ---- The two requests

void session_modification::by_reinvite(sip_tas_invite& tas) {
    if (call_.transfer.end_refer()) // the peer takes the call back
        call_.give_facility(fty_event_ct_initiate_result{.error = 1});
    call_.session_timer.read_modification(request_);
    update_identity();

    note("Got a session modification ...");
    const result outcome = sdp_ ? take_offer() : take_request_for_offer();
    if (has_new_version())
        update_call_type();
    if (!is_acceptable(outcome) || !call_.client()) {
        tas.xmit_reject(488);
        return;
    }

    call_.transactions.reinvite_in = &tas;
    if (outcome == result::handled && has_new_offer())
        get_answer_for_reinvite();
    else if (outcome == result::handled &&
             call_.media_is(sip_media_state::await_offer, sip_side::app))
        get_offer();

    if (call_.channels_app.empty())
        return call_.postpone_sdp_answer(sip_call::answer_due::final);
    call_.send_invite_ok(tas, call_.encode_session_description());
    call_.answer_sent();
    call_.offer_sent();
}

void session_modification::by_update(sip_tas& tas) {
    call_.session_timer.read_modification(request_);
    update_identity();
    const bool names_call_type = request_.has_header(sip_header::x_siemens_call_type);

    if (!sdp_) {
        if (names_call_type)
            update_call_type();
        tas.xmit_update_response(200, {.contact = call_.dialog.contact(),
                                       .session_expires = call_.session_timer.interval(),
                                       .call_type = call_.get_call_type()});
        return;
    }
    if (call_.transactions.reinvite_in || call_.transactions.update_in || !call_.media_idle()) {
        tas.xmit_response(403, {.contact = call_.dialog.contact()});
        return;
    }

    const result outcome = take_offer();
    if (has_new_version() || names_call_type)
        update_call_type();
    if (!is_acceptable(outcome) || !call_.client()) {
        tas.xmit_response(488, {.contact = call_.dialog.contact()});
        return;
    }
    if (outcome == result::handled && has_new_offer())
        get_answer_for_update();

    if (call_.channels_app.empty()) {
        call_.transactions.update_in = &tas;
        return call_.postpone_sdp_answer(sip_call::answer_due::final);
    }
    tas.xmit_update_response(200, {.contact = call_.dialog.contact(),
                                   .call_type = call_.get_call_type(),
                                   .sdp = call_.encode_session_description()});
    call_.answer_sent();
}

} // namespace

void sip_recv_reinvite(sip_client& client, sip_call& call, sip_tas_invite& tas,
                       const SIPMessage& invite) {
    session_modification(client, call, invite, "invite_for_existing_call").by_reinvite(tas);
}

void sip_client::recv_update(sip_tas& tas, SIPMessage& request) {
    note("sip_client::recv_update(%s.%u) ...", name(), level());
    if (sip_call* call = sip_require_call(*this, tas, request))
        session_modification(*this, *call, request, "recv_update").by_update(tas);
}

} // namespace tarv_os
