#include "common/pbx/client/client_display.h"

#include "common/lib/enum_words.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/visible_parties.h"

namespace tarv_os {

const char* call_state_name(call_state state) {
    static constexpr enum_words<call_state> names{nullptr,         "calling",      "incomplete",
                                                  "complete",      "alerting",     "connected",
                                                  "disconnecting", "disconnected", "parked"};
    return names[state];
}

bool shows_remote_party(const pbx_connector_api& leg) {
    return leg.state().has_called_party() || !is_withheld(leg.pbx(), leg.parties().remote.number);
}

static std::string first_name(const text& first, const text& second, const ucs2_text& alias) {
    if (!first.empty())
        return std::string(first);
    return second.empty() ? alias.utf8() : std::string(second);
}

std::string display_name_of(const endpoint_addr& address) {
    return first_name(address.dn, address.cn, address.h323);
}

std::string party_name_of(const endpoint_addr& address) {
    return first_name(address.cn, address.dn, address.h323);
}

} // namespace tarv_os
