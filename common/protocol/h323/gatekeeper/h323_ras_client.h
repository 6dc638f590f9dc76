// One endpoint that the gatekeeper knows.
#pragma once

#include "common/lib/list.h"
#include "common/os/serial_ptr.h"
#include "common/protocol/h323/gatekeeper/ras_path.h"
#include "common/protocol/h323/h225/ras_message.h"
#include "common/protocol/h323/h323_forward.h"
#include "common/protocol/h323/ras/vendor_channel.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

// What an endpoint has said in its request for discovery or registration.
struct client_request {
    ucs2_text gatekeeper_id; // that it wants
    packet aliases;          // and prefixes
    transport_address call_address;
    uint8_t version = 0;
    bool gateway = false;
    vendor_description vendor;
    uint32_t features = 0;
    octets vendor_data;
    uint32_t time_to_live = 0; // in ticks
};

// How far an endpoint has proved to be who it says.
struct client_login {
    enum proof : uint32_t { none, by_password, by_certificate }; // as RAS_REGISTRATION has it

    // A password is one user's word on the aliases of one discovery.
    proof proof_for(const h323_gk_user& user, const packet& aliases) const;

    octets password;
    serial_ptr<h323_gk_user> given_by;
    packet given_for;
    std::optional<security_id> id; // by which that user hears of a failure
    bool has_password = false;     // its registration request has shown so
    bool certified = false;
};

// What the users that have refused a request want the endpoint to hear.
struct client_refusal {
    void add_alternate(const ip_addr& address, const ucs2_text& id); // the first one counts
    void add(const ras_event_registration_reject& refused);
    void add_cause(uint16_t cause);

    std::optional<alternate_gatekeeper> alternate;
    uint8_t reason = 0;
    bool silent = false;
    bool decided = false; // by one whose role the endpoint is
};

// What a user lets the endpoint hear in the confirm of its registration.
struct client_confirm {
    packet aliases;
    ucs2_text gatekeeper_id;
    packet own_data;
};

// The client table owns it, finds it by its path, identifier and reference, and alone changes
// these.
class h323_ras_client final : public list_element, private vendor_channel::carrier {
public:
    MEM_CLASS(h323_ras_client, "h323_ras_client")

    enum class state : uint8_t { discovering, registering, registered, unregistering, released };

    h323_ras_client(h323_ras& gatekeeper, context_t number, const ras_path& path);

    state now() const { return now_; }
    bool is_registered() const { return now_ == state::registered; }
    const ras_path& path() const { return path_; }
    const ucs2_text& identifier() const { return identifier_; }
    // Once a user has confirmed its registration.
    const serial_ptr<h323_gk_user>& owner() const { return owner_; }
    const serial_ptr<h323_signaling>& signaling() const { return signaling_; }
    context_t reference() const { return reference_; }
    const packet& aliases() const { return confirm_.aliases; }
    bool has_own_code() const { return request.vendor.maker == own_h221_identity; }
    bool uses_tls() const;
    h235_credentials credentials() const;
    transport_address gatekeeper_call_address() const; // where it is to call
    void log(std::string_view what, std::string_view reason = {}) const;
    void log_request(std::string_view what) const;

    // ---- Its steps

    // A user has confirmed its discovery; it is to register soon, and is discovered until then.
    void discovered(const transport_address& answer_to, uint16_t number);
    bool is_discovered() const { return discovered_; }
    void begin_registration(client_request said);
    void registered(client_confirm confirm);
    void on_keep_alive();
    void note_alive() { seen_alive_ = true; } // since it has registered
    bool seen_alive() const { return seen_alive_; }
    void unregister();
    void released() { now_ = state::released; }

    // ---- Messages

    void send(uint16_t number, const ras_body& body);
    void confirm_discovery(uint16_t number);
    void confirm_registration(uint16_t number);
    void reject_registration(uint16_t number);

    void poll();     // unless that is under way
    void poll_now(); // and lose patience sooner
    void ask(octets command);
    void on_info(uint16_t number, const ras::info_response& response);
    bool is_last_request(uint16_t number) const { return number == request_number_; }

    void on_timeout(const p_timer& expired); // may delete this
    vendor_channel& vendor() { return vendor_; }

    // Through which it is called; 0 or one that is gone: none.
    context_t call_connection() const {
        return path_.connection ? path_.connection : call_connection_;
    }
    void set_call_connection(context_t connection) { call_connection_ = connection; }

    const context_t number;
    client_request request;
    client_login login;
    client_refusal refusal;
    int pending = 0; // requests about it that are with a user

private:
    friend class client_table;

    void await_registration(); // for a while after the discovery
    void send_irq();
    void send_urq();
    void stay_for_its_time();

    uint16_t next_fragment_number() override { return ++fragment_number_; }
    packet encode_vendor_message(uint16_t number, packet data) override;
    void transmit(packet message) override;
    void block_received(uint8_t command, packet block) override;
    byte_view cipher_key() override;
    std::u16string_view endpoint_id() override { return identifier_; }

    state now_ = state::discovering;
    bool discovered_ = false;
    transport_address answer_to_; // the confirm of its discovery
    bool seen_alive_ = false;
    client_confirm confirm_;
    context_t call_connection_ = 0;

    ras_path path_;
    ucs2_text identifier_;
    serial_ptr<h323_gk_user> owner_;
    serial_ptr<h323_signaling> signaling_;
    context_t reference_ = 0;
    std::array<const serial*, 2> indexed_by_{}; // those two, also when they are gone

    h323_ras& gatekeeper_;
    p_timer timer_;
    p_timer vendor_timer_;
    vendor_channel vendor_{*this, vendor_timer_};
    int retries_ = 0;
    std::optional<uint16_t> request_number_; // of our last IRQ or URQ
    uint16_t fragment_number_ = 0;
    octets command_; // that each IRQ carries until it is answered
};

} // namespace tarv_os
