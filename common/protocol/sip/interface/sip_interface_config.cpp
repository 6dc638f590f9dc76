#include "common/protocol/sip/interface/sip_interface_config.h"

#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/provider/sip_aliases.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

static constexpr size_t longest_authorization_name = 255;

bool sip_asks_for_federation(const sip_provider& provider, const signaling_config& config) {
    constexpr uint64_t either =
        option_bits(sip_option::closed_federation, sip_option::open_federation);
    return sip_voip_type{config.voip_type} == sip_voip_type::gateway && provider.is_tls() &&
           (config.options & either);
}

sip_interface_config::sip_interface_config(const sip_provider& provider,
                                           const signaling_config& given)
    : voip_type{given.voip_type}, options(given.options),
      federation(sip_asks_for_federation(provider, given)),
      listen_port(given.port || registers() ? given.port : provider.default_port()),
      domain(given.gk_id), aliases(given.alias ? given.alias : packet::empty_packet()),
      authorization_name(given.authorization_name),
      account{.user = str::copy(given.authorization_name, longest_authorization_name),
              .password = sip_password::from_protected(given.key)},
      addr(given.addr), mask(given.mask), alt_addr(given.alt_gk) {}

// The name or number under which an interface registers.
static std::string registered_user(const packet& aliases) {
    const std::string name = str::ucs2_to_utf8(sip_alias_first_name(aliases));
    return name.empty() ? sip_alias_first_number(aliases) : name;
}

void sip_interface_config::find_names(const sip_settings& settings) {
    if (!registers())
        return;
    user = registered_user(aliases);
    if (user.empty()) {
        user = kernel::get_serial_number();
        alias_list_put_h323(aliases, user);
    }
    if (settings.epid || settings.microsoft_stuff)
        endpoint_id = lib_string("%.*H", 6, byte_view(kernel::get_mac()));
    if (account.user.empty())
        account.user = str::copy(user, longest_authorization_name);
}

bool sip_interface_fits(const sip_signaling& existing, const signaling_config& wanted) {
    const sip_interface_config& config = existing.config;
    existing.note("sip_signaling::compare_config(%s.%u) ...", existing.name(), existing.level());
    existing.note("sip_signaling::compare_config(%s.%u) Checking addr=%a mask=%a addr2=%a ...",
                  existing.name(), existing.level(), wanted.addr, wanted.mask, wanted.alt_gk);
    if (wanted.addr != config.addr || wanted.mask != config.mask ||
        wanted.alt_gk != config.alt_addr)
        return false;

    existing.note("sip_signaling::compare_config(%s.%u) Checking domain=%s config.domain=%s...",
                  existing.name(), existing.level(), wanted.gk_id, config.domain);
    if (wanted.gk_id != config.domain ||
        sip_asks_for_federation(existing.provider, wanted) != config.federation)
        return false;

    existing.note("sip_signaling::compare_config(%s.%u) Checking alias list 0x%X and 0x%X ...",
                  existing.name(), existing.level(), wanted.alias.length(),
                  config.aliases.length());
    if (wanted.alias.empty() ? !config.aliases.empty()
                             : !sip_alias_list_covers(wanted.alias, config.aliases))
        return false;
    if (config.registers() && registered_user(wanted.alias) != config.user)
        return false;

    existing.note("sip_signaling::compare_config(%s.%u) Checking auth key ...", existing.name(),
                  existing.level());
    return wanted.authorization_name.view() == config.authorization_name.view() &&
           sip_password::from_protected(wanted.key) == config.account.password;
}

} // namespace tarv_os
