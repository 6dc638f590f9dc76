// Referred-By, History-Info (RFC 4244) and Diversion (RFC 5806) as facilities.
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/session/sip_incoming.h"

namespace tarv_os {

namespace {

struct diversion_step {
    SIP_URI from;
    unsigned reason = 0;

    fty_party party() const {
        const sig_party named = from.get_party();
        return {named.number, named.name};
    }
    text display_name() const {
        return from.display_name.empty() ? text() : text(from.get_display_name());
    }
};

sip_diversion_reason diversion_reason_of(const SIP_URI& left) {
    const uint32_t code = SIP_Reason(left.reason).get_sip_cause();
    using enum sip_diversion_reason;
    return code == 302   ? unconditional
           : code == 486 ? user_busy
           : code == 480 ? no_answer
                         : unknown;
}

diversion_step diversion_step_of(const SIP_History_Info::entry& entry) {
    const SIP_URI uri(entry.address);
    return {uri, sip_diversion_to_redirect_reason(diversion_reason_of(uri))};
}

diversion_step diversion_step_of(const SIP_Diversion& header) {
    return {SIP_URI(header.address), sip_diversion_to_redirect_reason(header.reason)};
}

// Drops the entries for the called party. Proxies add them last (RFC 4244, section 4.3.3): its
// number, perhaps its registered address, and servers on the way that have failed. A party that
// forwarded the call has a diversion reason and stays, even if it has the same number.
void drop_called_party(SIP_History_Info& history, const SIP_URI& called) {
    const auto is_called = [&](const SIP_History_Info::entry& entry) {
        const SIP_URI uri(entry.address);
        return uri.user == called.user && !uri.anonymous &&
               diversion_reason_of(uri) == sip_diversion_reason::unknown;
    };
    while (!history.entries.empty() && is_called(history.entries.back()))
        history.entries.pop_back();
}

// Returns the last diversion and, if there were several, the first.
std::vector<diversion_step> read_diversion_steps(const SIPMessage& invite) {
    std::vector<diversion_step> steps;
    SIP_History_Info history(invite);
    drop_called_party(history, SIP_URI(invite.request_uri()));
    if (!history.entries.empty()) {
        steps.push_back(diversion_step_of(history.entries.back()));
        if (history.entries.size() > 1)
            steps.push_back(diversion_step_of(history.entries.front()));
        return steps;
    }
    if (!invite.has_header(sip_header::diversion))
        return steps;
    for (const size_t n : {0, 1})
        if (const SIP_Diversion header(invite, n); !header.address.empty())
            steps.push_back(diversion_step_of(header));
    return steps;
}

fty_event_diverting_leg2 diverting_leg_of(const std::vector<diversion_step>& steps,
                                          const sip_settings& settings) {
    const diversion_step& last = steps.front();
    const diversion_step first = steps.size() > 1 ? steps.back() : diversion_step();
    const bool named = !settings.no_diverting_name;
    return {.counter = static_cast<uint16_t>(steps.size()),
            .reason = static_cast<uint16_t>(last.reason),
            .original_reason = static_cast<uint16_t>(first.reason),
            .diverting = last.party(),
            .original_called = first.party(),
            .redirecting_info = named ? last.display_name() : text(),
            .original_called_info = named ? first.display_name() : text()};
}

} // namespace

std::vector<event> sip_read_call_history(const SIPMessage& invite, const sip_settings& settings) {
    std::vector<event> facilities;
    if (const SIP_URI referrer(SIP_Referred_By(invite).address); !referrer.user.empty()) {
        const sig_party party = referrer.get_party();
        facilities.emplace_back(
            fty_event_ct_setup{.transferring = party.number, .name = party.name});
    }
    if (const auto steps = read_diversion_steps(invite); !steps.empty())
        facilities.emplace_back(diverting_leg_of(steps, settings));
    return facilities;
}

} // namespace tarv_os
