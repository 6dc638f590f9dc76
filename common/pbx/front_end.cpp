#include "common/pbx/front_end.h"

#include "common/lib/document/xml_body.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/module/dyn_instances.h"
#include "common/pbx/module/pbx_settings.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"

namespace tarv_os {

bool note_front_end(modular& owner, arguments args) {
    pbx_api* pbx = modular_to_api(&owner);
    if (pbx && !pbx->settings().is_dyn_instance)
        pbx->instances().cmd(args);
    return pbx;
}

// ---- Users

std::string login_password(const pbx_user& user) {
    const std::optional<stored_password>& stored = user.record().password;
    return stored ? user.pbx().secrets().decipher(*stored).value_or("") : "";
}

static std::optional<pbx_address> usable(pbx_address address) {
    if (ip_addr_is_any(address.addr) || address.path.empty())
        return std::nullopt;
    return address;
}

// The PBX of his location.
static std::optional<pbx_address> home_pbx(const pbx_user& user) {
    const peer_systems& peers = user.pbx().peers();
    const pbx_user* object = peers.resolve_object(user);
    return object ? usable(peers.serving_address(*object)) : std::nullopt;
}

login_place::login_place(const pbx_user& user) : elsewhere_(home_pbx(user)) {
    pbx_api& pbx = user.pbx();
    if (elsewhere_)
        return;
    for_other_location_ = !pbx.numbers().is_local(user.location());
    for_active_pbx_ = !for_other_location_ && pbx.peers().standby_active();
    if (!for_other_location_ && pbx.peers().master_registered())
        elsewhere_ =
            usable({.addr = pbx.peers().master_address(), .path = pbx.module().instance_name()});
}

bool login_place::is_over(const pbx_user& user) const {
    return (for_active_pbx_ && !user.pbx().peers().standby_active()) ||
           (for_other_location_ && home_pbx(user));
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

// ---- Calls

const char* call_state_name(call_state state) {
    constexpr const char* names[] = {nullptr,         "calling",      "incomplete",
                                     "complete",      "alerting",     "connected",
                                     "disconnecting", "disconnected", "parked"};
    return names[static_cast<size_t>(state)];
}

bool shows_remote_party(const pbx_connector_api& leg) {
    return !leg.state().to_endpoint() || !leg.parties().remote.number.is_restricted() ||
           leg.pbx().settings().int_no_clir;
}

// ---- Texts from outside

std::string sound_xml(std::string_view text) {
    const xml_body_reader document(text);
    return document.root().source();
}

} // namespace tarv_os
