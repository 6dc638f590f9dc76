// How clients show calls and their parties.
#pragma once

#include "common/voip/endpoint_addr.h"

namespace tarv_os {

class pbx_connector_api;
enum class call_state : uint8_t;

// "alerting"; null for a call that isn't to be shown yet.
const char* call_state_name(call_state state);
// False while the user may not know who calls him.
bool shows_remote_party(const pbx_connector_api& leg);

// The display name, else the cn, else the alias; may be empty.
std::string display_name_of(const endpoint_addr& address);
// How calls name a party: the cn goes first.
std::string party_name_of(const endpoint_addr& address);

} // namespace tarv_os
