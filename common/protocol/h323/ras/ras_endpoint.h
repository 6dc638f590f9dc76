// The registration of a signaling at a gatekeeper.
#pragma once

#include "common/protocol/h323/provider/h323_options.h"
#include "common/protocol/h323/ras/ras_admission.h"
#include "common/protocol/h323/ras/ras_commands.h"
#include "common/protocol/h323/ras/vendor_channel.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

// A part of its signaling, which passes on the events and timeouts that are meant for it.
class ras_endpoint final : private vendor_channel::carrier {
public:
    ras_endpoint(h323_signaling& owner, p_timer& timer, p_timer& vendor_timer);

    // ---- What the call logic wants

    void delay_first_request(uint16_t periods) { delay_ = periods; }
    void set_vendor_data(octets data) { vendor_data_ = std::move(data); }
    void start();
    void stop();
    void resume(); // after stop()
    void report_again();
    void send_vendor_data(uint8_t command, packet block);

    // For good. True: the signaling's finish_unregister() follows when the gatekeeper knows.
    bool unregister(std::string_view reason);
    bool is_leaving() const { return leaving_ && state_ == state::unregistering; }
    bool close_socket(); // true: finish_unregister() follows when it has ended
    void device_stops();

    // ---- What happens

    void on_event(serial* sender, event& e);
    void receive(const packet& octets, const h323_socket& connection);
    void on_timeout();
    void on_vendor_timeout();
    void outgoing_connections_lost();

    // ---- For calls

    bool is_registered() const { return state_ == state::registered; }
    bool uses_key() const { // in a registration, or to get one
        return state_ != state::idle && state_ != state::starting && state_ != state::waiting &&
               state_ != state::stopped;
    }
    bool is_pregranted() const { return pregranted_; } // its calls need no admission
    transport_address call_destination() const;        // of those calls
    h235_credentials call_credentials() const;
    const ras_link& link() const { return link_; }
    ras_admission& admission() { return admission_; }
    void refresh(); // a call has failed: is the gatekeeper still there?

    struct status {
        uint8_t state = 0;
        bool request_pending = false;
        bool has_socket = false;
        bool timer_runs = false;
    };
    status get_status() const;
    void set_trace(bool on) { link_.set_trace(on); }

private:
    // Dumps show these numbers.
    enum class state : uint8_t {
        idle,
        starting,
        discovering,
        registering,
        registered,
        waiting, // to start again
        unregistering,
        unregistered,
        stopping,
        stopped,
    };
    // Of RAS_REGISTRATION_DOWN.
    enum down_reason : uint16_t { no_answer = 1, by_gatekeeper, by_us, rejected = 256 };

    // ras_endpoint.cpp
    void restart();
    void on_link_ready();
    void give_up_request();
    void unregistered();
    void report_down(uint16_t reason, std::string_view why);
    void log(const char* what, std::string_view reason = {});
    void start_timer(uint32_t ticks);
    void stop_timer();

    // ras_requests.cpp
    void send_grq();
    void send_rrq();
    void send_urq();
    bool can_be_reached();
    void request(const ras_body& body, uint16_t delay);
    void repeat_request();
    void describe_self(endpoint_description& endpoint, packet& aliases) const;

    // ras_answers.cpp
    void receive(const packet& octets, bool from_gatekeeper);
    void on_answer(const ras_message& answer);
    void on_request(const ras_message& request);
    void on_gcf(const ras::gatekeeper_confirm& gcf);
    void on_rcf(const ras::registration_confirm& rcf);
    void on_rrj(const ras::registration_reject& rrj);
    void on_urq(uint16_t number);
    void on_drq(uint16_t number, const ras::disengage_request& drq);
    void take_registration(const ras::registration_confirm& rcf);
    bool try_alternate(const std::optional<alternate_gatekeeper>& alternate);

    uint16_t next_fragment_number() override { return link_.next_number(); }
    packet encode_vendor_message(uint16_t number, packet data) override;
    void transmit(packet message) override { link_.send(std::move(message)); }
    void block_received(uint8_t command, packet block) override;
    byte_view cipher_key() override;
    std::u16string_view endpoint_id() override { return link_.endpoint_id; }

    h323_signaling& owner_;
    const ras_timing timing_;
    p_timer& timer_;
    bool timer_runs_ = false;
    ras_link link_{owner_};
    ras_admission admission_{link_};
    ras_commands commands_{owner_, link_};
    vendor_channel vendor_;

    state state_ = state::idle;
    bool leaving_ = false; // for good
    bool uses_alternate_ = false;
    int redirections_ = 0;
    octets vendor_data_;

    packet request_; // none when no answer is awaited
    uint16_t request_number_ = 0;
    uint32_t retries_ = 0;
    uint16_t delay_ = 0;                    // periods before the request goes out
    std::optional<uint16_t> abandoned_rrq_; // whose confirm must be undone

    // From the confirm.
    ras_event_registration_up registration_;
    uint32_t granted_features_ = 0;
    bool pregranted_ = false;
    transport_address call_address_;
};

} // namespace tarv_os
