// The registration of a signaling with a gatekeeper.
#pragma once

#include "common/protocol/h323/ras/endpoint_vendor_data.h"
#include "common/protocol/h323/ras/ras_admission.h"
#include "common/protocol/h323/ras/ras_commands.h"
#include "common/protocol/h323/ras/ras_request.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

// The signaling owns this object, and forwards its events and timeouts.
class ras_endpoint final {
public:
    // `delay` is the number of request periods before the first request.
    ras_endpoint(h323_signaling& owner, p_timer& timer, p_timer& vendor_timer, uint16_t delay);

    // ---- Requests of the call layer

    void set_vendor_data(octets data) { vendor_data_ = std::move(data); }
    void start();
    void stop();
    void resume(); // starts the registration again after stop()
    void report_again();

    // Ends the registration for good. Returns true if the signaling's finish_unregister() is called
    // later, when the gatekeeper has answered.
    bool unregister(std::string_view reason);
    bool is_leaving() const { return leaving_ && state_ == state::unregistering; }
    void device_stops();

    // ---- Events

    void on_event(serial* sender, event& e);
    void receive(const packet& octets, const h323_socket& connection);
    void on_timeout();
    void outgoing_connections_lost();

    // ---- For calls

    bool is_registered() const { return state_ == state::registered; }
    bool uses_key() const { // the key is in use while registered, or trying to register
        return state_ != state::idle && state_ != state::starting && state_ != state::waiting &&
               state_ != state::stopped;
    }
    bool is_pregranted() const { return pregranted_; } // calls need no admission
    transport_address call_destination() const; // destination of calls that need no admission
    // Whether calls on this connection are trusted. A gatekeeper of the same vendor routes all
    // calls, so they must come from it. Without a password, hosts near the gatekeeper are trusted,
    // too.
    bool trusts(const h323_socket& connection) const;
    // Also accepts a call from another address if it is newly signed with the password.
    bool accept_call(const h323_socket& connection, const std::string& proof) const;
    h235_credentials call_credentials() const;
    ras_link& link() { return link_; }
    vendor_channel* vendor() { return is_registered() ? &vendor_.channel() : nullptr; }
    ras_admission& admission() { return admission_; }
    void refresh(); // after a failed call: checks whether the gatekeeper is still there

    struct status {
        uint8_t state = 0;
        bool request_pending = false;
        bool has_socket = false;
        bool timer_runs = false;
    };
    status get_status() const;

private:
    // Dumps show these numbers.
    enum class state : uint8_t {
        idle,
        starting,
        discovering,
        registering,
        registered,
        waiting, // waits before it starts again
        unregistering,
        unregistered,
        stopping,
        stopped,
    };
    // Values of RAS_REGISTRATION_DOWN.
    enum down_reason : uint16_t { no_answer = 1, by_gatekeeper, by_us, rejected = 256 };

    // Defined in ras_endpoint.cpp.
    void switch_gatekeeper(); // from one configured gatekeeper to the other, if there are two
    void restart();
    void on_link_ready();
    void give_up_request();
    void unregistered();
    void report_down(uint16_t reason, std::string_view why);
    void log(const char* what, std::string_view reason = {});

    // After a power failure, the gatekeeper starts at the same time, and may not be ready yet.
    static bool device_is_starting() { return kernel::get_uptime() < 10; }

    // Defined in ras_requests.cpp.
    void send_grq();
    void send_rrq();
    void send_urq();
    bool require_own_address();

    // Defined in ras_answers.cpp.
    void receive(const packet& octets, bool from_gatekeeper);
    bool is_authentic(const ras_message& message, bool from_gatekeeper) const;
    void on_answer(const ras_message& answer);
    void on_request(const ras_message& request, bool from_gatekeeper);
    // Functions that remember the request. They return false if it must have no effect.
    bool record_proof(const ras_message& request) const;
    bool accept_order(const ras_message& request) const;
    bool accept_command(const ras_message& request, bool from_gatekeeper);
    bool is_of_this_registration(const ras_message& request) const;
    void on_gcf(const ras::gatekeeper_confirm& gcf);
    void on_rcf(const ras::registration_confirm& rcf);
    void on_rrj(const ras::registration_reject& rrj);
    void on_urq();
    void on_registration_confirmed(const ras::registration_confirm& rcf);
    bool try_alternate(const std::optional<alternate_gatekeeper>& alternate);

    h323_signaling& owner_;
    const ras_timing timing_;
    ras_link link_{owner_};
    ras_admission admission_{link_};
    ras_commands commands_{owner_, link_};
    ras_request request_;
    endpoint_vendor_data vendor_;

    state state_ = state::idle;
    bool leaving_ = false; // the registration ends permanently
    bool uses_alternate_ = false;
    int redirections_ = 0;
    octets vendor_data_;

    const uint16_t first_delay_;
    // Number of an RRQ that we gave up. If it is confirmed late, we unregister.
    std::optional<uint16_t> abandoned_rrq_;

    // Data of the latest registration confirm.
    ras_event_registration_up registration_;
    bool pregranted_ = false;
    transport_address call_address_;
    uint32_t confirmed_at_ = 0; // time of that confirm, by the gatekeeper's clock
};

} // namespace tarv_os
