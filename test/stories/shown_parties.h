// The parties that events for a phone or a lamp name.
#pragma once

#include "common/pbx/pbx_api.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"
#include "common/voip/fty_event.h"
#include "test/stories/story.h"
#include "test/unit/rig/fake_stack.h"

#include <vector>

namespace tarv_os {

struct shown_party {
    std::string where;        // the event and its field
    std::string number, name; // the number is empty if it is withheld

    bool mentions(std::string_view text) const {
        return str::contains(number, text) || str::contains(name, text);
    }
};

// Collects the parties of one event.
class shown_parties_in {
public:
    explicit shown_parties_in(const event& e) : event_(e.type()->name) {}

    void add(const char* field, const party_number& number, const std::string& name = {}) {
        all.push_back({lib_string("%s %s", event_, field),
                       number.is_restricted() ? "" : std::string(number.digits()), name});
    }
    void add(const char* field, const party_number& number, const ucs2_text& name) {
        add(field, number, name.utf8());
    }
    void add(const char* field, const sig_party& party) { add(field, party.number, party.name); }
    void add(const char* field, const fty_party& party) {
        add(field, party.number, party.name);
        add(field, {}, std::string(party.id));
    }
    void add(const char* field, const text& name) { add(field, {}, std::string(name)); }

    std::vector<shown_party> all;

private:
    const char* event_;
};

inline void add_parties_of_facility(const event& e, shown_parties_in& shown) {
    if (const auto* name = e.as<fty_event_name_identification>(); name && !name->restricted) {
        shown.add("name", name->name);
        shown.add("name", {}, name->name_ucs2);
    } else if (const auto* leg1 = e.as<fty_event_diverting_leg1>()) {
        shown.add("nominated", leg1->nominated);
        shown.add("redirecting", leg1->redirecting);
    } else if (const auto* leg2 = e.as<fty_event_diverting_leg2>()) {
        shown.add("diverting", leg2->diverting);
        shown.add("diverting", leg2->redirecting_info);
        shown.add("original_called", leg2->original_called);
        shown.add("original_called", leg2->original_called_info);
    } else if (const auto* transfer = e.as<fty_event_ct_setup>()) {
        shown.add("transferring", transfer->transferring, transfer->name);
    } else if (const auto* identified = e.as<fty_event_ct_identify_result>()) {
        shown.add("rerouting", identified->rerouting, identified->name);
    } else if (const auto* complete = e.as<fty_event_ct_complete>()) {
        shown.add("redirection", complete->redirection);
        shown.add("redirection", {}, complete->redirection_info);
    } else if (const auto* lamp = e.as<fty_event_cp_group_indication_on>()) {
        shown.add("member", lamp->member);
        shown.add("parked_calling", lamp->parked_calling);
        shown.add("parked_to_alerting", lamp->parked_to_alerting);
        shown.add("names", lamp->to_retrieve_name);
        shown.add("names", lamp->retrieve_name);
    } else if (const auto* picked = e.as<fty_event_cp_pick_exe>()) {
        shown.add("picking_up", picked->picking_up);
        shown.add("party_to_retrieve", picked->party_to_retrieve);
    } else if (const auto* parked = e.as<fty_event_cp_park_result>()) {
        shown.add("parked_to", parked->parked_to);
    } else if (const auto* notice = e.as<fty_event_cp_park_notify>()) {
        shown.add("party", notice->party);
    }
}

inline std::vector<shown_party> shown_parties(event& e) {
    shown_parties_in shown(e);
    if (const auto* setup = e.as<sig_event_setup>()) {
        shown.add("cgpn", setup->cgpn,
                  setup->cgpn.is_restricted() ? ucs2_text() : setup->source_email);
        shown.add("display", {}, std::string(byte_view(setup->display).characters()));
    } else if (const auto* answer = e.as<sig_event_conn>()) {
        shown.add("cn", answer->cn, answer->cn_name);
        shown.add("display", {}, std::string(byte_view(answer->display).characters()));
    } else if (const auto* alert = e.as<sig_event_alert>()) {
        shown.add("number", alert->number, alert->name);
    }
    if (const packet_list* facilities = sig_facilities_of(e))
        for (const event& each : fty_packets_to_events(*facilities)) {
            shown_parties_in facility(each);
            add_parties_of_facility(each, facility);
            std::ranges::move(facility.all, std::back_inserter(shown.all));
        }
    return std::move(shown.all);
}

// If a PBX user dials a number that the phone showed together with a user's name, that user is
// called.
inline void check_numbers_lead(fake_call& call, const pbx_user& viewer) {
    pbx_api& pbx = viewer.pbx();
    for (event& e : call.events)
        for (const shown_party& shown : shown_parties(e)) {
            const pbx_user* named =
                shown.name.empty() ? nullptr : pbx.users().find_user_by_h323(shown.name);
            if (named && !shown.number.empty() &&
                pbx.numbers().find(viewer.node(), party_number::from_text(shown.number)).object !=
                    named)
                wrong("a number leads elsewhere: " + shown.where,
                      lib_string("%s sees %s as %s", viewer.cn(), shown.name, shown.number));
        }
}

} // namespace tarv_os
