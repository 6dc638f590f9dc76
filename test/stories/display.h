// The display and the tones of a simulated phone during a call.
#pragma once

#include "common/voip/ph_event.h"
#include "test/unit/rig/fake_stack.h"

namespace tarv_os {

struct phone_display {
    std::string number;    // empty if the number is withheld
    std::string name = {}; // empty if the last number came without a name
    bool is_held = false;
};

inline phone_display display_of(auto& call, const std::string& dialled) {
    phone_display shown{dialled};
    const auto show = [&](const party_number& number, const ucs2_text& name = {}) {
        shown.number = number.is_restricted() ? "" : std::string(number.digits());
        shown.name = number.is_restricted() ? "" : name.utf8();
    };
    for (event& e : call.events) {
        if (const auto* setup = e.as<sig_event_setup>())
            show(setup->cgpn, setup->source_email);
        if (const auto* answer = e.as<sig_event_conn>(); answer && answer->cn)
            show(answer->cn, answer->cn_name);
        const packet_list* facilities = sig_facilities_of(e);
        if (!facilities)
            continue;
        for (const event& each : fty_packets_to_events(*facilities)) {
            if (const auto* moved = each.as<fty_event_ct_complete>()) {
                show(moved->redirection.number,
                     moved->redirection_info ? moved->redirection_info : moved->redirection.name);
                shown.is_held = false; // the new party doesn't hold the call
            }
            if (const auto* forwarded = each.as<fty_event_diverting_leg1>())
                show(forwarded->nominated.number);
            if (const auto* name = each.as<fty_event_name_identification>())
                shown.name = name->restricted ? text() : name->name;
            if (each.is<fty_event_hold_notify, fty_event_remote_hold>())
                shown.is_held = true;
            if (each.is<fty_event_retrieve_notify, fty_event_remote_retrieve>())
                shown.is_held = false;
        }
    }
    return shown;
}

// Returns true if the phone plays a tone. The call must have media.
inline bool hears_tone(fake_call& call) {
    bool on = false;
    for (const event& e : call.media().events)
        on = e.is<ph_event_tone_on>() || (on && !e.is<ph_event_tone_off>());
    return on;
}

// A key of a phone whose lamp shows the calls of a group.
struct group_lamp {
    fake_call_ptr call; // the phone's subscription to the group's calls
    // The calls that the lamp shows. A call may ring at several numbers.
    std::map<std::pair<call_identifier, std::string>, fty_event_cp_group_indication_on> on;

    std::vector<std::string> parties() const { // the other party of each call
        std::vector<std::string> numbers;
        for (const auto& [id, shown] : on)
            numbers.emplace_back(shown.parked_calling.number.digits());
        return numbers;
    }

    void read() {
        for (; read_ < call->events.size(); ++read_) {
            const packet_list* facilities = sig_facilities_of(call->events[read_]);
            if (!facilities)
                continue;
            for (const event& each : fty_packets_to_events(*facilities)) {
                if (const auto* shown = each.as<fty_event_cp_group_indication_on>())
                    on[{shown->call_id, std::string(shown->parked_to_alerting.number.digits())}] =
                        *shown;
                if (const auto* ended = each.as<fty_event_cp_group_indication_off>())
                    std::erase_if(
                        on, [&](const auto& one) { return one.first.first == ended->call_id; });
            }
        }
    }

private:
    size_t read_ = 0;
};

} // namespace tarv_os
