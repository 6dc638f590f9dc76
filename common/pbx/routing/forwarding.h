// A user's diversion rules.
#pragma once

#include "common/pbx/record/user_parts.h"

namespace tarv_os {

class pbx_connector_api;
class pbx_user;
struct route_result;

using diversion_kind = diversion_record::kind;

uint16_t reason_of(diversion_kind kind);           // one of diversion_reason
diversion_kind diversion_kind_of(uint16_t reason); // an unknown reason counts as unconditional

// Target of the user's rule of that kind, if the rule has no conditions.
std::optional<sig_party> get_forward(const pbx_user& user, diversion_kind kind);
void set_forward(pbx_user& user, diversion_kind kind, const sig_party& target);
void clear_forward(pbx_user& user, diversion_kind kind);

// Target of the user's first rule of that kind that currently applies to the party at that leg. A
// rule doesn't apply to calls that were last diverted by a user whom it exempts. Rules have numbers
// as their user dials them.
std::optional<sig_party> find_diversion(const pbx_user& user, diversion_kind kind,
                                        const pbx_connector_api& caller,
                                        const pbx_user* last_diverter);
// Diverts a call that rings at the user, if the user has a rule of that kind for it. Otherwise the
// call keeps ringing.
route_result divert(pbx_user& user, pbx_connector_api& caller, diversion_kind kind);

} // namespace tarv_os
