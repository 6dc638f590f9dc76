// A radio that the master knows: from the store, from its registration, or both.
#pragma once

#include "common/dect/protocol/radio_messages.h"
#include "common/lib/document/xml.h"
#include "common/lib/ip_addr.h"
#include "common/os/serial_ptr.h"
#include "common/voip/signaling.h"

namespace tarv_os {

// The destination of a call towards handsets: a registration at the radios' gatekeeper, or at the
// one for broadcast calls. Don't keep a pointer: keep the handle and look it up in the radio table.
class dectmaster_reg_if {
public:
    virtual const char* name() const = 0;
    virtual context_t handle() const = 0; // identifies the radio in SIG_SETUP and in its messages
    virtual signaling* stack() const = 0; // signaling for calls to the radio
    virtual void count_call() {}          // call for each SIG_SETUP sent to the radio

protected:
    ~dectmaster_reg_if() = default;
};

enum class radio_kind : uint8_t {
    fixed,        // stored, and kept when the radio unregisters
    dynamic,      // the radio registers with its own id
    unconfigured, // the radio waits for its first configuration
    standby       // a standby master, which isn't in the radio table
};

// Owned by the radio table, whose operations change it, or by standby_masters.
class dectmaster_reg final : public dectmaster_reg_if {
public:
    MEM_CLASS(dectmaster_reg, "dectmaster_reg")
    dectmaster_reg(std::string name, radio_kind kind, std::string id, text product);

    const char* name() const override { return name_.c_str(); }
    radio_kind kind() const { return kind_; }
    const std::string& id() const { return id_; }
    const text& product() const { return product_; }
    std::string_view device_name() const; // "Lobby" in the product "ZB11:Lobby"
    void describe(std::string name, std::string id, text product);

    // ---- Its registration here, which has a handle while it lasts

    struct registration {
        ip_addr addr;
        uint16_t port = 0;
        text version;
    };
    void begin_registration(context_t handle, signaling* stack, registration from);
    void end_registration();

    bool registered() const { return handle_; }
    context_t handle() const override { return handle_; }
    signaling* stack() const override { return stack_; }
    const registration& last_registration() const { return registration_; }
    uint32_t uptime() const; // duration of the registration

    void configuration_sent() { configured_ = true; }
    bool waits_for_configuration() const {
        return kind_ == radio_kind::unconfigured && !configured_;
    }

    // ---- Its reported state

    bool update_status(const radio_status& received); // true if the radio's info text has changed
    void set_region_code(text code) { status_.region_code = std::move(code); }
    const text& region_code() const { return status_.region_code; }
    void clear_statistics() { sync_alternate_count_ = sync_lost_count_ = 0; }

    void write_xml(xml_io& xml, xml_io::index parent) const; // for the administration

private:
    void update_sync(const radio_sync& received);
    void write_registration(xml_io& xml, xml_io::index element) const;
    void write_sync(xml_io& xml, xml_io::index parent) const;

    std::string name_;
    radio_kind kind_;
    std::string id_;
    text product_;

    context_t handle_ = 0;
    serial_ptr<signaling> stack_;
    registration registration_;
    uint32_t registered_at_ = 0; // uptime when the radio registered
    bool configured_ = false;

    radio_status status_;
    uint32_t busy_count_ = 0;
    uint32_t sync_alternate_count_ = 0;
    uint32_t sync_lost_count_ = 0;
};

} // namespace tarv_os
