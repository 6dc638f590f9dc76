// How clients show calls and their parties.
#pragma once

#include "common/voip/endpoint_addr.h"

namespace tarv_os {

class pbx_connector_api;
enum class call_state : uint8_t;

// For example "alerting"; null for a call that isn't shown yet.
const char* call_state_name(call_state state);
// False if the caller's number is withheld from the user.
bool shows_remote_party(const pbx_connector_api& leg);

// The name to show for an address: the first that exists of display name, cn and H.323 name.
std::string display_name_of(const endpoint_addr& address);
// The name to show for the party of a call: the first that exists of cn, display name and H.323
// name.
std::string party_name_of(const endpoint_addr& address);

} // namespace tarv_os
