#include "common/media/rtp/stun_server.h"

namespace tarv_os {

static uint16_t stun_port(std::string_view after_host) {
    constexpr uint16_t default_port = 3478;
    const auto port =
        static_cast<uint16_t>(after_host.empty() ? 0 : str::to_unsigned(after_host.substr(1)));
    return port ? port : default_port;
}

static std::optional<media_port> stun_literal(std::string_view server) {
    const str::ip_text read = str::to_ip(server);
    const std::string_view rest = server.substr(read ? read.end : 0);
    if (!read || !(rest.empty() || rest.starts_with(':')))
        return {};
    return media_port{read.address, stun_port(rest)};
}

stun_servers stun_servers::parse(str::view setting) {
    const std::string_view first = str::trim(str::take_until(setting, ","));
    const std::string_view second = str::trim(setting);
    if (const std::optional<media_port> main = stun_literal(first))
        return {.servers = {*main, stun_literal(second).value_or(media_port{})}};
    const std::string_view name = first.substr(0, first.find(':'));
    if (name.empty())
        return {};
    return {.servers = {media_port{.port = stun_port(first.substr(name.size()))}},
            .host_name = name};
}

} // namespace tarv_os
