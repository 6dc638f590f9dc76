#include "common/pbx/client/calls/client_call.h"

#include "common/os/debug.h"
#include "common/pbx/client/calls/client_calls.h"
#include "common/pbx/client/client_display.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/users/pbx_user.h"
#include "common/voip/fty_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

pbx_client_call::pbx_client_call(pbx_client_session& session, uint32_t id,
                                 const pbx_connector_api& leg, direction way)
    : session_(session), id_(id) {
    report_start(leg, way);
}

pbx_client_call::~pbx_client_call() {
    pickup_ = nullptr;
    session_.queue_notification(packet(lib_string("<remove-call id=\"%u\"/>", id_)));
    watch("_pbx_client_call");
}

static void add_client_party(const pbx_api& pbx, const xml_body_node& call, const char* name,
                             const fty_party& party, std::string_view display = {}) {
    if (is_withheld(pbx, party.number))
        return;
    const std::string number = party.number ? lib_string("%n", party.number) : "";
    const std::string alias = party.name.utf8();
    if (!display.empty() || !number.empty() || !alias.empty())
        call.add(name)
            .text_if_any("display", display)
            .text_if_any("name", alias)
            .text_if_any("number", number);
}

void pbx_client_call::report_start(const pbx_connector_api& leg, direction way) const {
    xml_body_writer added(xml_declaration::none, "add-call");
    const xml_body_node call = added.root();
    call.number_attribute("id", id_)
        .text_if_any("hw", leg.parties().device)
        .attribute("direction", way == direction::outgoing ? "outgoing" : "incoming");
    if (leg.ids().conference != call_identifier{})
        call.attribute("conf", lib_string("%.16H", leg.ids().conference));
    call.flag("dtmf", leg.marks().accepts_key_presses);
    const pbx_api& pbx = leg.pbx();
    if (const auto* transfer = find_facility<fty_event_ct_setup>(leg.setup().facilities))
        add_client_party(pbx, call, "ct", {transfer->transferring, transfer->name});
    if (const auto* diversion = find_facility<fty_event_diverting_leg2>(leg.setup().facilities)) {
        add_client_party(pbx, call, "cf-original", diversion->original_called,
                         diversion->original_called_info);
        add_client_party(pbx, call, "cf-diverting", diversion->diverting,
                         diversion->redirecting_info);
    }
    session_.queue_notification(added.to_packet());
}

void pbx_client_call::new_state(uint16_t flags) {
    flags_ = flags;
    if (state() != call_state::idle)
        report_state();
}

void pbx_client_call::report_state() {
    std::string number, name;
    if (shows_remote_party(*leg())) {
        const endpoint_addr& remote = leg()->parties().remote;
        number = remote.number ? lib_string("%n", remote.number) : "";
        name = number == looked_up_ ? directory_name_ : "";
        if (name.empty())
            name = party_name_of(remote);
    }
    if (!rang_as_)
        rang_as_ = number;
    else if (*rang_as_ != number) // the call has been transferred to another party
        activity_ = note_ = {};
    const uint8_t cause = leg()->state().cause().value();
    xml_body_writer update(xml_declaration::none, "update-call");
    update.root()
        .number_attribute("id", id_)
        .attribute("state", call_state_name(state()))
        .text_if_any("number", number)
        .text_if_any("name", name)
        .flag("hold", flags_ & call_flag::holding)
        .flag("waiting", flags_ & call_flag::waiting)
        .text_if_any("activity", activity_)
        .text_if_any("note", note_)
        .number_if_any("cause", cause == cause_normal ? 0 : cause);
    session_.queue_notification(update.to_packet());

    if (state() < call_state::complete || !name.empty() || number == looked_up_)
        return;
    looked_up_ = number;
    directory_name_.clear();
    lookup_ = std::make_unique<name_lookup>(session_, session_.phone_settings().as_dialled(number),
                                            [this](const std::string& found) {
                                                directory_name_ = found;
                                                report_state();
                                            });
}

void pbx_client_call::sent_to_endpoint(const event& e) {
    const auto* alert = e.as<sig_event_alert>();
    if (!alert)
        return;
    activity_ = note_ = {};
    rang_as_.reset();
    const std::vector<event> facilities = fty_packets_to_events(alert->facilities);
    if (const auto* presence = find_facility<fty_event_presence_notify>(facilities)) {
        activity_ = presence_activity_name(presence->activity);
        note_ = presence->note;
    }
}

void pbx_client_call::follow(pbx_connector_api& leg) {
    replaced_leg_ = leg.parties().replaced_leg;
    observe_leg(leg);
}

void pbx_client_call::leg_ended() {
    pbx_connector_api* waits = session_.pbx().legs().find(std::exchange(replaced_leg_, 0));
    if (waits && waits->state().is_parked() && !waits->released())
        return observe_leg(*waits);
    session_.calls().remove(*this);
}

void pbx_client_call::unpark() {
    if (state() != call_state::parked)
        return;
    pickup_ = nullptr;
    pickup_ = std::make_unique<pbx_pickup_req>(
        session_.user(), *this, pickup_selector{.position = leg()->marks().line_index});
}

void pbx_client_call::pickup_result(bool ok) {
    pickup_ = nullptr;
    watch(ok ? "PICKUP_OK" : "PICKUP_FAILED");
}

} // namespace tarv_os
