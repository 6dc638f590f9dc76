#include "common/pbx/routing/forwarding.h"

#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/routing/call_attempt.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/users/pbx_bool.h"
#include "common/voip/fty/fty_diversion.h"

namespace tarv_os {

uint16_t reason_of(diversion_kind kind) {
    return kind == diversion_kind::cfb    ? diversion_reason::busy
           : kind == diversion_kind::cfnr ? diversion_reason::no_reply
                                          : diversion_reason::unconditional;
}

diversion_kind diversion_kind_of(uint16_t reason) {
    return reason == diversion_reason::busy       ? diversion_kind::cfb
           : reason == diversion_reason::no_reply ? diversion_kind::cfnr
                                                  : diversion_kind::cfu;
}

static auto is_plain_rule(diversion_kind kind) {
    return [kind](const diversion_record& rule) {
        return rule.type == kind && rule.is_unconditional();
    };
}

std::optional<sig_party> get_forward(const pbx_user& user, diversion_kind kind) {
    const std::vector<diversion_record>& rules = user.record().diversions;
    const auto rule = std::ranges::find_if(rules, is_plain_rule(kind));
    return rule == rules.end() ? std::nullopt : std::optional(rule->target.party());
}

// Adds the rule as the last one: it has no conditions, and would hide all rules after it.
void set_forward(pbx_user& user, diversion_kind kind, const sig_party& target) {
    user.rewrite([&](user_record& record) {
        std::erase_if(record.diversions, is_plain_rule(kind));
        record.diversions.push_back({.type = kind, .target = party_record::of(target)});
        return true;
    });
}

void clear_forward(pbx_user& user, diversion_kind kind) {
    user.rewrite(
        [&](user_record& record) { return std::erase_if(record.diversions, is_plain_rule(kind)); });
}

std::optional<sig_party> find_diversion(const pbx_user& user, diversion_kind kind,
                                        const pbx_connector_api& caller,
                                        const pbx_user* last_diverter) {
    pbx_api& pbx = user.pbx();
    const pbx_user* from = caller.user();
    const bool external = from && from->kind() == user_kind::gateway && !pbx.peers().is_pbx(*from);
    const sig_party calling = party_of(address_seen_by(caller, &user)),
                    diverter = last_diverter ? user_seen_by(*last_diverter, &user) : sig_party();
    for (const diversion_record& rule : user.record().diversions)
        if (rule.type == kind && !rule.target.empty() &&
            rule.condition.holds(bool_value(pbx.booleans(), rule.condition.name)) &&
            rule.applies_to(calling, external) && !rule.exempts(diverter))
            return rule.target.party();
    return std::nullopt;
}

route_result divert(pbx_user& user, pbx_connector_api& caller, diversion_kind kind) {
    call_attempt* attempt = call_attempt::of(caller);
    if (!attempt || !attempt->routed().may_be_diverted())
        return route_result::refused(cause_facility_rejected);
    const std::optional<sig_party> target =
        find_diversion(user, kind, caller, attempt->routed().last_diverter());
    return target ? attempt->divert(user, *target, kind)
                  : route_result::refused(cause_facility_rejected);
}

} // namespace tarv_os
