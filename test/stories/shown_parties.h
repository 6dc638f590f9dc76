// The other parties that events for a phone or a lamp name.
#pragma once

#include "common/voip/fty_event.h"
#include "common/voip/sig_event.h"
#include "common/voip/signaling.h"

#include <string>
#include <vector>

namespace tarv_os {

// Collects numbers and names with the place where they are shown. A withheld number counts as
// hidden, although the event may contain its digits.
class shown_parties_of {
public:
    explicit shown_parties_of(const char* event) : event_(event) {}

    void operator()(const char* field, std::string text) {
        if (!text.empty())
            all.emplace_back(std::string(event_) + " " + field, std::move(text));
    }
    void operator()(const char* field, const party_number& number) {
        (*this)(field, number.is_restricted() ? "" : std::string(number.digits()));
    }
    void operator()(const char* field, const ucs2_text& name) { (*this)(field, name.utf8()); }
    void operator()(const char* field, const text& name) { (*this)(field, std::string(name)); }
    void operator()(const char* field, const octets& display) {
        (*this)(field, std::string(display.begin(), display.end()));
    }
    void operator()(const char* field, const sig_party& party) {
        (*this)(field, party.number);
        (*this)(field, party.name);
    }
    void operator()(const char* field, const fty_party& party) {
        (*this)(field, party.number);
        (*this)(field, party.name);
        (*this)(field, party.id);
    }

    std::vector<std::pair<std::string, std::string>> all;

private:
    const char* event_;
};

inline void read_facility(const event& e, shown_parties_of& show) {
    if (const auto* name = e.as<fty_event_name_identification>(); name && !name->restricted) {
        show("name", name->name);
        show("name", name->name_ucs2);
    } else if (const auto* leg1 = e.as<fty_event_diverting_leg1>()) {
        show("nominated", leg1->nominated);
        show("redirecting", leg1->redirecting);
    } else if (const auto* leg2 = e.as<fty_event_diverting_leg2>()) {
        show("diverting", leg2->diverting);
        show("diverting", leg2->redirecting_info);
        show("original_called", leg2->original_called);
        show("original_called", leg2->original_called_info);
    } else if (const auto* transfer = e.as<fty_event_ct_setup>()) {
        show("transferring", transfer->transferring);
        show("transferring", transfer->name);
    } else if (const auto* identified = e.as<fty_event_ct_identify_result>()) {
        show("rerouting", identified->rerouting);
        show("rerouting", identified->name);
    } else if (const auto* complete = e.as<fty_event_ct_complete>()) {
        show("redirection", complete->redirection);
        show("redirection", complete->redirection_info);
    } else if (const auto* lamp = e.as<fty_event_cp_group_indication_on>()) {
        show("parked_calling", lamp->parked_calling);
        show("parked_to_alerting", lamp->parked_to_alerting);
        show("names", lamp->to_retrieve_name);
        show("names", lamp->retrieve_name);
    } else if (const auto* picked = e.as<fty_event_cp_pick_exe>()) {
        show("picking_up", picked->picking_up);
        show("party_to_retrieve", picked->party_to_retrieve);
    } else if (const auto* parked = e.as<fty_event_cp_park_notify>()) {
        show("party", parked->party);
    }
}

// Returns the places of the event where a party is shown, with the text shown there.
inline std::vector<std::pair<std::string, std::string>> shown_parties(event& e) {
    shown_parties_of show(e.type()->name);
    if (const auto* setup = e.as<sig_event_setup>()) {
        show("cgpn", setup->cgpn);
        show("source_email", setup->cgpn.is_restricted() ? ucs2_text() : setup->source_email);
        show("display", setup->display);
    } else if (const auto* answer = e.as<sig_event_conn>()) {
        show("cn", answer->cn);
        show("cn_name", answer->cn_name);
        show("display", answer->display);
    } else if (const auto* alert = e.as<sig_event_alert>()) {
        show("number", alert->number);
        show("name", alert->name);
    }
    if (const packet_list* facilities = sig_facilities_of(e))
        for (const event& each : fty_packets_to_events(*facilities)) {
            shown_parties_of shown(each.type()->name);
            read_facility(each, shown);
            std::ranges::move(shown.all, std::back_inserter(show.all));
        }
    return std::move(show.all);
}

} // namespace tarv_os
