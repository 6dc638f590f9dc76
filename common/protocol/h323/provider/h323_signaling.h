// One configured interface of an H.323 module: a trunk to a peer or a network, a gatekeeper's
// interface to its endpoints, or a registration with a gatekeeper.
#pragma once

#include "common/lib/list.h"
#include "common/os/timer.h"
#include "common/protocol/h323/provider/call_users.h"
#include "common/protocol/h323/provider/h323_calls.h"
#include "common/protocol/h323/provider/h323_connections.h"
#include "common/protocol/h323/provider/h323_listeners.h"
#include "common/protocol/h323/provider/h323_settings.h"
#include "common/voip/ras_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

struct h323_owned_signaling : list_element {};
struct h323_started_signaling : list_element {};

// Owned by its module. Before the call layer closes a signaling, it sends RAS_UNREGISTER and
// cancels its listeners. The signaling is deleted when its calls, connections and sockets have
// ended.
class h323_signaling final : public signaling,
                             public h323_owned_signaling,
                             public h323_started_signaling {
public:
    MEM_CLASS_DESCRIBED(h323_signaling, "h323_signaling", describe)

    h323_signaling(h323& provider, h323_settings settings, const signaling_config& config);
    ~h323_signaling() override;

    voip_protocol get_prot() override { return voip_protocol::h323; }
    call* create_call(serial& user, context_t context, uint32_t options, const char* name,
                      bool trace) override;
    std::unique_ptr<facility_entity> create_facility_entity(serial& user, context_t context,
                                                            uint16_t level, const char* name,
                                                            bool trace) override;

    h323& provider() const { return provider_; }
    h323_settings& settings() { return settings_; }
    h323_connections& connections() { return connections_; }
    h323_calls& calls() { return calls_; }
    h323_call_users& users() { return users_; }
    ras_endpoint* ras() const { return ras_.get(); } // null if it uses no gatekeeper

    // ---- Lifetime

    void start(); // called by the first event that needs it
    bool has_started() const { return started_; }
    bool reuse(const h323_settings& wanted, const signaling_config& config); // false: unsuitable
    uint32_t generation() const { return generation_; }                      // counts the reuses
    void apply_trace();
    // A registration keeps the key with which it began.
    const bounded_octets<32>& key() const { return old_key_ ? *old_key_ : settings_.key; }
    void forget_old_key() { old_key_.reset(); }

    void finish_unregister(); // call this when the registration has ended
    bool close(); // false: not possible yet; the signaling later asks its module to close it
    void continue_close();
    bool is_closing() const { return close_pending_; }

    // ---- Connections

    uint16_t listen_port(h323_transport which) const { return listeners_.port(which); }
    uint16_t own_port(const ip_addr& peer) const; // port of our listener for this peer; 0: none
    void stop_listening();
    void connection_ended(const h323_socket& connection);
    void receive_ras(h323_socket& connection, const packet& message);
    void deliver_facility(const h323_socket& connection, sig_event_facility outside_calls);

private:
    enum timer_context : context_t { ras_timeout, vendor_timeout };

    static void describe(const void* object, packet& into);
    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t context) override;

    void on_ras_start(ras_event_start& e, serial*);
    void on_ras_stop(ras_event_stop&, serial*);
    void on_update_key(ras_event_update_key& e, serial*);
    void on_unregister(ras_event_unregister& e, serial*);
    void on_vendor_data(ras_event_tarvelonics_data& e, serial*);
    void on_facility(sig_event_facility& e, serial*);
    void on_status_inquiry(sig_event_status_inq& e, serial*);
    void on_close(serial_event_close& e, serial*);
    void on_caller(socket_event_listen_result& e, serial* listener);
    void on_listen_cancelled(socket_event_listen_cancel_complete&, serial* listener);

    void open_listeners();

    h323& provider_;
    h323_settings settings_;
    std::optional<bounded_octets<32>> old_key_; // previous key, still used by the registration
    uint32_t generation_ = 0;
    bool started_ = false;
    enum class unregistering : uint8_t { no, asked, closing_sockets, confirmed };
    unregistering unregistering_ = unregistering::no;
    bool close_pending_ = false;

    p_timer ras_timer_{*this, ras_timeout};
    p_timer vendor_timer_{*this, vendor_timeout};
    h323_listeners listeners_{*this};
    // The destructors of these members may use the members above.
    h323_connections connections_{*this};
    std::unique_ptr<ras_endpoint> ras_;
    h323_calls calls_{*this};
    h323_call_users users_{*this};
};

} // namespace tarv_os
