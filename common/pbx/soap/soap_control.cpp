// SOAP methods that control calls.
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/soap/pbx_soap_makecall.h"
#include "common/pbx/soap/pbx_soap_methods.h"
#include "common/pbx/users/group_peers.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/user_calls.h"
#include "common/voip/fty_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

static pbx_connector_api* requested_leg(soap_request& request, const char* element = "call") {
    const pbx_soap_call* call = pbx_soap_call::find(request, element);
    return call ? call->leg() : nullptr;
}

// A method that runs an action on the leg of "call", and returns an empty answer.
template <void (*Action)(pbx_connector_api&, soap_request&)>
static void leg_method(soap_request& request) {
    if (pbx_connector_api* leg = requested_leg(request))
        Action(*leg, request);
    request.answer();
}

// Sends the event to the leg's endpoint if "recv" is set. Otherwise handles it as if the endpoint
// had sent it.
static void inject(pbx_connector_api& leg, const soap_request& request, event e) {
    request.get_bool("recv") ? leg.xmit(std::move(e)) : leg.recv(std::move(e));
}

static octets octets_of_text(std::string_view characters) {
    return octets(
        std::span(reinterpret_cast<const uint8_t*>(characters.data()), characters.size()));
}

// ---- One call

static void user_clear(soap_request& request) {
    request.answer();
    pbx_soap_call* call = pbx_soap_call::find(request);
    if (!call)
        return;
    const auto cause = static_cast<uint8_t>(request.get_int("cause") & 0x7f);
    if (call->leg())
        return call->leg()->release(cause_ie::of(cause ? cause : uint8_t{cause_normal}));
    call->clear_when_placed();
    if (const pbx_soap_makecall* makecall = pbx_soap_makecall::of(*call))
        makecall->leg()->release();
}

static void user_connect(pbx_connector_api& leg, soap_request&) {
    leg.xmit_fty(fty_event_tarvelonics_remote_control{});
}

static void user_rc(pbx_connector_api& leg, soap_request& request) {
    leg.send(sig_event_facility{
        .facilities = event_to_packet(facility_list(soap_remote_control(request.get_int("rc"))))});
}

static void user_hold(pbx_connector_api& leg, soap_request& request) {
    leg.hold_request();
    if (request.get_bool("remote")) // show the hold on the phone, too
        leg.xmit_fty(fty_event_tarvelonics_remote_control{remote_control::on_hold});
}

static void user_retrieve(pbx_connector_api& leg, soap_request&) {
    leg.retrieve_request();
}

static void user_ct_complete(pbx_connector_api& leg, soap_request& request) {
    const text e164 = request.get_string("e164"), h323 = request.get_string("h323");
    fty_event_ct_complete complete;
    if (e164)
        complete.redirection.number = {party_number::unknown, e164.view().substr(0, 30)};
    if (h323)
        complete.redirection.name = ucs2_text(str::utf8_to_ucs2(str::copy_utf8(h323, 129)));
    if (e164 || h323)
        leg.xmit_fty(std::move(complete));
}

// Does nothing: no kind of leg supports this method.
static void user_ctrl_call(soap_request& request) {
    request.answer().put_string("return", "<ok/>");
}

static void user_dtmf(pbx_connector_api& leg, soap_request& request) {
    pbx_connector_api* from = request.get_bool("recv") ? leg.links().peer() : &leg;
    const text digits = request.get_string("dtmf");
    if (from)
        for (const char digit : digits.view())
            from->receive_dtmf(digit >= 'a' && digit <= 'd' ? static_cast<char>(digit - 'a' + 'A')
                                                            : digit);
}

static void user_uui(pbx_connector_api& leg, soap_request& request) {
    constexpr size_t piece = 131; // a user-user element holds no more
    if (!request.enter_struct("uui"))
        return;
    const text data = request.get_string("uui");
    std::string_view rest = data.view();
    do {
        const std::string_view head = rest.substr(0, piece);
        rest.remove_prefix(head.size());
        const auto discriminator =
            static_cast<char>(rest.empty() ? uui_last_piece : uui_more_pieces);
        inject(leg, request,
               sig_event_user_info{octets_of_text(discriminator + std::string(head))});
    } while (!rest.empty());
}

static void user_info(soap_request& request) {
    request.answer();
    const pbx_soap_call* call = pbx_soap_call::find(request);
    if (!call)
        return;
    sig_event_info info;
    if (const text digits = request.get_string("cdpn"))
        info.cdpn = party_number::from_text(digits.view());
    if (const text keys = request.get_string("key"))
        info.keypad = octets_of_text(keys.view().substr(0, 32));
    if (const text display = request.get_string("dsp"))
        info.display = octets_of_text(display.view().substr(0, 132));
    if (call->leg())
        inject(*call->leg(), request, std::move(info));
    else if (auto* makecall = pbx_soap_makecall::of(*call); makecall && !request.get_bool("recv"))
        makecall->add_digits(info.cdpn);
}

// ---- Park and pickup

static void user_park(soap_request& request) {
    const pbx_soap_call* parked_call = nullptr;
    if (const pbx_soap_call* call = pbx_soap_call::find(request); call && call->leg()) {
        const pbx_soap_user& owner = call->owner();
        pbx_user* named = soap_named_user(request, "cn");
        const int32_t position =
            request.get_string("position") ? request.get_int("position") : any_position;
        if (pbx_user* at = named ? named : call->leg()->user())
            if (const auto* parked = park(*call->leg(), *at, position))
                parked_call = owner.call_of(*parked);
    }
    request.answer().put_int("return", parked_call ? parked_call->handle() : 0);
}

// The caller who rings or is parked at the leg.
static pbx_connector_api* caller_at(const pbx_connector_api& leg) {
    return leg.state().is_parked() ? leg.links().peer() : leg.links().calling_leg();
}

// The caller of the oldest call that waits for the named user. Without a name, of the oldest one
// that rings at another member of the user's groups.
static pbx_connector_api* caller_for(const pbx_user& user, pbx_user* named) {
    std::vector<pbx_connector_api*> legs;
    for (const pbx_user* at : named ? std::vector{named} : user.peers().watched())
        std::ranges::copy(at->calls().legs(), std::back_inserter(legs));
    std::ranges::sort(legs, {}, &pbx_connector_api::id);
    for (const pbx_connector_api* leg : legs) {
        pbx_connector_api* caller = caller_at(*leg);
        if (caller && !caller->released() && !leg->released() && leg->marks().is_ordinary &&
            (named || leg->state().is_ringing()))
            return caller;
    }
    return nullptr;
}

static pbx_connector_api* caller_to_pick(const pbx_user& user, soap_request& request) {
    if (const pbx_soap_call* call = pbx_soap_call::find(request)) {
        pbx_connector_api* leg = call->leg();
        return !leg || call->is_transfer_watch() ? leg : caller_at(*leg);
    }
    if (request.get_int("call")) // the named call has ended: don't pick up another one
        return nullptr;
    pbx_user* named = soap_named_user(request, "cn");
    return !named || user.peers().may_pick_up(*named) ? caller_for(user, named) : nullptr;
}

static void user_pickup(soap_request& request) {
    pbx_soap_user* owner = pbx_soap_user::find(request);
    pbx_connector_api* caller = owner ? caller_to_pick(owner->user(), request) : nullptr;
    request.answer().put_int("return", caller ? owner->pick_up(*caller) : 0);
}

// ---- Redirection and transfer

static sig_party requested_target(soap_request& request, const pbx_user& by) {
    if (const pbx_user* named = soap_named_user(request, "cn"))
        return user_seen_by(*named, &by);
    return soap_party(request);
}

static bool redirect_partner(pbx_connector_api& leg, soap_request& request) {
    pbx_connector_api* other = leg.links().peer_or_caller();
    if (!other || !leg.user())
        return false;
    const endpoint_addr own = address_seen_by(leg, other->user());
    std::vector<event> facilities;
    if (leg.links().calling_leg()) // a voice mail system opens the mailbox of the diverting party
        facilities.emplace_back(fty_event_diverting_leg2{
            .diverting = {own.number, own.h323}, .original_called = {own.number, own.h323}});
    else
        facilities.emplace_back(fty_event_ct_setup{.transferring = own.number, .name = own.h323});
    if (const int32_t rc = request.get_int("rc"))
        facilities.push_back(soap_remote_control(rc));
    return redirect(*other, *leg.user(), requested_target(request, *leg.user()),
                    std::move(facilities));
}

static void user_redirect(soap_request& request) {
    pbx_connector_api* leg = requested_leg(request);
    request.answer().put_bool("return", leg && redirect_partner(*leg, request));
}

static void user_reroute(soap_request& request) {
    bool done = false;
    if (const pbx_soap_call* call = pbx_soap_call::find(request); call && call->leg()) {
        pbx_user& by = call->owner().user();
        if (pbx_connector_api* other = call->leg()->links().peer_or_caller())
            done = redirect(*other, by, requested_target(request, by));
    }
    request.answer().put_bool("return", done);
}

static void user_transfer(soap_request& request) {
    request.answer();
    pbx_connector_api *a = requested_leg(request, "a"), *b = requested_leg(request, "b");
    if (!a || !b || a == b)
        return;
    if (a->links().peer())
        transfer(*a, *b);
    else if (b->links().peer())
        transfer(*b, *a);
}

static void user_media_transfer(soap_request& request) {
    soap_writer(request.response, request.session.appl().name_space(), "UserTransferResponse",
                {.style = request.style()});
    pbx_connector_api *a = requested_leg(request, "a"), *b = requested_leg(request, "b");
    if (!a || !b || a == b || !a->links().peer() || !b->links().peer())
        return;
    pbx_connector_api &a_peer = *a->links().peer(), &b_peer = *b->links().peer();
    const bool users = request.get_bool("user"), peers = request.get_bool("peer");
    if (users)
        a->media().join_unpause(*b);
    if (peers)
        a_peer.media().join_unpause(b_peer);
    if (!users && !peers) {
        a->media().join_unpause(a_peer);
        b->media().join_unpause(b_peer);
    }
}

static const soap_method control_methods[] = {
    {pbx_soap_methods, "UserClear", user_clear},
    {pbx_soap_methods, "UserConnect", leg_method<user_connect>},
    {pbx_soap_methods, "UserRc", leg_method<user_rc>},
    {pbx_soap_methods, "UserHold", leg_method<user_hold>},
    {pbx_soap_methods, "UserRetrieve", leg_method<user_retrieve>},
    {pbx_soap_methods, "UserCtComplete", leg_method<user_ct_complete>},
    {pbx_soap_methods, "UserCtrlCall", user_ctrl_call},
    {pbx_soap_methods, "UserDTMF", leg_method<user_dtmf>},
    {pbx_soap_methods, "UserUUI", leg_method<user_uui>},
    {pbx_soap_methods, "UserInfo", user_info},
    {pbx_soap_methods, "UserPark", user_park},
    {pbx_soap_methods, "UserPickup", user_pickup},
    {pbx_soap_methods, "UserRedirect", user_redirect},
    {pbx_soap_methods, "UserReroute", user_reroute},
    {pbx_soap_methods, "UserTransfer", user_transfer},
    {pbx_soap_methods, "UserMediaTransfer", user_media_transfer},
};

} // namespace tarv_os
