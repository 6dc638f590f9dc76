// The gatekeeper of an H.323 module, and the map of this folder. It serves all gatekeeper users
// (h323_gk_user), which decide on registrations. Its parts keep the data:
//
//     client_table      the known endpoints (h323_ras_client), and how to find them
//     user_questions    requests that users haven't decided yet
//     endpoint_calls    services for calls with the endpoints
//     ras_sockets       sending of messages
#pragma once

#include "common/lib/crypto/replay_guard.h"
#include "common/protocol/h323/gatekeeper/endpoint_calls.h"
#include "common/protocol/h323/gatekeeper/ras_sockets.h"
#include "common/protocol/h323/gatekeeper/user_questions.h"

#include <deque>

namespace tarv_os {

// Owned by the H.323 module, which creates it when the first user starts.
class h323_ras final : public serial {
public:
    MEM_CLASS(h323_ras, "h323_ras")

    explicit h323_ras(h323& provider);

    void receive(const packet& octets, const ras_path& path);
    void unregister_all();
    void set_trace(bool on);

    void connection_closed(context_t connection);
    void send_vendor_data(const serial& whose, ras_event_tarvelonics_data& e);
    // Notifies the client's owner. Deletes the client, unless a gatekeeper user still has to decide
    // on one of its requests.
    void release(h323_ras_client& client);

    // Gatekeeper users are asked in the order in which they were added. add_user() returns the
    // user's place in this order. choose_user() returns the next user after a place that serves the
    // identifier, or the next user of all if the identifier is empty. If a user refuses, the search
    // continues after its place.
    uint64_t add_user(h323_gk_user& user);
    void remove_user(uint64_t place) { users_.erase(place); }
    h323_gk_user* choose_user(std::u16string_view wanted, uint64_t after = 0) const;

    h323& provider() const { return provider_; }
    ras_sockets& sockets() { return sockets_; }
    client_table& clients() { return clients_; }
    endpoint_calls& calls() { return calls_; }
    user_questions& questions() { return questions_; }

private:
    void serial_event(serial* sender, event& e) override;
    void serial_timeoutx(p_timer& timer, context_t context) override;

    struct received {
        const ras_message& message;
        const ras_path& path;
    };
    h323_ras_client* find_client(std::u16string_view identifier, const received& in);

    // Defined in registration.cpp.
    void on(const ras::gatekeeper_request& grq, const received& in);
    void on(const ras::registration_request& rrq, const received& in);
    void on(const ras::unregistration_request& urq, const received& in);
    void on(const ras::unregistration_confirm&, const received& in);
    void keep_alive(const ras::registration_request& rrq, const received& in);
    void register_again(h323_ras_client& known, const client_request& request, const received& in);
    void check_and_offer(h323_ras_client& client, bool feature_missing, const received& in);
    void refuse(h323_ras_client& client, const received& in, const char* why,
                const client_refusal& refusal);
    std::optional<replay_guard::shown> proof_of(const h323_ras_client& client, const received& in);

    void on(const ras::admission_request& arq, const received& in);
    void on(const ras::bandwidth_request& brq, const received& in);
    void on(const ras::disengage_request& drq, const received& in);
    void on(const ras::info_response& irr, const received& in);
    void on(const ras::vendor_message& message, const received& in);
    void on(const auto& /*what only an endpoint takes*/, const received&) {}

    h323& provider_;
    ras_sockets sockets_{*this, provider_};
    std::map<uint64_t, serial_ptr<h323_gk_user>> users_; // by place; the oldest user is first
    uint64_t last_place_ = 0;
    user_questions questions_;
    // Numbers of the clients discovered most recently, oldest first.
    std::deque<context_t> discoveries_;
    client_table clients_{*this};
    replay_guard registration_proofs_, admission_proofs_;
    endpoint_calls calls_{provider_, clients_};
};

} // namespace tarv_os
