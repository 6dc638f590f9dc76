#include "common/pbx/watch/pbx_im_session.h"

#include "common/os/debug.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/routing/call_router.h"
#include "common/pbx/routing/routed_setup.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_im.h"

namespace tarv_os {

void pbx_im_session::add_ep(pbx_im_session_ep& ep) {
    if (ended())
        return ep.im_state_changed(*this, im_state::down);
    endpoints_.add(ep);
    if (state().to_endpoint() && state().is(call_state::calling))
        recv(sig_event_alert{});
}

void pbx_im_session::accept(pbx_im_session_ep& ep) {
    if (!endpoints_.holds(&ep) || !state().to_endpoint() || state().was_connected())
        return;
    endpoints_.notify([&](pbx_im_session_ep& other) {
        if (&other != &ep)
            remove_ep(other);
    });
    recv(sig_event_conn{});
    report_state(im_state::connected);
}

void pbx_im_session::send(const pbx_im_session_ep& from, fty_event_im_message message) {
    if (endpoints_.holds(&from))
        recv(sig_event_facility{.facilities = event_to_packet(facility_list(std::move(message)))});
}

void pbx_im_session::remove_ep(pbx_im_session_ep& ep, const cause_ie& cause) {
    if (!endpoints_.holds(&ep))
        return;
    leave(ep, cause);
    ep.im_state_changed(*this, im_state::down);
}

void pbx_im_session::leave(pbx_im_session_ep& ep, const cause_ie& cause) {
    if (!endpoints_.holds(&ep))
        return;
    endpoints_.remove(ep);
    if (endpoints_.empty())
        recv(sig_event_rel{.cause = cause});
}

void pbx_im_session::report_state(im_state state) {
    endpoints_.notify(&pbx_im_session_ep::im_state_changed, *this, state);
}

void pbx_im_session::send(event e) {
    if (e.is<sig_event_alert>())
        report_state(im_state::alerting);
    else if (e.is<sig_event_conn>())
        report_state(im_state::connected);
    else if (e.is<sig_event_disc>())
        recv(sig_event_rel{});
    else if (e.is<sig_event_rel>())
        end();
    else if (const auto* carrier = e.as<sig_event_facility>())
        for (const event& facility : fty_packets_to_events(carrier->facilities))
            if (const auto* message = facility.as<fty_event_im_message>())
                endpoints_.notify(&pbx_im_session_ep::im_recv, *message);
}

void pbx_im_session::on_end() {
    endpoints_.notify([&](pbx_im_session_ep& ep) { remove_ep(ep); });
    if (offered_to_)
        offered_to_->im().observers().notify(&pbx_im_session_info::im_session_deleted, *this);
    watch("_pbx_im_session");
}

void pbx_im_session::offer(pbx_user& user, pbx_connector_api& caller) {
    owner().set(user);
    offered_to_ = user.ref();
    parties().own = user.address();
    parties().remote = address_seen_by(caller, &user);
    links().set_calling_leg(&caller);
    state().set_call_state(call_message::r_setup);
    user.im().observers().notify([&](pbx_im_session_info& info) {
        if (!ended() && !state().was_connected())
            info.im_session_added(*this);
    });
}

static pbx_destination im_target(const pbx_user& user, const sig_party& target) {
    return dialled_by(user, target.number, target.name);
}

party_number number_for_reader(const party_number& number, const pbx_user& own,
                               const endpoint_addr& reader) {
    const pbx_user* user = im_target(own, party_of(reader)).object;
    return user ? own.pbx().numbers().redialled(number, own.node(), user->node()) : number;
}

bool offer_im_session(pbx_connector_api& caller) {
    pbx_api& pbx = caller.pbx();
    pbx_user* target = im_target(*caller.user(), party_of(caller.parties().remote)).object;
    if (!target || target->im().observers().empty() || pbx.peers().resolve_object(*target))
        return false;
    pbx.legs().make<pbx_im_session>(pbx).offer(*target, caller);
    return true;
}

pbx_im_session* im_call(pbx_user& user, pbx_im_session_ep& ep, const sig_party& target) {
    pbx_api& pbx = user.pbx();
    const pbx_destination found = im_target(user, target);
    if (!found || user.ending())
        return nullptr;
    pbx_im_session& session = pbx.legs().make<pbx_im_session>(pbx);
    session.owner().set(user);
    session.parties().own = user.address();
    session.parties().remote = {.number = target.number,
                                .h323 = target.name,
                                .cn = found.object->address().cn,
                                .dn = found.object->address().dn};
    session.state().set_call_state(call_message::x_setup);
    session.add_ep(ep);

    routed_setup routed{.facilities = facility_list(fty_event_im_setup{})};
    routed.set_calling(session);
    routed.set_called(target);
    if (!offer_im_session(session) &&
        !pbx.router().route(user, session, std::move(routed.setup), std::move(routed.facilities)))
        session.leave(ep);
    return session.ended() ? nullptr : &session;
}

} // namespace tarv_os
