// One endpoint known to the gatekeeper.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/h323/gatekeeper/client_identity.h"
#include "common/protocol/h323/gatekeeper/client_poller.h"
#include "common/protocol/h323/gatekeeper/client_vendor_data.h"
#include "common/protocol/h323/h225/vendor_block.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

// Contents of an endpoint's discovery or registration request.
struct client_request {
    bool has_own_code() const { return vendor.maker == own_h221_identity; }
    bool has(uint32_t feature) const { return features & feature; }

    ucs2_text gatekeeper_id; // requested by the endpoint
    packet aliases;          // aliases and prefixes
    transport_address call_address;
    uint8_t version = 0;
    bool gateway = false;
    vendor_description vendor;
    uint32_t features = 0;
    octets vendor_data;
    uint32_t time_to_live = 0; // in ticks
};

// Proof of an endpoint's identity.
struct client_login {
    // A password proves identity only to the gatekeeper user that gave it, and only for the aliases
    // of that discovery.
    ras_proof::kind proof_for(const h323_gk_user& user, const packet& aliases) const;

    octets password; // given by the gatekeeper user; cleared if the endpoint doesn't prove it
    serial_ptr<h323_gk_user> given_by;
    packet given_for;
    std::optional<security_id> id; // names the login in a report that it has failed
    bool has_password = false;     // proved by the registration request
    bool certified = false;
};

// Contents of the registration confirm, as given by the gatekeeper user.
struct client_confirm {
    packet aliases;
    ucs2_text gatekeeper_id;
    packet own_data;
};

// Owned by the client table.
class h323_ras_client final : public list_element {
public:
    MEM_CLASS(h323_ras_client, "h323_ras_client")

    enum class state : uint8_t { discovering, registering, registered, unregistering, released };

    h323_ras_client(h323_ras& gatekeeper, const client_identity& identity);

    const client_identity& identity;
    const client_request& request() const { return request_; }
    const client_login& login() const { return login_; }
    const packet& aliases() const { return confirm_.aliases; } // assigned by the gatekeeper user
    h235_credentials credentials() const;
    transport_address gatekeeper_call_address() const; // where the endpoint must send its calls
    void log(std::string_view what, std::string_view reason = {}) const;

    // ---- Steps of a registration

    state current_state() const { return state_; }
    bool is_registered() const { return state_ == state::registered; }
    void begin_discovery(const ucs2_text& gatekeeper_id, packet aliases);
    // A user has confirmed the discovery. The endpoint must register soon, and counts as discovered
    // until then.
    void discovered(client_login login, const transport_address& answer_to, uint16_t number);
    bool is_discovered() const { return discovered_; }
    void begin_registration(client_request said);
    void identified(bool by_password, bool by_certificate);
    // Remembers the number of an authenticated request. An endpoint numbers its requests in order,
    // so an old number shows a replay. A response has the number of our request.
    void record_request(const ras_message& request);
    bool is_new_message(const ras_message& message) const; // false for a replay
    void registered(client_confirm confirm);
    void set_seen_alive() { seen_alive_ = true; } // the endpoint has answered since it registered
    bool seen_alive() const { return seen_alive_; }
    bool keep_alive(const std::string& product); // true: the product has changed
    void unregister();
    void released() { state_ = state::released; }

    // ---- Messages

    void send(uint16_t number, const ras_body& body);
    void confirm_discovery(uint16_t number);
    void confirm_registration(uint16_t number);

    client_poller& poller() { return poller_; }
    vendor_channel& vendor() { return vendor_.channel(); }
    void on_timeout(const p_timer& expired); // may delete this object

private:
    void log_request(std::string_view what) const;

    h323_ras& gatekeeper_;
    state state_ = state::discovering;
    client_request request_;
    client_login login_;
    bool discovered_ = false;
    transport_address answer_to_; // destination of the discovery confirm
    bool seen_alive_ = false;
    uint16_t last_request_ = 0;
    client_confirm confirm_;
    client_poller poller_;
    client_vendor_data vendor_;
};

} // namespace tarv_os
