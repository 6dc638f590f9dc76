// A user's rules of diversion.
#pragma once

#include "common/pbx/record/user_parts.h"

namespace tarv_os {

class pbx_connector_api;
class pbx_user;

using diversion_kind = diversion_record::kind;

// The reasons of H.450.3. One that is unknown counts as unconditional.
uint16_t diversion_reason(diversion_kind kind);
diversion_kind diversion_kind_of(uint16_t reason);

// His rule of that kind which has no conditions.
std::optional<sig_party> get_forward(const pbx_user& user, diversion_kind kind);
void set_forward(pbx_user& user, diversion_kind kind, const sig_party& target);
void clear_forward(pbx_user& user, diversion_kind kind);

// The target of his first rule of that kind that holds now, for the party of that leg. Whom a rule
// excepts may also send others on to him.
std::optional<sig_party> find_diversion(const pbx_user& user, diversion_kind kind,
                                        const pbx_connector_api& caller, const sig_party& sent_by);
// Follows that rule for a call that rings at him. False leaves it ringing.
bool divert(pbx_user& user, pbx_connector_api& caller, diversion_kind kind);

} // namespace tarv_os
