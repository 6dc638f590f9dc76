// A radio that the master knows: from the store, from its registration, or both.
#pragma once

#include "common/dect/master/master_log.h"
#include "common/dect/protocol/radio_messages.h"
#include "common/lib/ip_addr.h"
#include "common/os/serial_ptr.h"
#include "common/voip/signaling.h"

namespace tarv_os {

// Where a call towards handsets goes: a registration at the radios' gatekeeper, or at the one for
// broadcast calls. Who needs it for long keeps its handle, and looks that up in the radio table.
class dectmaster_reg_if {
public:
    virtual const char* name() const = 0;
    virtual context_t handle() const = 0; // in SIG_SETUP both ways and in vendor data
    virtual signaling* stack() const = 0; // on which its calls are made
    virtual void count_call() {}          // a SIG_SETUP goes to it

protected:
    ~dectmaster_reg_if() = default;
};

enum class radio_kind : uint8_t {
    fixed,        // stored; kept when it unregisters
    dynamic,      // brings its id along
    unconfigured, // waits for its first configuration
    standby       // a standby master, which is in no tree, store or message
};

// Owned by the radio table, which alone changes its name and id.
class dectmaster_reg final : public dectmaster_reg_if {
public:
    MEM_CLASS(dectmaster_reg, "dectmaster_reg")
    dectmaster_reg(std::string name, radio_kind kind) : kind(kind), name_(std::move(name)) {}

    const char* name() const override { return name_.c_str(); }
    context_t handle() const override { return handle_; }
    signaling* stack() const override { return stack_; }
    const std::string& id() const { return id_; }

    // ---- Its registration here, which has a handle for as long as it lives

    bool registered() const { return handle_; }
    void begin_registration(context_t handle, signaling* stack, const ip_addr& from, uint16_t port);
    void end_registration();

    radio_kind kind;
    text product; // its registration data
    text version;
    text region_code;
    bool configured = false; // an unconfigured one has got its configuration

    ip_addr addr; // of the last registration
    uint16_t port = 0;
    uint32_t registered_at = 0; // uptime

    radio_status status; // as last reported, piece by piece
    uint32_t busy_count = 0, sync_alternate_count = 0, sync_lost_count = 0;
    master_alarm missing{0x30204};

private:
    friend class radio_table;

    std::string name_;
    std::string id_; // at most 31 characters
    context_t handle_ = 0;
    serial_ptr<signaling> stack_;
};

// What a product text calls the device: "Lobby" in "ZB11:Lobby".
std::string_view behind_colon(std::string_view product);

} // namespace tarv_os
