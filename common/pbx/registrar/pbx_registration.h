// The registration of one endpoint of a user.
#pragma once

#include "common/os/retire.h"
#include "common/voip/call_handle.h"

namespace tarv_os {

class pbx_user;
class voip_interface;

// The data that an endpoint has reported about itself.
struct registered_endpoint {
    ip_addr addr;
    uint16_t port = 0;
    std::string name; // the name or number under which the endpoint registered
    std::string hw;   // hardware id of the user's device; empty if none
    std::string product;
    std::string version;
    std::string phys;      // location of the endpoint
    std::string parameter; // XML document of a slave PBX
    uint32_t flags = 0;
    bool authenticated = false;

    bool wants_group_indications() const { return !(flags & 1); }
    bool operator==(const registered_endpoint&) const = default;
};

enum class registration_origin : uint8_t {
    endpoint, // the endpoint has registered at an interface of the PBX
    line,     // a device without a protocol: registrar::register_sig
    outgoing, // the PBX has registered at another system; also for `_CONF_`
};

// Owned by the registrar. It may end with any event, so keep reference(), not a pointer.
class pbx_registration final : public retirable {
public:
    MEM_CLASS(pbx_registration, "pbx_registration")
    pbx_registration(context_t reference, registration_origin from, pbx_user& user,
                     voip_interface* interface, shared_signaling sig, registered_endpoint endpoint);

    context_t reference() const { return reference_; }
    registration_origin origin() const { return origin_; }
    pbx_user& user() const { return *user_; }
    voip_interface* interface() const { return interface_; } // null for the built-in user `_CONF_`
    const registered_endpoint& endpoint() const { return endpoint_; }

    // Calls to the endpoint go out on sig(). Their setup names the endpoint by setup_reference().
    const shared_signaling& sig() const { return sig_; }
    context_t setup_reference() const {
        return origin_ == registration_origin::endpoint ? reference_ : 0;
    }

    // Sends an event to the endpoint's protocol stack: to the interface's gatekeeper, or to the
    // registration's own signaling.
    void send(event e) const;
    // ep_xml() returns <ep addr port hw/>, product_xml() returns <product text version/>.
    std::string ep_xml() const;
    std::string product_xml() const;

    // Sets the SOAP connection that gets the data of the next RAS_NON_STANDARD_INFO. Another
    // connection that is still waiting gets an error, as for empty data.
    void await_answer(serial& session);
    void answer(std::string_view data);

    // Called by the registrar.
    void refresh(pbx_user& user, registered_endpoint endpoint);
    const std::optional<std::string>& proved_password() const { return proved_password_; }
    void set_proved_password(std::string password) { proved_password_ = std::move(password); }
    const packet& aliases() const { return aliases_; } // those confirmed to the endpoint
    void set_aliases(packet aliases) { aliases_ = std::move(aliases); }

    bool has_device() const; // false if the user's device was deleted or has a new id
    bool user_talks() const; // false for a gateway, which may always have calls
    // A phone that is no longer admitted while its user talks may only finish that call.
    bool takes_new_calls() const { return takes_new_calls_; }
    void set_takes_new_calls(bool on) { takes_new_calls_ = on; }

    // A phone that must register again, here or at another PBX, does so after its calls.
    bool has_calls() const { return calls_; }
    void verify_after_calls() { verify_after_calls_ = true; }
    void call_began() { ++calls_; }
    // True if the phone must register again now.
    bool call_ended() {
        return (!--calls_ || !takes_new_calls_) && std::exchange(verify_after_calls_, false);
    }

private:
    const context_t reference_;
    const registration_origin origin_;
    pbx_user* user_;
    voip_interface* const interface_;
    const shared_signaling sig_;
    registered_endpoint endpoint_;
    packet aliases_;
    unsigned calls_ = 0;
    bool verify_after_calls_ = false;
    bool takes_new_calls_ = true;
    std::optional<std::string> proved_password_; // none if the endpoint was never authenticated
    serial_ref awaiting_;
};

} // namespace tarv_os
