// The route of a call to its peer.
#pragma once

#include "common/protocol/inet/dns_event.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_protocol.h"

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
    void set_kind(sip_route_kind kind) { kind_ = kind; } // of an incoming call

    // ---- The endpoint of an outgoing call

    // The endpoint that SIG_SETUP refers to. Null for none, or while its host is being looked up.
    sip_client* find_endpoint(context_t reference);
    bool awaits_host() const { return !awaited_aor_.empty(); }
    sip_client& make_awaited_endpoint(const sip_socket_addr& found, const text& host);

    // ---- Alternatives after a refusal. False if there is none.

    bool turn_to_next_proxy();
    bool turn_to_fallback();
    bool count_redirect(); // counts them; false after three
    bool is_redirected() const { return redirects_; }

    // Looks up the host of a redirect before the next INVITE. False if that isn't possible.
    bool await_redirect(const sip_target_uri& target);
    bool has_redirect_to(str::view host); // if true, forgets the redirect
    bool drop_redirect();                 // false if there was none

    // ---- Requests within the dialog

    void follow(const SIPMessage& message, const sip_transaction& came_by); // sets up the dialog
    void follow_move(const SIPMessage& reinvite, const sip_transaction& came_by);
    // True if the peer has sent from that address before, or if the dialog names the address.
    // Requests may come through any proxy of the dialog, or directly.
    bool comes_from(const ip_addr& source) const;
    void set_last_source(const ip_addr& source) { last_source_ = source; }
    // Returns the address that was found, or an unspecified one after a failure. Returns nothing if
    // another query has to follow.
    std::optional<sip_socket_addr> on_lookup_result(const dns_event_query_result& answer,
                                                    const sip_dns_query_context& query);
    void turn_to(const sip_socket_addr& found, const text& host);

    // ---- Our addresses

    ip_addr local_addr(); // of the endpoint, or of the interface if the endpoint has none yet
    ip_addr local_media_addr();

private:
    sip_client* find_direct_endpoint();
    sip_client& make_endpoint(const text& aor, const sip_socket_addr& to, const text& host);
    sip_client& make_direct_endpoint(const text& aor, sip_socket_addr to, const text& host);
    const sip_host* next_usable_proxy(std::span<const sip_host* const> known);
    bool is_gruu(str::view uri) const;
    void aim(str::view first_hop, const sip_transaction& came_by);
    void aim_at(str::view uri);
    bool look_up(const sip_target_uri& target);

    sip_call& call_;
    sip_route_kind kind_ = sip_route_kind::none;
    const unsigned first_proxy_;
    unsigned proxy_retries_ = 0; // the proxy in use comes so many places after the first
    unsigned redirects_ = 0;
    text awaited_aor_;        // of the endpoint whose host is being looked up
    uint16_t named_port_ = 0; // of the host that is being looked up
    text redirected_to_;      // host of a redirect, until the next INVITE is sent
    std::optional<ip_addr> last_source_;
    std::vector<ip_addr> passed_hosts_; // hosts that the peer's request came through
};

} // namespace tarv_os
