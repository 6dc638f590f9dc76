// Client requests that control calls.
#include "common/pbx/client/calls/client_calls.h"
#include "common/pbx/client/calls/client_endpoints.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/user_parts.h"
#include "common/pbx/registrar/pbx_registration.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"
#include "common/voip/fty_event.h"
#include "common/voip/ras_event.h"

#include <cstring>

namespace tarv_os {

namespace {

enum class remote_control : uint16_t { answer = 0, three_party = 10, key = 12 };

void control_phone(pbx_connector_api& leg, remote_control what, char digit = 0) {
    leg.xmit_fty(fty_event_tarvelonics_remote_control{static_cast<uint16_t>(what), digit});
}

// Runs an action on the leg of the call that the request names.
template <void (*Action)(pbx_connector_api&, const pbx_client_request&)>
void client_leg_request(pbx_client_session& session, const pbx_client_request& request) {
    if (const pbx_client_call* call = session.calls().find(request.number("id")))
        Action(*call->leg(), request);
}

sig_party target_of(const pbx_client_session& session, const pbx_client_request& request) {
    return session.phone_settings().party(request["number"], request["name"]);
}

// ---- One call

void call_initiate(pbx_client_session& session, const pbx_client_request& request) {
    session.calls().initiate(request["hw"], request["number"], request["name"]);
}

void call_connect(pbx_connector_api& leg, const pbx_client_request&) {
    control_phone(leg, remote_control::answer);
}

void call_clear(pbx_connector_api& leg, const pbx_client_request&) {
    leg.release(
        cause_ie::of(leg.state().is_ringing() ? cause_user_busy : cause_answered_elsewhere));
}

void call_hold(pbx_connector_api& leg, const pbx_client_request&) {
    leg.hold_request();
}

void call_retrieve(pbx_connector_api& leg, const pbx_client_request&) {
    leg.retrieve_request();
    control_phone(leg, remote_control::answer);
}

void call_three_party(pbx_connector_api& leg, const pbx_client_request&) {
    control_phone(leg, remote_control::three_party);
}

void call_three_party_at(pbx_client_session& session, const pbx_client_request& request) {
    if (const pbx_client_call* call = session.calls().connected_at(request["hw"]))
        control_phone(*call->leg(), remote_control::three_party);
}

void call_dtmf(pbx_connector_api& leg, const pbx_client_request& request) {
    if (leg.marks().accepts_key_presses)
        for (const char digit : request["digits"])
            control_phone(leg, remote_control::key, digit);
}

// ---- Transfer

void call_transfer(pbx_client_session& session, const pbx_client_request& request) {
    const pbx_client_call *a = session.calls().find(request.number("id1")),
                          *b = session.calls().find(request.number("id2"));
    if (!a || !b || a == b)
        return;
    if (a->leg()->links().peer())
        transfer(*a->leg(), *b->leg());
    else if (b->leg()->links().peer())
        transfer(*b->leg(), *a->leg());
}

void call_transfer_to(pbx_client_session& session, const pbx_client_request& request) {
    const pbx_client_call* call = session.calls().find(request.number("id"));
    pbx_connector_api* other = call ? call->leg()->links().peer_or_caller() : nullptr;
    if (!other)
        return;
    const endpoint_addr own = address_seen_by(*call->leg(), other->user()),
                        far = other->parties().own;
    redirect(*other, session.user(), target_of(session, request),
             facility_list(fty_event_ct_setup{.transferring = own.number, .name = own.h323},
                           fty_event_diverting_leg2{.diverting = {own.number, own.h323},
                                                    .original_called = {far.number, far.h323}}));
}

// ---- Park

void call_park(pbx_connector_api& leg, const pbx_client_request&) {
    if (pbx_user* own = leg.user())
        park(leg, *own);
}

void call_park_at(pbx_connector_api& leg, const pbx_client_request& request) {
    const pbx_destination at =
        dialled_by(*leg.user(), party_number(party_number::unknown, request["number"]));
    if (at && at.rest.empty())
        park(leg, *at.object);
}

void call_park_to(pbx_connector_api& leg, const pbx_client_request& request) {
    pbx_user* named =
        request.has("name") ? leg.pbx().users().find_user_by_h323(request["name"]) : nullptr;
    if (named)
        park(leg, *named);
    else if (request.has("number"))
        call_park_at(leg, request);
}

void call_unpark(pbx_client_session& session, const pbx_client_request& request) {
    if (pbx_client_call* call = session.calls().find(request.number("id")))
        call->unpark();
}

// ---- Video and collaboration displays on a phone

template <const char* Xml>
void send_to_phone(pbx_client_session& session, const pbx_client_request& request) {
    constexpr uint8_t show_command = 4;
    if (const pbx_registration* phone = session.user().registrations().find_device(request["hw"]))
        phone->send(ras_event_tarvelonics_data{
            .reference = phone->reference(),
            .data = packet(byte_view(Xml, strlen(Xml) + 1)), // includes the terminating zero
            .cmd = show_command});
}

constexpr char video_on[] = "<video active=\"true\"/>", video_off[] = "<video active=\"false\"/>",
               collab_on[] = "<collab active=\"true\"/>",
               collab_off[] = "<collab active=\"false\"/>";

// ---- Displays of special objects, and lookups of parties

void gui_add(pbx_client_session& session, const pbx_client_request& request) {
    session.endpoints().open_gui(party_record{request["number"], request["name"]}.party());
}

void gui_remove(pbx_client_session& session, const pbx_client_request& request) {
    session.endpoints().close_gui(request.number("id"));
}

void gui_command(pbx_client_session& session, const pbx_client_request& request) {
    if (const pbx_client_gui_session* gui = session.endpoints().find_gui(request.number("id")))
        gui->send(request["command"]);
}

void ep_request(pbx_client_session& session, const pbx_client_request& request) {
    session.endpoints().look_up(request["number"], request["name"]);
}

const pbx_client_method client_call_methods[] = {
    {"call-initiate", "hw number|name", call_initiate},
    {"call-connect", "id", client_leg_request<call_connect>},
    {"call-clear", "id", client_leg_request<call_clear>},
    {"call-hold", "id", client_leg_request<call_hold>},
    {"call-retrieve", "id", client_leg_request<call_retrieve>},
    {"call-transfer", "id1 id2", call_transfer},
    {"call-transfer", "id number|name", call_transfer_to},
    {"call-3pty", "hw", call_three_party_at},
    {"call-3pty", "id", client_leg_request<call_three_party>},
    {"call-park", "id !number", client_leg_request<call_park>},
    {"call-park", "id number", client_leg_request<call_park_at>},
    {"call-parkto", "id number|name", client_leg_request<call_park_to>},
    {"call-unpark", "id hw", call_unpark},
    {"call-dtmf", "id digits", client_leg_request<call_dtmf>},
    {"video-activate", "hw", send_to_phone<video_on>},
    {"video-deactivate", "hw", send_to_phone<video_off>},
    {"collab-activate", "hw", send_to_phone<collab_on>},
    {"collab-deactivate", "hw", send_to_phone<collab_off>},
    {"gui-add", "number|name", gui_add},
    {"gui-remove", "id", gui_remove},
    {"gui-command", "id command", gui_command},
    {"ep-request", "number|name", ep_request},
};

} // namespace

} // namespace tarv_os
