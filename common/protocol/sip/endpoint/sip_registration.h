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

// The registration data of an endpoint. Unregistered endpoints use only a part of them.
class sip_registration {
public:
    explicit sip_registration(sip_client& client);

    // The call layer's reference to the registration; 0 if not registered.
    context_t handle() const { return handle_; }
    // The registered Contact; empty if nothing was ever registered.
    const text& contact() const { return contact_; }
    const text& gruu() const { return gruu_; }
    // Numbers and names of the endpoint; also set for unregistered endpoints.
    const packet& aliases() const { return aliases_; }
    const text& product() const { return product_; } // product name from the User-Agent header
    const text& version() const { return version_; }
    // The registrar that has accepted the endpoint, or is still being asked.
    const sip_registrar* registrar() const { return registrar_; }
    // If empty, no credentials are needed.
    const sip_password& password() const { return password_; }
    const sip_socket_addr& source() const { return source_; }

    void recv_register(sip_tas& tas, const SIPMessage& request);
    // True if the registered phone sends this REGISTER with a Contact that replaces the former one:
    // a NAT or a new connection has changed its port, or the phone has learned its public address.
    bool replaces_contact(const SIPMessage& request, const sip_socket_addr& source) const;
    // `found` is unspecified if the lookup has failed.
    void contact_resolved(const sip_socket_addr& found, const text& host);
    void expired();
    // The phone has moved during a call, and will register again from its new address.
    void moved() { moved_ = true; }
    void end(); // ends the registration, and notifies the call layer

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

    // Functions for REGISTER requests
    bool check_request(sip_tas& tas, const SIPMessage& request) const;
    bool has_contact(const SIP_Contact& contact) const;
    bool is_refresh(const sip_tas& tas, const SIP_Contact& contact) const;
    bool require_password(sip_tas& tas) const;
    void set_binding(const sip_tas& tas, const SIP_Contact& contact, uint32_t interval);
    void read_gruu(const SIPMessage& request, const SIP_Contact& contact);
    void remove(sip_tas& tas, bool all_bindings);
    bool notices_restart(const sip_tas& tas);
    void refresh(sip_tas& tas);
    void begin(sip_tas& tas);

    // Functions for responses to REGISTER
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

    // Functions for events from and to the call layer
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
    text call_id_;      // of the last accepted REGISTER; a phone that restarts uses another one
    uint32_t cseq_ = 0; // of the same REGISTER
    bool repeats_call_id_ = false; // false for a phone that uses a new one in each REGISTER
    packet aliases_;               // alias list in the format of RAS events
    text product_, version_;
    sip_registrar* registrar_ = nullptr; // the registrar ends its endpoints before it is deleted
    context_t discovery_ = 0;     // context at the registrar while the answer is due; otherwise 0
    serial_ptr<sip_tas> pending_; // REGISTER that waits for the call layer or for DNS
    sip_socket_addr source_;      // source address of the REGISTER that brought the Contact
    ip_addr arrived_at_;          // our address to which the last REGISTER was sent
    alternative alternative_;     // given by the first registrar that has refused the endpoint

    sip_password password_;
    bool authenticated_ = false;
    uint32_t interval_ = 0; // last granted interval in seconds
    packet confirmed_aliases_;
    bool moved_ = false; // the phone has moved during a call, and hasn't returned yet
    gruu_style gruu_style_ = gruu_style::none;
    text instance_;
};

} // namespace tarv_os
