// The gatekeeper of an H.323 module. It serves all gatekeeper users, which decide who may register.
#pragma once

#include "common/protocol/h323/gatekeeper/admission_ring.h"
#include "common/protocol/h323/gatekeeper/client_table.h"
#include "common/protocol/h323/gatekeeper/ras_sockets.h"

namespace tarv_os {

// What a call must know of a registered endpoint at its other end.
struct gk_peer {
    context_t reference = 0;
    bool own_make = false;
    uint8_t version = 0;
    h235_credentials credentials;
    transport_address address;
    bool tls = false;
    h323_socket* connection = nullptr; // the one that its calls take, if it has one
};

// Its module owns it from the start of the first user on.
class h323_ras final : public serial {
public:
    MEM_CLASS(h323_ras, "h323_ras")

    explicit h323_ras(h323& provider);

    void receive(const packet& octets, const ras_path& path);
    void unregister_all();
    void set_trace(bool on);

    // ---- For its users and clients

    h323& provider() const { return provider_; }
    client_table& clients() { return clients_; }
    void add_user(h323_gk_user& user);
    void remove_user(h323_gk_user& user);
    // The first that serves the identifier, or any for none; the search goes on behind one that has
    // refused.
    h323_gk_user* choose_user(std::u16string_view wanted, const h323_gk_user* behind) const;
    context_t next_request_handle() { return ++last_handle_; }

    // Tells its owner, and deletes it unless a user has yet to answer.
    void release(h323_ras_client& client);

    packet encode(uint16_t number, const ras_body& body, const h235_credentials& credentials) const;
    void send_to(const ras_path& path, packet message);
    uint16_t next_request_number() { return ++last_request_number_; }
    uint16_t ras_port() const { return sockets_.ras_port(); }
    ip_addr local_address_for(const ip_addr& peer);

    int pending_discoveries = 0; // with all users
    int pending_registrations = 0;

    // ---- For the signalings of its clients, which name them by their references

    std::optional<gk_peer> client_info(const h323_signaling& signaling, context_t reference);
    std::optional<gk_peer> client_for_call(const h323_signaling& signaling, const guid& call_id,
                                           h323_socket& connection);
    void attach_connection(const h323_signaling& signaling, context_t reference,
                           h323_socket& connection);
    void poll(const h323_signaling& signaling, context_t reference);
    void send_vendor_data(const serial& whose, ras_event_tarvelonics_data& e); // also for a user
    void connection_closed(context_t connection);

private:
    void serial_event(serial* sender, event& e) override;
    void serial_timeoutx(p_timer& timer, context_t context) override;

    struct received {
        const ras_message& message;
        const ras_path& path;
    };
    h323_ras_client* find_client(std::u16string_view identifier, const received& in);

    // registration.cpp
    void on(const ras::gatekeeper_request& grq, const received& in);
    void on(const ras::registration_request& rrq, const received& in);
    void on(const ras::unregistration_request& urq, const received& in);
    void on(const ras::unregistration_confirm&, const received& in);
    void keep_alive(const ras::registration_request& rrq, const received& in);
    void register_again(h323_ras_client& known, const packet& aliases, const received& in);
    void check_and_offer(h323_ras_client& client, bool feature_missing, const received& in);

    // admission.cpp
    void on(const ras::admission_request& arq, const received& in);
    void on(const ras::bandwidth_request& brq, const received& in);
    void on(const ras::disengage_request& drq, const received& in);
    gk_peer peer_of(const h323_ras_client& client) const;
    void attach(h323_ras_client& client, h323_socket& connection);

    void on(const ras::info_response& irr, const received& in);
    void on(const ras::vendor_message& message, const received& in);
    void on(const auto& /*what only an endpoint takes*/, const received&) {}

    h323& provider_;
    ras_sockets sockets_{*this, provider_};
    std::map<uint64_t, serial_ptr<h323_gk_user>> users_; // by their places: the order of starting
    uint64_t last_place_ = 0;
    context_t last_handle_ = 0;
    uint16_t last_request_number_ = 0;
    admission_ring admitted_;
    client_table clients_{*this};
};

} // namespace tarv_os
