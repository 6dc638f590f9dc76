// The route of a call to its peer.
#pragma once

#include "common/protocol/inet/dns_event.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_protocol.h"
#include "common/voip/cause.h"

#include <span>
#include <vector>

namespace tarv_os {

class sip_host;
struct sip_dns_query_context;
struct sip_target_uri;

// The kind of peer, for calls in either direction.
enum class sip_route_kind : uint8_t {
    none,
    registered_client, // an endpoint that is registered here
    direct,            // a peer or proxy without registration
    registrar,         // the server at which the interface is registered
};

class sip_call_route {
public:
    explicit sip_call_route(sip_call& call);

    sip_route_kind kind() const { return kind_; }
    // Sets the kind of peer of an incoming call.
    void set_kind(sip_route_kind kind) { kind_ = kind; }

    // ---- The endpoint of an outgoing call

    // Returns the endpoint that a SIG_SETUP refers to. Null if there is none, or while its host is
    // being looked up.
    sip_client* find_endpoint(context_t reference);
    bool awaits_host() const { return !awaited_aor_.empty(); }
    // Cause for releasing a call without endpoint. The relay calls over another line only if this
    // one is down, not if the number is wrong.
    uint8_t failure() const { return failure_; }
    sip_client& make_awaited_endpoint(const sip_socket_addr& found, const text& host);

    // ---- Alternatives after a refusal. False if there is none.

    bool switch_to_next_proxy();
    bool switch_to_fallback();
    bool count_redirect(); // returns false if the call was already redirected three times
    bool is_redirected() const { return redirects_; }

    // Looks up the host of a redirect before the next INVITE. Returns false if no lookup is
    // possible.
    bool await_redirect(const sip_target_uri& target);
    bool awaits_redirect() const { return !redirected_to_.empty(); }
    // Ends the lookup for a redirect. Returns false if the call wasn't redirected to this host.
    bool take_redirect_to(str::view host);

    // ---- Requests within the dialog

    // Takes the route of the dialog from this message.
    void follow(const SIPMessage& message, const sip_transaction& came_by);
    // The peer has sent a re-INVITE, and may have moved to another address. An UPDATE isn't
    // followed: it needs no password, and so could divert the calls of a phone.
    void follow_move(const SIPMessage& reinvite, const sip_transaction& came_by);
    // True if the peer has sent from that address before, or if the dialog names the address.
    // Requests may come through any proxy of the dialog, or directly.
    bool comes_from(const ip_addr& source) const;
    void set_last_source(const ip_addr& source) { last_source_ = source; }
    // Returns the address that was found, or an unspecified one after a failure. Returns nothing if
    // another query has to follow.
    std::optional<sip_socket_addr> on_lookup_result(const dns_event_query_result& answer,
                                                    const sip_dns_query_context& query);
    void switch_to(const sip_socket_addr& found, const text& host);

    // ---- Our addresses

    ip_addr local_addr(); // our address towards the endpoint
    ip_addr local_media_addr();

private:
    struct proxy_addr {
        const sip_host* host = nullptr;
        sip_socket_addr addr;
        bool failed = false;
    };

    std::vector<proxy_addr> proxy_addrs() const; // in the order in which this call tries them
    sip_client* make_endpoint_at_next(const std::vector<proxy_addr>& proxies, const text& aor);
    sip_client* find_direct_endpoint();
    sip_client& make_endpoint(const text& aor, const sip_socket_addr& to, const text& host);
    sip_client& make_direct_endpoint(const text& aor, sip_socket_addr to, const text& host);
    bool is_gruu(str::view uri) const;
    void send_to_first_hop(str::view first_hop, const sip_transaction& came_by);
    void send_to_uri(str::view uri);
    bool look_up(const sip_target_uri& target);

    sip_call& call_;
    sip_route_kind kind_ = sip_route_kind::none;
    uint8_t failure_ = cause_invalid_number;
    const unsigned first_proxy_;
    unsigned proxy_retries_ = 0; // position of the address in use in proxy_addrs()
    unsigned redirects_ = 0;
    text awaited_aor_;        // address of record of the endpoint whose host is being looked up
    uint16_t named_port_ = 0; // the port for the host that is being looked up
    text redirected_to_;      // host of a redirect that is being looked up
    std::optional<ip_addr> last_source_;
    std::vector<ip_addr> passed_hosts_; // hosts that the peer's request came through
};

} // namespace tarv_os
