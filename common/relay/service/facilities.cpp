#include "common/relay/service/facilities.h"

#include "common/lib/str.h"
#include "common/relay/call/call_setup.h"
#include "common/relay/call/relay_call_flow.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

namespace {

constexpr uint8_t call_is_waiting = 0xe0; // notification indicator (Q.932)

// Hold, call waiting, names and charges.
class call_services : facility_service {
public:
    using facility_service::facility_service;

    std::optional<facility_action> on_facility(event& facility) {
        using s = call_services;
        return handle<&s::on_hold, &s::on_retrieve, &s::on_hold_notice, &s::on_retrieval_notice,
                      &s::on_pick_notify, &s::on_call_waiting, &s::on_mwi, &s::on_name,
                      &s::on_intrusion, &s::on_charge, &s::on_media_info>(*this, facility);
    }

private:
    // A port has no hold notification: the relay itself plays the hold tone there.
    void hold(bool on, const event& result) {
        action = to.at.scn ? dropped : known;
        if (!to.at.scn) {
            to.remote_hold = on;
            return;
        }
        from.send_facility(result);
        to.play(on ? std::optional(tone::hold) : std::nullopt);
    }
    void on_hold(fty_event_remote_hold&) { hold(true, fty_event_remote_hold_result{}); }
    void on_retrieve(fty_event_remote_retrieve&) {
        hold(false, fty_event_remote_retrieve_result{});
    }

    void on_hold_notice(fty_event_hold_notify&) { pass_notice(true); }
    void on_retrieval_notice(fty_event_retrieve_notify&) { pass_notice(false); }
    void pass_notice(bool held) {
        to.hold_notified = held;
        action = known;
    }

    void on_pick_notify(fty_event_cp_pick_notify& e) {
        change_party(from, map_at(from, map_direction::in, number_role::calling, e.party.number),
                     e.party.name);
    }

    void on_call_waiting(fty_event_call_waiting&) {
        auto* const alert = to.at.scn ? carrier.as<sig_event_alert>() : nullptr;
        if (alert)
            prepend(alert->notify, packet(&call_is_waiting, 1));
        action = alert ? dropped : known;
    }

    void on_mwi(fty_event_mwi_activate& e) {
        party_number& centre = e.message_centre.number;
        centre = map_at(from, map_direction::in, number_role::calling, centre);
        action = known;
    }

    // ISDN accepts the name of a busy party only after CALL PROCEEDING, so send that first.
    void on_name(fty_event_name_identification& e) {
        constexpr uint32_t busy_name = 3;
        if (call.interprets() && e.kind == busy_name && to.facilities() &&
            carrier.is<sig_event_disc, sig_event_rel>())
            to.send(sig_event_call_proc{media_selected()});
        action = known;
    }

    void on_intrusion(fty_event_ci_notify& e) {
        constexpr uint32_t intrusion_ends = 5;
        if (to.at.scn)
            to.play(e.status == intrusion_ends ? std::nullopt : std::optional(tone::intrusion));
    }

    void on_charge(fty_event_charge& e) {
        constexpr size_t max_text = 9;
        call.charge = {e.is_amount, e.units,
                       charge_amount_text(e.amount, e.multiplier).substr(0, max_text),
                       str::copy(e.currency, max_text)};
    }

    void on_media_info(sig_event_media_info& e) { update_media_records(from, nullptr, &e.xmit); }
};

std::optional<relay_call_type> call_type_of(const event& facility) {
    if (facility.is<fty_event_mwi_interrogate>())
        return relay_call_type::mwi;
    if (facility.is<fty_event_presence_subscribe>())
        return relay_call_type::presence;
    if (facility.is<fty_event_im_setup, fty_event_tarvelonics_message>())
        return relay_call_type::messaging;
    if (facility.is<fty_event_dialog_info_subscribe>())
        return relay_call_type::dialog;
    return std::nullopt;
}

bool is_only_translated(const event& facility) {
    return facility
        .is<fty_event_diversion_checkrestriction, fty_event_diversion_checkrestriction_result,
            fty_event_cc_cancel, fty_event_mcid_request, fty_event_mcid_result, fty_event_forked,
            fty_event_cp_group_indication_on, fty_event_cp_group_indication_off,
            fty_event_mwi_activate_result, fty_event_mwi_deactivate,
            fty_event_mwi_deactivate_result, fty_event_mwi_interrogate_result,
            fty_event_presence_publish, fty_event_presence_notify, fty_event_im_message>();
}

facility_action action_for(const received_facility& received, event& facility) {
    for (const auto service : {on_transfer_facility, on_isdn_transfer_facility,
                               on_diversion_facility, on_completion_facility})
        if (auto action = service(received, facility))
            return std::move(*action);
    if (auto action = call_services(received).on_facility(facility))
        return std::move(*action);
    const auto type = call_type_of(facility);
    received.call.request.type = type.value_or(received.call.request.type);
    return type || is_only_translated(facility) ? facility_action::kind::known
                                                : facility_action::kind::unknown;
}

// Returns the packet unchanged if the leg accepts its encoding. Some ports accept facilities as
// events: for these, encodes the facility as an event.
packet untranslated(const relay_connector& to, packet received, const event& facility) {
    facility_entity* const reader = to.facilities();
    if (!reader || reader->accepts(received.sort_key()))
        return received;
    const bool may_be_event = facility && to.at.scn;
    return may_be_event && reader->accepts(facility_event_key) ? to.encode(facility) : packet();
}

packet pass_facility(relay_connector& from, event& carrier, packet received) {
    using enum facility_action::kind;
    relay_entity& call = from.entity;
    relay_connector& to = from.other();
    event facility = from.facilities()->decode(received);
    facility_action action =
        action_for({from, to, call, call.relay, carrier, received.sort_key()}, facility);
    switch (action.is) {
    case known:
        if (call.interprets())
            return to.facilities() ? to.encode(facility) : received;
        [[fallthrough]];
    case unknown:
        return call.interprets() ? packet() : untranslated(to, std::move(received), facility);
    case unchanged:
        return received;
    case dropped:
    case replaced:
        break;
    }
    return std::move(action.replacement);
}

} // namespace

facility_action facility_action::instead(packet replacement, kind otherwise) {
    facility_action action(replacement ? kind::replaced : otherwise);
    action.replacement = std::move(replacement);
    return action;
}

packet_list receive_fty(relay_connector& from, event& carrier, packet_list facilities) {
    packet_list passed;
    const context_t connection = from.connection_context();
    for (packet& each : facilities) {
        // Stop if a transfer facility has moved the sending leg to another call.
        if (!from.facilities() || from.connection_context() != connection)
            break;
        if (packet going = pass_facility(from, carrier, std::move(each)))
            passed.add(std::move(going));
    }
    return passed;
}

void pass_facilities(relay_connector& from, event& carrier) {
    packet_list& own = *sig_facilities_of(carrier);
    own = receive_fty(from, carrier, std::move(own));
}

void pass_notifications(const relay_connector& from, sig_event_alert& alert) {
    const relay_connector& to = from.other();
    if (to.at.scn || !to.facilities())
        return;
    for (packet& notification : std::exchange(alert.notify, {})) {
        uint8_t first = 0;
        notification.look_head(&first, 1);
        if ((first | 0x80) == call_is_waiting)
            prepend(alert.facilities, to.encode(fty_event_call_waiting{}));
        else
            alert.notify.add(std::move(notification));
    }
}

void change_party(relay_connector& leg, party_number number, const ucs2_text& name) {
    call_progress& progress = leg.entity.progress;
    progress.end_record();
    leg.entity.relay.records.call_event("X", leg);
    progress.begin_record();
    leg.remote = std::move(number);
    leg.src_name = name;
}

void prepend(packet_list& list, packet first) {
    if (!first)
        return;
    std::vector<packet> all{std::move(first)};
    all.insert(all.end(), list.begin(), list.end());
    list = std::move(all);
}

} // namespace tarv_os
