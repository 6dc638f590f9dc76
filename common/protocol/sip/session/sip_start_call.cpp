// Turns an INVITE into a call and a SIG_SETUP for the call layer.
#include "common/os/kernel.h"
#include "common/protocol/sip/call/sip_call_address.h"
#include "common/protocol/sip/dialog/sip_identity.h"
#include "common/protocol/sip/interface/sip_request_filter.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/session/sip_incoming.h"

namespace tarv_os {

namespace {

// ---- Admission

bool meets_requirements(const SIPMessage& invite) {
    using enum sip_option_tag;
    constexpr sip_option_tag_set known = {rel100,    precondition,  replaces,    privacy,
                                          sec_agree, timer,         from_change, answermode,
                                          adhoclist, ms_early_media};
    for (const std::string_view line : invite.headers(sip_header::require))
        for (const std::string_view tag : sip_tokens(line, ","))
            if (!tag.empty() && !known.has(sip_option_tag_id(tag)))
                return false;
    return true;
}

uint8_t hops_left(const SIPMessage& invite) {
    constexpr uint32_t usual_forwards = 70;
    const uint32_t forwards = SIP_Max_Forwards(invite).value_or(usual_forwards);
    return static_cast<uint8_t>(std::clamp(forwards, 1u, 256u) - 1);
}

// Reserves processing power for the call. Returns 0, or the response code of a refusal.
unsigned admit_call(const SIPMessage& invite, int mips) {
    if (!meets_requirements(invite))
        return 420;
    if (!hops_left(invite))
        return 483;
    return kernel::alloc_mips(mips) ? 0 : 503;
}

// ---- Dialog and media

sip_route_kind route_of_caller(const sip_signaling& sig_app) {
    if (sig_app.config.registers())
        return sip_route_kind::registrar;
    return sig_app.config.voip_type == sip_voip_type::registrar ? sip_route_kind::registered_client
                                                                : sip_route_kind::direct;
}

bool offers_messages(str::view sdp) {
    const size_t first_stream = sdp.find("\nm=");
    return first_stream != sdp.npos && sdp.substr(first_stream).starts_with("\nm=message ");
}

bool read_first_offer(sip_call& call, const char* sdp) {
    if (!sdp) { // we must make the offer (RFC 3261, section 13.2.1)
        call.hold.app_describes(true);
        call.exchange.accept(sip_exchange_event::peer_requests_offer);
        return true;
    }
    const auto result =
        call.sdp.read(sdp, sip_call_sdp::carrier::request, sip_reinvite_reason::call_setup);
    return result == sip_call_sdp::result::handled || result == sip_call_sdp::result::no_change;
}

// ---- Parties

// The caller is in From, unless that is anonymous or the module prefers the asserted identity.
sip_identity read_caller(const SIPMessage& invite, const sip_settings& settings) {
    sip_identity caller = sip_read_identity(invite, sip_header::from);
    const SIP_URI from(invite.header(sip_header::from));
    if (settings.prefer_pai2) {
        std::vector<std::string_view> asserted;
        for (const std::string_view line : invite.headers(sip_header::p_asserted_identity))
            for (const std::string_view address : sip_tokens(line, ","))
                asserted.push_back(address);
        if (asserted.size() > 1)
            caller.uri.parse(asserted[1]);
    } else if (!from.anonymous && (!settings.prefer_pai || caller.uri.anonymous)) {
        // A phone of the same vendor that names no caller sends "anonymous" as its identity. Its
        // number is withheld only if there is a Privacy header, too.
        caller.uri = from;
    }
    caller.restricted |= from.anonymous || caller.uri.anonymous;
    return caller;
}

sig_party read_callee(const sip_client& client, const SIPMessage& invite,
                      const std::vector<event>& facilities) {
    for (const event& facility : facilities)
        if (const auto* pickup = facility.as<fty_event_cp_pick_direct>())
            if (const std::optional<sig_party> party =
                    client.calls.find_pickup_party(pickup->call_id))
                return *party;
    const bool by_uri = client.provider.settings.get_cdpn_from_request_uri;
    return SIP_URI(invite.header(by_uri ? sip_header::request_uri : sip_header::to)).get_party();
}

void set_parties(sip_call& call, const sip_identity& caller, const sig_party& callee) {
    const sig_party calling = caller.party();
    call.parties.begin({.number = calling.number,
                        .name = caller.display_name(),
                        .id = calling.name,
                        .restricted = caller.restricted},
                       {.number = callee.number, .id = callee.name});
    call.parties.update_remote_identity(caller.address);
}

// ---- Ringing and automatic answer

element<1> ringing_of(const SIP_Alert_Info& alert) {
    constexpr uint8_t call_waiting_tone = 0x07, pattern_0 = 0x40, pattern_1 = 0x41;
    const std::string alert_text = str::to_lower(alert.encode());
    if (str::after_prefix(alert.service, "call-waiting"))
        return {call_waiting_tone};
    if (str::contains(alert_text, "internal"))
        return {pattern_0};
    if (str::contains(alert_text, "external"))
        return {pattern_1};
    return {};
}

// Automatic answer (RFC 5373). Devices of the same vendor name the kind of automatic answer in
// Call-Info.
event automatic_answer_of(const SIPMessage& invite) {
    if (SIP_Answer_Mode(invite).value != SIP_Answer_Mode::automatic)
        return {};
    fty_event_tarvelonics_remote_control answer{.control = remote_control::connect};
    for (const std::string& parameter : SIP_Call_Info(invite).parts)
        if (const auto code = str::after_prefix(parameter, "rc="))
            answer.control = static_cast<uint16_t>(sip_parse_number(*code).value_or(0));
    return answer;
}

sig_event_setup setup_for(sip_call& call, const sip_tas_invite& tas) {
    const SIPMessage& invite = *tas.request();
    const sip_client& client = *call.client();
    sig_event_setup setup{
        .bc = call.bearer_capability(),
        .cgpn = call.parties.calling().number,
        .cdpn = call.parties.called().number,
        .sending_complete = SIP_Sig_Options(invite).value == sip_sig_option::sending_complete,
        .source_email = call.parties.calling().id,
        .dest_email = call.parties.called().id,
        .addr = client.local().addr,
        .addr2 = tas.source_addr(),
        .port = client.local().port,
        .port2 = tas.source_port(),
        .user_user = sip_user_user_of(invite),
        .reference = client.registration.handle(),
        .conf_id = call.conf_guid,
        .call_id = call.call_guid,
        .signal = ringing_of(SIP_Alert_Info(invite)),
        .hops = hops_left(invite),
    };
    if (!call.is_control()) {
        setup.media = call.app_media.channels_out();
        setup.media.channel = any_channel;
    }
    return setup;
}

} // namespace

sip_call* sip_start_call(sip_client& client, sip_tas_invite& tas, std::vector<event> facilities) {
    const SIPMessage& invite = *tas.request();
    const int mips = kernel::srtp_mips();
    if (const unsigned refusal = client.sig_app ? admit_call(invite, mips) : 500) {
        tas.xmit_reject(refusal);
        return nullptr;
    }

    sip_call& call = sip_call::create_incoming(*client.sig_app, route_of_caller(*client.sig_app));
    call.encryption_grant.keep(mips);
    call.adopt_dialog(invite);
    const char* sdp = sip_sdp_of(invite);
    if (offers_messages(sdp)) {
        call.service.begin(fty_event_im_setup::type.number);
        facilities.emplace(facilities.begin(), fty_event_im_setup{});
        client.calls.bind_control(call);
    } else {
        client.calls.bind(call);
    }
    call.route.follow(invite, tas);
    call.protection.read(invite);
    if (!read_first_offer(call, sdp)) {
        client.note_function("start_call", "No supported type of media offered!");
        tas.xmit_reject(488);
        client.calls.unbind(call);
        return nullptr;
    }
    call.invites.set_opening(tas);
    call.session_timer.read_invite(invite, client.peer.supports(sip_option_tag::timer));
    call.reliability.read_invite(invite, client.peer.rtc_client() || !sdp);
    call.peer_allows.read(invite);
    if (client.peer.same_vendor()) // such a device announces it only in responses
        call.peer_allows.talk = true;

    const sip_identity caller = read_caller(invite, client.provider.settings);
    set_parties(call, caller, read_callee(client, invite, facilities));
    sip_init_contact(call);
    sip_init_identity(call);
    if (call.parties.calling().name)
        facilities.emplace_back(caller.name_facility(name_kind::calling));
    if (event answer = automatic_answer_of(invite);
        answer && !sip_bypasses_server(call.sig_app, tas.source_addr()))
        facilities.push_back(std::move(answer));

    sig_event_setup setup = setup_for(call, tas);
    setup.facilities = event_to_packet(std::move(facilities));
    client.note_function("start_call", "Sending SIG_SETUP to '%n':'%s' ...", setup.cdpn,
                         setup.dest_email.utf8());
    call.process_net_event(std::move(setup));
    return &call;
}

} // namespace tarv_os
