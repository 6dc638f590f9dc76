// Random changes to the settings of a running relay. Afterwards its pages, the messages to its
// peers and its calls must be the same as after a fresh start with these settings.
#include "test/unit/rig/disorder.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/relay_rig.h"

#include <regex>
#include <set>

namespace tarv_os {
namespace {

const ip_addr relay_addr = ip_addr::v4(192, 0, 2, 2);

// Removes what differs between two messages with the same meaning.
std::string without_numbers(const std::string& message) {
    static const std::regex numbers(
        "(tag=|branch=|Call-ID: |CSeq: |Content-Length: |o=- )[0-9a-zA-Z]*( [0-9]+)?|:3[0-9]{4}");
    return std::regex_replace(message, numbers, "$1");
}

// A SIP server that accepts registrations with any password, and refuses calls.
struct played_server {
    played_server(memory_network& net, uint8_t host)
        : peer(net.add_host(lib_string("SERVER%u", host).c_str(), ip_addr::v4(192, 0, 2, host))),
          name(lib_string("%u: ", host)) {
        peer.bind_datagrams(5060);
    }

    static std::string header(const std::string& message, const char* name) {
        const size_t at = message.find(lib_string("\r\n%s: ", name));
        return at == message.npos ? "" : message.substr(at, message.find("\r\n", at + 2) - at);
    }
    static const char* status_for(const std::string& request) {
        if (request.starts_with("INVITE"))
            return "SIP/2.0 404 Not Found";
        if (str::contains(request, "REGISTER") && !str::contains(request, "\r\nAuthorization:"))
            return "SIP/2.0 401 Unauthorized\r\nWWW-Authenticate: Digest realm=\"r\", nonce=\"1\"";
        return "SIP/2.0 200 OK";
    }
    void serve() {
        for (const memory_datagram& each : peer.take_datagrams()) {
            const std::string message = each.data.str();
            seen.insert(name + without_numbers(message));
            if (message.starts_with("SIP/") || message.starts_with("ACK"))
                continue;
            std::string answer = status_for(message);
            for (const char* copied : {"Via", "From", "Call-ID", "CSeq", "Contact", "Expires"})
                answer += header(message, copied);
            peer.send_to(each.from,
                         answer + header(message, "To") + ";tag=1\r\nContent-Length: 0\r\n\r\n");
        }
    }

    memory_peer peer;
    const std::string name;
    std::set<std::string> seen;
};

// A relay with a SIP trunk GW1 to one of two servers, an H.323 trunk GW3 to a gatekeeper, and a
// caller behind GW2.
struct relay_with_trunks : h323_rig {
    relay_with_trunks() { kernel.random_step = 1; }

    void use(const std::vector<std::string>& lines, const char* password) {
        const bool same_password = vars.value("GW1", "AUTH") == password;
        for (const char* trunk : {"GW1", "GW3"})
            vars.create(trunk, "AUTH", -1, password, vars_type::password);
        if (!relay)
            relay.emplace(lines, started_relay::start{.voip = "SIP0", .dns = "DNS0"});
        else if (lines != relay->lines() || !same_password)
            relay->update(lines);
    }
    void wait(uint32_t seconds) {
        for (; seconds; --seconds) {
            run_for(ticks_per_second);
            for (played_server& each : servers)
                each.serve();
        }
    }
    void call(played_server& from, uint16_t port, const char* target) {
        ++calls;
        from.peer.send_to(
            {relay_addr, port},
            lib_string(
                "INVITE sip:%s SIP/2.0\r\nVia: SIP/2.0/UDP 192.0.2.16:5060;branch=z9hG4bK%u"
                "\r\nFrom: <sip:7@b.example>;tag=2\r\nTo: <sip:%s>\r\nCall-ID: %u\r\nCSeq: 1 "
                "INVITE\r\nContact: <sip:7@192.0.2.16>\r\nMax-Forwards: 70\r\nContent-Type: "
                "application/sdp\r\n\r\nv=0\r\no=- 1 1 IN IP4 192.0.2.16\r\ns=-\r\nc=IN IP4 "
                "192.0.2.16\r\nt=0 0\r\nm=audio 4000 RTP/AVP 8\r\n",
                target, calls, target, calls));
        wait(5);
    }
    // Returns the pages, the registrations, and all messages of calls in each direction.
    std::string look() {
        constexpr uint32_t longest_registration = 300;
        wait(longest_registration + 100);
        for (played_server& each : servers)
            each.seen.clear();
        wait(longest_registration);
        std::string all = gatekeeper.command("regs");
        for (const char* page : {"regs", "xml-ifs", "xml-routes", "xml-ifs /id GW1"})
            all += relay->command(page) + '\n';
        call(servers[0], 5060, "012@192.0.2.2");
        call(servers[1], 5060, "012@192.0.2.2");
        call(servers[2], 5066, "012@192.0.2.2");
        q931_seen.clear();
        call(servers[2], 5066, "112@192.0.2.2");
        for (const q931_message& each : q931_seen)
            all +=
                lib_string("%u %H %H\n", static_cast<unsigned>(each.type),
                           each.first(q931_ie::called_number), each.first(q931_ie::calling_number));
        for (const played_server& each : servers)
            for (const std::string& message : each.seen)
                all += message;
        return all;
    }

    memory_vars vars;
    memory_host& host = net.add_host("NET", relay_addr);
    std::unique_ptr<module_entity> resolver = start_module<module_entity>(
        "dns", "DNS0", "0 NET /a-name proxy.example /a-addr 192.0.2.14");
    std::unique_ptr<module_entity> sip =
        start_module<module_entity>("sip", "SIP0", "0 NET - - DNS0");
    played_server servers[3] = {{net, 14}, {net, 15}, {net, 16}};
    started_relay gatekeeper{{"gateway GK - /type ep /alias 20:anna,21,112"},
                             {.voip = "A", .name = "R1"}};
    std::optional<started_relay> relay;
    unsigned calls = 0;
};

using trunk_options = std::vector<std::vector<const char*>>;

const trunk_options sip_trunk{
    {"/type gk-ep", "/type gk-ep", "/type gk-gw", "/type gw"},
    {"/addr 192.0.2.14", "/addr 192.0.2.15", "/gk-id c.example /proxy 192.0.2.15"},
    {"", "/proxy 192.0.2.15", "/proxy 192.0.2.14", "/proxy proxy.example:5060"},
    {"/alias 20", "/alias 21", "/alias 20:anna"},
    {"/gk-id a.example", "/gk-id b.example"},
    {"/local-domain a.example", "/local-domain b.example"},
    {"/reg-ttl 60", "/reg-ttl 300"},
    {"/auth-name a", "/auth-name b"},
    {"/pwd *"},
    {"/port 5060", "/port 5070"},
    {"/alt-gk 192.0.2.15", "/alt-gk 192.0.2.14"},
    {"/stun-srv 192.0.2.14", "/stun-srv 192.0.2.15"},
    {"/direct-sig", "/no-early-media", "/sending-complete", "/no-inband-disc", "/no-video"},
    {"/to-uri-option 1", "/from-uri-option 1", "/identity-option 1", "/prack-option 1"},
    {"/cgpn-in 7->8", "/cdpn-in 0->00", "/cdpn-out 1->5", "/cgpn-out 7->9"},
    {"/mask 255.255.255.0", "/coder G711A,20", "/srtp aes128_32 /keying sdes"},
    {"/disabled"}};

const trunk_options h323_trunk{
    {"/type gk-ep", "/type gk-ep", "/type gk-gw", "/type gw"},
    {"/addr 192.0.2.1", "/addr 192.0.2.9 /alt-gk 192.0.2.1", "/addr 192.0.2.1:1720"},
    {"/alias 20", "/alias 20", "/alias 21", "/alias 20:anna", "/alias 21,112"},
    {"/prot TH323"},
    {"/gk-id R1", "/gk-id b.example"},
    {"/pwd *"},
    {"/port 1720", "/port 1725"},
    {"/stun-srv 192.0.2.14", "/stun-srv 192.0.2.15"},
    {"/suppress-fty", "/suppress-hlc", "/no-faststart", "/no-h245-tunneling"},
    {"/cgpn-in 7->8", "/cdpn-in 0->00", "/cdpn-out 1->5", "/cgpn-out 7->9"},
    {"/disabled"}};

class changed_relay : public chance {
public:
    explicit changed_relay(unsigned seed) : chance(seed * 48271) {
        for (int i = 0; i < 60; ++i)
            change_option();
    }
    void step() {
        change_option();
        lines_ = {"gateway GW1 - /prot SIP",
                  "gateway GW2 - /prot SIP /addr 192.0.2.16 /port 5066",
                  "relay_voip VOIP B",
                  "gateway GW3 - /prot H323",
                  lib_string("route RT0 /from GW2 /to GW1 0->%s /to GW3 1->1", pick({"", "9"})),
                  "route RT1 /from GW1 /to GW2 ->"};
        for (const auto& [place, option] : sip_)
            (lines_[0] += ' ') += option;
        for (const auto& [place, option] : h323_)
            (lines_[3] += ' ') += option;
        if (one_in(8))
            password_ = pick({"a", "b"});
        rig_->use(lines_, password_);
        if (one_in(6))
            rig_->relay->command("submit-maps /save OK /id GW1 /in 0 /out 5 /map /cdpn-out");
        rig_->wait(below(20));
        lines_ = rig_->relay->lines();
    }
    void wind_up() {
        const std::string changed = rig_->look();
        rig_.reset();
        rig_.emplace().use(lines_, password_);
        EXPECT_EQ(changed, rig_->look()) << lines_[0] << '\n' << lines_[3];
    }

private:
    // The first three options are always chosen.
    void change_option() {
        const bool of_sip = one_in(2);
        const trunk_options& all = of_sip ? sip_trunk : h323_trunk;
        const size_t which = below(all.size());
        (of_sip ? sip_ : h323_)[which] = which > 2 && !one_in(3) ? "" : one_of(all[which]);
    }

    std::optional<relay_with_trunks> rig_{std::in_place};
    std::map<size_t, const char*> sip_{{0, "/type gk-ep"}, {1, "/addr 192.0.2.14"}},
        h323_{{0, "/type gk-ep"}, {1, "/addr 192.0.2.1"}, {2, "/alias 20"}};
    const char* password_ = "a";
    std::vector<std::string> lines_;
};

TEST(relay_changes, a_changed_relay_is_as_after_a_fresh_start) {
    play_at_random<changed_relay>(40, 3, {});
}

TEST(relay_changes, a_caller_may_try_again_after_a_trunk_has_been_replaced) {
    relay_with_trunks rig;
    const std::string trunk = "gateway GW1 - /prot SIP /type gk-ep /addr 192.0.2.14 /port 5070 ";
    rig.use({trunk + "/alias 20"}, "a");
    rig.wait(5);
    rig.relay->update({trunk + "/alias 21"});
    run_for(1);
    rig.call(rig.servers[0], 5070, "20@192.0.2.2:5070;transport=UDP");
    EXPECT_TRUE(std::ranges::any_of(rig.servers[0].seen, [](const std::string& message) {
        return str::contains(message, "SIP/2.0 503 ");
    }));
}

} // namespace
} // namespace tarv_os
