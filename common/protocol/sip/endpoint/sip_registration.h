// The registration of an endpoint with a registrar of this system (RFC 3261, section 10.3).
//
//     REGISTER ─► RAS_DISCOVERY ─► confirmed, with the password ─► Digest check
//              ─► RAS_REGISTRATION ─► confirmed, with handle and interface ─► DNS, if needed ─► 200
//
// Refreshes and removals are answered without the call layer.
#pragma once

#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transaction/sip_password.h"
#include "common/protocol/sip/transaction/sip_tas.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

struct SIP_Contact;
struct SIP_User_Agent;

// Part of every endpoint, but unused for a passing peer.
class sip_registration {
public:
    explicit sip_registration(sip_client& client);

    context_t handle() const { return handle_; } // the call layer's reference; 0 if there is none
    const text& contact() const { return contact_; } // empty until one has been registered
    const text& gruu() const { return gruu_; }
    const packet& aliases() const { return aliases_; } // numbers and names, also of a passing peer
    const text& product() const { return product_; }   // of its User-Agent
    const text& version() const { return version_; }
    const sip_registrar* registrar() const { return registrar_; } // that was asked, or has accepted
    const sip_password& password() const { return password_; } // empty: nothing needs to be signed
    const sip_socket_addr& source() const { return source_; }

    void recv_register(sip_tas& tas, const SIPMessage& request);
    void contact_resolved(const sip_socket_addr& found, const text& host); // unspecified: failed
    void expired();
    void moved() { moved_ = true; } // the phone continues elsewhere, and will register again there
    void end();                     // notifies the call layer

    // ---- Answers of the call layer

    void discovery_confirmed(const ras_event_discovery_confirm& confirm);
    void discovery_rejected(const ras_event_discovery_reject& reject);
    void registration_confirmed(const ras_event_registration_confirm& confirm);
    void registration_rejected(const ras_event_registration_reject& reject);
    void registration_verify(const ras_event_registration_verify& verify);

private:
    enum class gruu_style : uint8_t { none, standard, draft_10 };

    struct alternative {
        ip_addr addr;
        ucs2_text name;
    };

    // The request
    bool check_request(sip_tas& tas, const SIPMessage& request) const;
    bool is_refresh(const sip_tas& tas, const SIP_Contact& contact, uint32_t interval) const;
    bool may_change(sip_tas& tas) const;
    void set_binding(const sip_tas& tas, const SIP_Contact& contact, uint32_t interval);
    void read_gruu(const SIPMessage& request, const SIP_Contact& contact);
    void remove(sip_tas& tas, bool all_bindings);
    void refresh(sip_tas& tas);
    void begin(sip_tas& tas);

    // The answers to it
    void accept(sip_tas& tas, const packet& aliases, const octets& own_data = {});
    void refuse(unsigned code, const sip_register_response& response = {});
    void refuse_and_block(unsigned code, const text& warning = {});
    void redirect(str::view contact);
    void redirect(const alternative& to);
    text warning_of(const text& reason) const;
    std::string build_contact(size_t room, const octets& own_data) const;
    std::string binding_entry(uint32_t seconds, gruu_style style) const;
    uint32_t seconds_left() const;
    bool has_calls() const;

    // The exchange with the call layer
    void discover(sip_registrar& registrar, bool domain_matched = false);
    bool authenticate(const ras_event_discovery_confirm& confirm);
    ras_event_registration registration_request(const sip_socket_addr& from) const;
    void find_destination(const ras_event_registration_confirm& confirm);
    void registration_verify_result(const ras_event_registration_confirm& confirm);
    void forget_discovery();

    void start_expiry_timer();
    void log(std::string event, const sip_socket_addr& addr, str::view reason = {},
             str::view domain = {}) const;

    void read_product(const SIP_User_Agent& agent);

    sip_client& client_;
    context_t handle_ = 0;
    text contact_, gruu_;
    packet aliases_; // in the call layer's format
    text product_, version_;
    sip_registrar* registrar_ = nullptr; // ends its endpoints before it is deleted
    context_t discovery_ = 0;            // at that registrar, while its user hasn't answered
    serial_ptr<sip_tas> pending_;        // waits for the call layer, or for DNS
    sip_socket_addr source_;             // of the REGISTER that began it
    alternative alternative_;            // named by the first registrar that refused and named one

    sip_password password_;
    bool authenticated_ = false;
    uint32_t interval_ = 0; // seconds, as granted last
    packet confirmed_aliases_;
    bool moved_ = false; // during a call, and isn't back yet
    gruu_style gruu_style_ = gruu_style::none;
    text instance_;
};

} // namespace tarv_os
