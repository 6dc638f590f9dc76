// The supplementary services that the call layer requests for a call.
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_sending.h"
#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_address.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/session/sip_incoming.h"

namespace tarv_os {

namespace {

const char* transfer_outcome(const fty_event_ct_initiate_result& result) {
    if (!result.error)
        return "SIP/2.0 200 OK";
    switch (result.cause) {
    case cause_user_busy:
        return "SIP/2.0 486 Busy Here";
    case cause_invalid_number:
        return "SIP/2.0 484 Address Incomplete";
    case cause_unallocated_number:
        return "SIP/2.0 404 Not Found";
    default:
        return "SIP/2.0 603 Decline";
    }
}

std::string number_at(str::view domain, const party_number& number) {
    return sip_address::from_number_and_name(domain, number, {}).to_name_addr();
}

std::string name_at(str::view domain, const ucs2_text& name) {
    return sip_address(domain, name.utf8()).to_name_addr();
}

class call_services {
public:
    using notice = sip_call_hold::notice;

    call_services(sip_client& client, sip_call& call) : client_(client), call_(call) {}

    void run(event facility);
    void begin_pause();

private:
    void on_ct_identify(fty_event_ct_identify& identify);
    void on_ct_identify_result(fty_event_ct_identify_result& result);
    void on_ct_initiate(fty_event_ct_initiate& initiate);
    void on_ct_initiate_result(fty_event_ct_initiate_result& result);
    void on_ct_complete(fty_event_ct_complete& complete);
    void on_reroute(fty_event_diversion_callreroute& reroute);
    void on_park(fty_event_cp_park&) {
        call_.report_facility(fty_event_cp_park_result{.error = 1});
    }
    void on_mcid_request(fty_event_mcid_request&) { send_mcid("Request", 0); }
    void on_mcid_result(fty_event_mcid_result& result) { send_mcid("Result", result.error); }
    void on_remote_control(fty_event_tarvelonics_remote_control& command);
    void on_call_info(fty_event_cisco_call_info& call_info) {
        call_.invites.set_call_info(call_info.info);
    }

    void on_hold_notification(event notification);
    void hold_or_retrieve(const event& facility);
    bool has_media_to_describe() const;
    void send_direction(sip_reinvite_reason reason);
    void retrieve_with_new_offer(const event& retrieve);

    bool prepare_transfer();
    bool must_wait() const { return call_.invites.any_open() || !call_.exchange.is_idle(); }
    std::string blind_target(const fty_event_ct_initiate& initiate) const;
    void send_mcid(const char* operation, unsigned error);
    void send_notify(const sip_notify_request& notify);

    sip_client& client_;
    sip_call& call_;
};

void call_services::run(event facility) {
    using self = call_services;
    if (facility.is<fty_event_hold_notify, fty_event_retrieve_notify>())
        return on_hold_notification(std::move(facility));
    if (facility.is<fty_event_remote_hold, fty_event_remote_retrieve>()) {
        call_.hold.set_hold_notice(notice::none);
        if (must_wait())
            call_.postponed_facilities.add_hold(std::move(facility));
        else
            hold_or_retrieve(facility);
        return;
    }
    dispatch<&self::on_ct_identify, &self::on_ct_identify_result, &self::on_ct_initiate,
             &self::on_ct_initiate_result, &self::on_ct_complete, &self::on_reroute, &self::on_park,
             &self::on_mcid_request, &self::on_mcid_result, &self::on_remote_control,
             &self::on_call_info>(*this, facility);
}

// ---- Transfer

// Ends an exchange that waits for the call layer's answer. Returns false if the transfer must wait
// for something else.
bool call_services::prepare_transfer() {
    call_.answer_deadline.answer_now();
    if (call_.invites.any_open())
        return false;
    if (call_.state() != sip_call_state::connected ||
        !call_.sig_app.has(sip_option::hold_before_transfer) || client_.peer.same_vendor() ||
        call_.sig_app.registrations.at_same_vendor())
        return true;
    call_.send_facility_to_call_user(fty_event_remote_hold{});
    return false;
}

void call_services::on_ct_identify(fty_event_ct_identify& identify) {
    if (prepare_transfer())
        call_.report_facility(fty_event_ct_identify_result{.id = call_.transfer.identify()});
    else
        call_.postponed_facilities.add(identify);
}

void call_services::on_ct_identify_result(fty_event_ct_identify_result& result) {
    if (sip_client* replacing = call_.transfer.replacing_client()) {
        sip_tas_invite* invite = call_.transfer.take_replacement();
        if (!invite)
            return;
        std::vector<event> facilities;
        facilities.emplace_back(fty_event_ct_setup{result.id, result.rerouting, result.name});
        if (!sip_start_call(*replacing, *invite, std::move(facilities)))
            replacing->unregister_if_unused();
        return;
    }

    sip_call* partner = call_.transfer.partner();
    if (!partner)
        return call_.process_net_event(sig_event_disc{});
    partner->hold.peer_joins_parties();
    partner->report_facility(
        fty_event_ct_initiate{.id = result.id, .rerouting = result.rerouting, .name = result.name});
    call_.transfer.unlink();
}

void call_services::on_ct_initiate(fty_event_ct_initiate& initiate) {
    if (!prepare_transfer()) {
        call_.postponed_facilities.add(std::move(initiate));
        return;
    }
    sip_refer_request refer{.referred_by = sip_get_uri(call_.dialog.local_uri())};
    if (sip_call* other = sip_call_transfer::claim(initiate.id, client_.port())) {
        refer.refer_to = sip_get_uri(other->dialog.remote_uri());
        refer.replaces =
            SIP_Replaces(other->dialog.call_id(), sip_get_tag(other->dialog.remote_uri()),
                         sip_get_tag(other->dialog.local_uri()))
                .encode();
        call_.transfer.link(*other);
    } else {
        refer.refer_to = blind_target(initiate);
    }
    call_.transfer.refer();
    client_.new_request().xmit_refer_request(call_.dialog, refer);
}

std::string call_services::blind_target(const fty_event_ct_initiate& initiate) const {
    if (initiate.rerouting.digit_count())
        return number_at(client_.domain, initiate.rerouting);
    if (initiate.name)
        return name_at(client_.domain, initiate.name);
    return lib_string("<sip:%s>", client_.domain);
}

void call_services::on_ct_initiate_result(fty_event_ct_initiate_result& result) {
    call_.transfer.peer_leaves(false);
    if (result.error) // after an error, the peer may make the same request again
        call_.newest_failed_refer = sip_transaction::newest();
    send_notify(
        {.event = sip_event_package::refer,
         .subscription_state = "terminated",
         .body = SIP_Body::of(sip_content_type::message_sipfrag, transfer_outcome(result))});
}

// Another party has joined the call: sends its identity to the peer (RFC 4916).
void call_services::on_ct_complete(fty_event_ct_complete& complete) {
    call_.media.on_new_party();
    if (must_wait()) {
        call_.postponed_facilities.add(std::move(complete));
        return;
    }
    call_.hold.notify_new_party();
    if (call_.parties.local_identity().empty() || !call_.was_connected())
        return;

    const bool from_change = client_.peer.supports(sip_option_tag::from_change);
    if (from_change)
        call_.dialog.set_local_uri(lib_string("%s;tag=%s", call_.parties.local_identity(),
                                              sip_get_tag(call_.dialog.local_uri())));
    if (from_change && client_.peer.allows_update()) {
        call_.send_update();
        return;
    }
    // The peer may change its media in the answer to a re-INVITE. Only media that end or are
    // relayed here can ignore that.
    const sip_channel* channel = call_.channel();
    if ((call_.app_media.ends_here() && !call_.media.app().empty()) ||
        (call_.app_media.type() == channels_type::relay && channel &&
         channel->preferences.accepts_fax()))
        call_.invites.send_again(sip_reinvite_reason::obsolete);
}

// ---- Diversion

void call_services::on_reroute(fty_event_diversion_callreroute& reroute) {
    if (!sip_is_unanswered(call_.invites.opening()))
        return;
    const fty_party& target = reroute.called;
    const text& domain =
        call_.sig_app.config.domain.empty() ? client_.domain : call_.sig_app.config.domain;
    const std::string contact = !target.name                  ? number_at(domain, target.number)
                                : sip_is_sip_uri(target.name) ? target.name.utf8()
                                                              : name_at(domain, target.name);
    call_.invites.detach_opening()->xmit_redirect(302, contact);
    call_.reroute(); // no BYE follows, even if the facility came in a SIG_REL
    call_.process_net_event(sig_event_rel{.cause = cause_ie::of(cause_normal)});
}

// ---- Hold and retrieve

void call_services::on_hold_notification(event notification) {
    const sip_settings& settings = client_.provider.settings;
    const bool held = notification.is<fty_event_hold_notify>();
    const bool ends_own_hold = !held && call_.hold.hold_notice() == notice::by_hold;
    if (settings.no_hr_notify || (call_.state() == sip_call_state::holding && !ends_own_hold))
        return;
    if (must_wait()) {
        call_.postponed_facilities.add_notice(std::move(notification));
        return;
    }
    if (!settings.hold_notify_as_inactive && !ends_own_hold)
        return hold_or_retrieve(notification);
    call_.hold.set_hold_notice(held ? notice::by_hold : notice::none);
    hold_or_retrieve(held ? event(fty_event_remote_hold{}) : event(fty_event_remote_retrieve{}));
}

void call_services::hold_or_retrieve(const event& facility) {
    if (facility.is<fty_event_remote_retrieve, fty_event_retrieve_notify>())
        call_.app_media.end_silence();
    if (facility.is<fty_event_remote_retrieve>() && call_.app_media.type() == channels_type::remote)
        return retrieve_with_new_offer(facility);
    if (!has_media_to_describe())
        return call_.hold.on_facility(facility);
    const bool changes_nothing = facility.is<fty_event_retrieve_notify>() &&
                                 call_.hold.hold_notice() == notice::none &&
                                 call_.hold.mode() == sdp::direction::sendrecv;
    call_.hold.on_facility(facility);
    if (changes_nothing || (facility.is<fty_event_retrieve_notify>() && call_.hold.is_paused()))
        return;
    using enum sip_reinvite_reason;
    send_direction(facility.is<fty_event_remote_hold>()       ? hold
                   : facility.is<fty_event_remote_retrieve>() ? retrieve
                   : facility.is<fty_event_hold_notify>()     ? hold_notify
                                                              : retrieve_notify);
}

bool call_services::has_media_to_describe() const {
    if (!call_.media.app().empty())
        return true;
    client_.note_function("facility", "No app channels for HOLD/RETRIEVE/NOTIFY signaling");
    return false;
}

void call_services::send_direction(sip_reinvite_reason reason) {
    call_.media.renew_offer_direction();
    call_.invites.send_again(reason);
}

void call_services::begin_pause() {
    using enum sip_reinvite_reason;
    // After a retrieval the call layer may not have made its offer yet. The peer then still has the
    // earlier media.
    if (call_.media.app().empty())
        call_.media.restore_session();
    const bool has_media = has_media_to_describe();
    call_.hold.begin_pause();
    if (has_media)
        send_direction(client_.provider.settings.hold_notify_as_inactive ? hold : hold_notify);
}

// Media that end elsewhere may have changed during the hold, so the call layer must make a new
// offer. Some call layers wait for the result of the retrieval before they make it, so they get the
// result now, and again after the peer's answer. A paused call gets its offer with the unpause, and
// until then the peer can be told of a new party.
void call_services::retrieve_with_new_offer(const event& retrieve) {
    call_.hold.on_facility(retrieve);
    call_.media.forget_both();
    if (sip_has_paused_media(call_))
        return call_.report_facility(fty_event_remote_retrieve_result{});
    call_.exchange.accept(sip_exchange_event::app_will_offer);
    call_.app_media.report_channels();
    call_.report_facility(fty_event_remote_retrieve_result{});
    call_.hold.retrieve_with_offer();
    call_.answer_deadline.await(sip_answer_deadline::due::retrieval);
}

// ---- Other services

void call_services::send_mcid(const char* operation, unsigned error) {
    SIP_Body body(sip_content_type::own_mcid);
    body.printf("Operation=%s\r\n", operation);
    if (error)
        body.printf("Error=%u\r\n", error);
    client_.new_request().xmit_info_request(call_.dialog, {.body = std::move(body)});
}

void call_services::on_remote_control(fty_event_tarvelonics_remote_control& command) {
    // A phone that has dialled has nothing to answer. It can only retrieve what it holds.
    const bool can_connect = call_.outgoing || call_.hold.is_held_by_peer();
    if (command.control == remote_control::connect && can_connect) {
        if (call_.peer_allows.talk)
            send_notify({.event = sip_event_package::talk});
        else // the setup's own request is part of the INVITE, which isn't sent yet
            call_.talk_awaits_ringing =
                call_.state() == sip_call_state::waiting && call_.invites.sent();
    }
    if (command.control == remote_control::three_party_on && call_.peer_allows.conference)
        send_notify({.event = sip_event_package::conference});
}

void call_services::send_notify(const sip_notify_request& notify) {
    sip_tac& tac = client_.new_request();
    if (call_.auth)
        tac.set_auth_data(call_.auth, sip_method::notify);
    tac.xmit_notify_request(call_.dialog, notify);
}

} // namespace

void sip_hold_by_pause(sip_call& call) {
    call.client()->note_function("facility");
    call_services(*call.client(), call).begin_pause();
}

void sip_send_facilities(sip_call& call, const std::vector<event>& facilities) {
    sip_client& client = *call.client();
    client.note_function("facility");
    for (const event& facility : facilities) {
        call_services(client, call).run(facility.clone());
        if (call.client() != &client)
            return;
    }
    if (call.parties.take_diversion() && call.invites.opening())
        call.invites.send_provisional(181);
}

} // namespace tarv_os
