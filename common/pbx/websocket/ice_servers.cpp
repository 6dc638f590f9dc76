#include "common/pbx/websocket/ice_servers.h"

#include "common/lib/str.h"

namespace tarv_os {

static std::string stun_url(std::string_view host, std::string_view behind_host) {
    const uint32_t port =
        behind_host.empty() ? 0 : str::to_decimal(behind_host.substr(1)).value_or(0);
    return port ? lib_string("stun:%s:%u", host, port) : lib_string("stun:%s", host);
}

// Empty if the server isn't given by its address.
static std::string stun_url_of_address(std::string_view server) {
    const str::ip_text read = str::to_ip(server);
    const std::string_view rest = server.substr(read ? read.end : 0);
    return read && (rest.empty() || rest.starts_with(':'))
               ? stun_url(lib_string("%#a", read.address), rest)
               : "";
}

static std::string stun_url_of_name(std::string_view server) {
    const std::string_view name = server.substr(0, server.find(':'));
    return name.empty() ? "" : stun_url(name, server.substr(name.size()));
}

void add_ice_servers(json_io& document, json_io::index parent, std::string_view setting) {
    std::string_view left = setting;
    const std::string_view first = str::trim(str::take_until(left, ","));
    const std::string_view second = str::trim(left);
    std::vector<std::string> urls{stun_url_of_address(first), stun_url_of_address(second)};
    if (urls.front().empty())
        urls = {stun_url_of_name(first)};
    std::erase(urls, "");
    if (urls.empty())
        return;
    const json_io::index servers = document.add_array(parent, "iceServers");
    const json_io::index server = document.add_object(servers, nullptr);
    const json_io::index list = document.add_array(server, "urls");
    for (const std::string& url : urls)
        document.add_string(list, nullptr, url);
    document.add_string(server, "url", urls.front());
}

} // namespace tarv_os
