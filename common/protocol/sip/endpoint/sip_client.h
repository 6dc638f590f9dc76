// A remote SIP endpoint. It handles all messages of its peer. Its functions are defined in
// endpoint/, session/ and service/; comments name the file.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/inet/dns_event.h"
#include "common/protocol/sip/endpoint/sip_admission.h"
#include "common/protocol/sip/endpoint/sip_client_calls.h"
#include "common/protocol/sip/endpoint/sip_peer_subscriptions.h"
#include "common/protocol/sip/endpoint/sip_peer_traits.h"
#include "common/protocol/sip/endpoint/sip_registration.h"
#include "common/protocol/sip/provider/sip_dns.h"
#include "common/protocol/sip/provider/sip_port.h"
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transaction/sip_tas.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

struct sip_dns_query_context;

// One way to reach an address of record: a registered contact, or a peer that isn't registered and
// only exists during its calls. The endpoint belongs to its port, and owns its subscriptions and
// transactions.
class sip_client final : public serial, public sip_transaction_user, public sip_dns_asker {
public:
    MEM_CLASS(sip_client, "sip_client")

    enum class state_id : uint8_t { idle, registering, registered };

    sip_client(sip_port& port, const sip_new_client& peer);
    ~sip_client() override;

    static unsigned count(); // number of endpoints in the process, except those that have ended
    // Additional seconds for refresh intervals. They grow with the number of endpoints, to limit
    // the load.
    static uint32_t load_allowance();

    // ---- Lifetime: endpoint/sip_client.cpp

    void serial_timeout(context_t timer) override;
    void update(); // call this when trace switches have changed
    void dns_result(const dns_event_query_result& answer,
                    const sip_dns_query_context& query) override;
    bool awaits_dns() const override { return !ended_; }

    // Ends the endpoint with its calls and subscriptions. The object exists until the current
    // handler has returned. If you continue to use it, check ended() first.
    void unregister();
    void unregister_if_unused(); // ends the endpoint if it is neither registered nor in a call
    bool ended() const { return ended_; }
    state_id state() const { return state_; }
    bool registered() const { return state_ == state_id::registered; }

    // Looks up the addresses of a host. The result goes to the handler of the waiting request.
    // Returns false if there will be no result.
    bool look_up(str::view host, sip_server_transaction& waiting, uint16_t port = 0);
    void expire_soon(); // ends an unregistered endpoint later, unless it gets a call
    // Expires at the end of the endpoint's registration, or of an unregistered endpoint's lifetime.
    sys_timer& expiry_timer() { return expiry_timer_; }

    // ---- Parts

    void serve_at(sip_signaling* interface);

    // ---- Address: endpoint/sip_client.cpp

    sip_port& port() const { return static_cast<sip_port&>(*transport); }
    // Sets the destination of requests. Port 0 stands for the default port. Also finds our local
    // address towards the peer: from the interface's registration, if there is one, or from the IP
    // stack.
    void set_addr_port(const sip_socket_addr& to, const text& name = {});
    const sip_socket_addr& remote() const { return remote_; }
    const sip_socket_addr& local() const { return local_; }
    bool matches_addr(const sip_socket_addr& named) const; // port 0 matches any port
    sip_destination destination() const;
    sip_tac& new_request(); // creates a transaction with the next CSeq number
    void keep_connection(tsip_conn_ref to_peer) { connection_ = to_peer; }

    std::string get_user_agent() override;
    std::string get_local_addr_text() override;
    uint16_t get_local_port() override { return local_.port; }
    tsip_conn_ref get_connection() override { return connection_; }

    // Traces what a function does for this endpoint: "sip_client::recv_bye(SIP-CLIENT.0) ...".
    template <class... Values>
    void note_function(const char* function, format_for<Values...> what,
                       const Values&... values) const {
        if (note)
            note("sip_client::%s(%s.%u) %s", function, name(), level(),
                 lib_string(what, values...));
    }
    void note_function(const char* function) const { note_function(function, "..."); }

    trace_switch note; // enabled by "/dbg-trace"
    sip_provider& provider;
    const text aor;
    const text domain;          // domain of the AOR; also the realm of challenges
    const uint64_t rank;        // increases with each new endpoint
    const uint16_t source_port; // source port of the request that created the endpoint
    const text remote_cert_name;
    bool behind_nat; // the phone is reached at the address and port from which it sends
    // Null until an interface has been assigned.
    const serial_ptr<sip_signaling>& sig_app = sig_app_;
    sip_peer_traits peer;

    sip_client_calls calls{*this};
    sip_peer_subscriptions subscriptions{*this};
    sip_registration registration{*this};
    sip_admission admission{*this};

private:
    friend class sip_registration; // changes the state of the endpoint
    friend class sip_endpoints;    // adds the endpoint to its indexes

    // Must differ from the contexts of subscription timers.
    static constexpr context_t expiry_timer_id = 0;

    // ---- Callbacks of its transactions. The comments name the files that define them.

    // endpoint/sip_client.cpp, sip_register.cpp
    void recv_options(sip_tas& tas, SIPMessage& request) override;
    void recv_register(sip_tas& tas, SIPMessage& request) override;
    // session/sip_invite.cpp, sip_modification.cpp, sip_refer.cpp, sip_info.cpp
    void recv_invite(sip_tas_invite& tas, SIPMessage& invite) override;
    void recv_update(sip_tas& tas, SIPMessage& request) override;
    void recv_refer(sip_tas& tas, SIPMessage& request) override;
    void recv_info(sip_tas& tas, SIPMessage& request) override;
    // session/sip_incoming.cpp
    bool accepts_ack(const sip_tas_invite& tas, const SIPMessage& ack) override;
    void recv_ack(sip_tas_invite& tas, SIPMessage& ack) override;
    void recv_prack(sip_tas& tas, SIPMessage& request) override;
    void recv_cancel(sip_tas& tas, SIPMessage& request) override;
    void recv_bye(sip_tas& tas, SIPMessage& request) override;
    // session/sip_outgoing.cpp
    void recv_provisional(sip_tac_invite& tac, SIPMessage& response) override;
    void recv_connect(sip_tac_invite& tac, SIPMessage& response) override;
    // session/sip_rejection.cpp
    void recv_reject(sip_tac_invite& tac, SIPMessage& response) override;
    void recv_timeout(sip_transaction& transaction, SIPMessage& request, bool proceeding) override;
    // session/sip_final_response.cpp
    void recv_response(sip_tac& tac, SIPMessage& response) override;
    // service/sip_messaging.cpp, sip_subscribe.cpp, sip_remote_control.cpp
    void recv_message(sip_tas& tas, SIPMessage& request) override;
    void recv_subscribe(sip_tas& tas, SIPMessage& request) override;
    void recv_cisco_remotecc(sip_tas& tas, SIPMessage& request);
    // service/sip_notify.cpp
    void recv_notify(sip_tas& tas, SIPMessage& request) override;
    void recv_publish(sip_tas& tas, SIPMessage& request) override;

    // ---- endpoint/sip_client.cpp

    void set_state(state_id next);
    void end_life();

    sys_timer expiry_timer_{*this, expiry_timer_id};
    sip_endpoints::index_entries index_entries_;
    state_id state_ = state_id::idle;
    bool ended_ = false;
    sip_socket_addr remote_, local_;
    text host_name_;
    tsip_conn_ref connection_;
    serial_ptr<sip_signaling> sig_app_;
};

} // namespace tarv_os
