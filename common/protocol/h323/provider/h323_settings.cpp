#include "common/protocol/h323/provider/h323_settings.h"

#include "common/protocol/h323/provider/h323_options.h"

namespace tarv_os {

h323_settings::h323_settings(const signaling_config& config)
    : type(config.voip_type), options(config.options), address(config.addr), mask(config.mask),
      alt_address(config.alt_gk), local_port(config.port),
      gatekeeper_id(ucs2_text::from_utf8(config.gk_id)), aliases(config.alias),
      key(byte_view(config.key)),
      same_vendor(type == voip_type::gateway && ip_addr_is_loopback(address)),
      policy(has(voip_option::ras_over_h225) ? connection_policy::keep : connection_policy::close),
      terminal_type(type == voip_type::reg_endpoint ? 50 : 60) {}

// A signaling that listens on a non-default port is never reused.
bool h323_settings::same_interface(const h323_settings& other) const {
    constexpr uint64_t transport = voip_option::ras_over_h225 | voip_option::h225_tls;
    const bool usual_port =
        !local_port || (type == voip_type::gateway && local_port == h323_call_port);
    return type == other.type && address == other.address && mask == other.mask &&
           alt_address == other.alt_address && gatekeeper_id == other.gatekeeper_id &&
           !aliases == !other.aliases && aliases.equal(other.aliases) && key == other.key &&
           local_port == other.local_port && usual_port &&
           (!registers() || (options & transport) == (other.options & transport));
}

void h323_settings::tune(const signaling_tuning& how) {
    constexpr uint32_t user_flags = ras_feature::first_user_flag | ras_feature::second_user_flag;
    if (how.signaling_address)
        public_address =
            ip_addr_is_any(*how.signaling_address) ? std::nullopt : how.signaling_address;
    fix = how.fix.value_or(fix);
    product = how.product.value_or(product);
    peer_port = how.remote_port.value_or(peer_port);
    policy = how.connections.value_or(policy);
    terminal_type = how.terminal_type.value_or(terminal_type);
    round_trip_delay |= how.round_trip_delay;
    registration_delay = how.registration_delay.value_or(registration_delay);
    features |= (how.allow_tls ? +ras_feature::tls : 0) |
                (how.enciphered_data ? +ras_feature::enciphered_data : 0);
    if (how.user_flags)
        features = (features & ~user_flags) |
                   (*how.user_flags * ras_feature::first_user_flag & user_flags);
}

std::optional<des_block> h323_settings::h235_key() const {
    return has(voip_option::h235_srtp) ? std::optional(media_key) : std::nullopt;
}

endpoint_description h323_settings::describe_endpoint() const {
    return {type != voip_type::reg_endpoint, vendor_description::own(product.or_null())};
}

} // namespace tarv_os
