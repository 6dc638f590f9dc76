// An interface that registers as "anna@example.com" at the peer of the rig.
#pragma once

#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "test/unit/protocol/sip/sip_rig.h"

namespace tarv_os {

class sip_registrant : public sip_rig {
public:
    static constexpr ip_addr primary = ip_addr::v4(10, 0, 0, 9);
    static constexpr ip_addr secondary = ip_addr::v4(10, 0, 0, 8);

    explicit sip_registrant(const std::string& options = {},
                            sip_protocol protocol = sip_protocol::udp)
        : sip_rig(options, protocol) {
        peer.contact.clear();
        alias_list_put_h323(config.alias, "anna");
        config.key = provider().protect_password("secret");
    }

    signaling_config config{.addr = primary, .voip_type = as_endpoint, .gk_id = "example.com"};
    sip_signaling* line = nullptr;

    void create() { line = static_cast<sip_signaling*>(&add_interface(config)); }
    void start() { // returns just before the first REGISTER
        if (!line)
            create();
        pass(ticks_per_second + 1);
    }
    void start_registered(const std::string& headers = {}) {
        start();
        grant(120, headers);
        std::ignore = sent();
        user.forget();
    }

    // Answers the last request that the stack has sent to this server.
    void answer(unsigned code, const std::string& headers = {}, const ip_addr& server = primary,
                const std::string& method = "REGISTER") {
        const sip_sent request = last_to(server, method);
        peer.addr = request.to;
        receive(peer.response(request, code, {headers}), line->port()->local_port());
    }
    void grant(unsigned seconds, const std::string& headers = {}, const ip_addr& server = primary) {
        const std::string contact = last_to(server, "REGISTER").header("Contact");
        answer(200,
               lib_string("Contact: %s>;expires=%u\r\n%s", contact.substr(0, contact.find('>')),
                          seconds, headers),
               server);
    }
    sip_sent last_to(const ip_addr& server, const std::string& method) {
        last(method);
        for (auto at = messages.rbegin(); at != messages.rend(); ++at)
            if (at->kind() == method && at->to.addr == server)
                return *at;
        throw std::logic_error(lib_string("no %s went to %a", method, server));
    }

    unsigned wait_for_message(unsigned limit = 4000) { // returns the seconds until then
        unsigned seconds = 0;
        for (sent(); seconds < limit && sent().empty(); ++seconds)
            pass(ticks_per_second);
        return seconds;
    }
    std::string registration_news() { // changes since the last call, as "up 10.0.0.9, down 0x1"
        std::string news;
        for (const event& e : user.events) {
            news += news.empty() ? "" : ", ";
            if (const auto* up = e.as<ras_event_registration_up>())
                news += lib_string("up %a", up->addr);
            else if (const auto* down = e.as<ras_event_registration_down>())
                news += lib_string("down 0x%x", down->reason);
            else
                news += e.type()->name;
            if (const auto* down = e.as<ras_event_registration_down>())
                down_info = down->info.str();
        }
        user.forget();
        return news;
    }
    // Info in the last RAS_REGISTRATION_DOWN that registration_news() has found.
    std::string down_info;
};

} // namespace tarv_os
