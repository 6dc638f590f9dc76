// Interfaces of a registration at a master, and of the table of masters, for calls and handsets.
#pragma once

#include "common/dect/broadcast_children.h"
#include "common/dect/protocol/dect_message.h"
#include "common/voip/call_handle.h"
#include "common/voip/number_settings.h"

namespace tarv_os {

// The directory in which the master wants names to be looked up.
struct directory_settings {
    std::string server; // empty: this device's directory
    std::string user;
    std::string password;
    std::string base;
    std::string name_attributes; // separated by commas
    std::string number_attributes;
};

// Settings from the master for the calls on its registration.
struct master_settings {
    directory_settings directory;
    number_settings numbers;
    bool mirror = false; // the master is one of two mirrors
    text conf_unit_number;
    text region_code;
    text record; // address for recorded calls
};

class dectradio_reg_if {
public:
    // Number that handset records use for this registration; 0: none.
    virtual context_t reference() const = 0;
    virtual shared_signaling master_signaling() const = 0;
    virtual call* listen_call() const = 0; // receives the master's calls; may be null
    virtual const master_settings& settings() const = 0;

    // Only a broadcast registration has radios below it, and a signaling for the calls to them.
    virtual broadcast_children* children() { return nullptr; }
    virtual shared_signaling child_signaling() const { return {}; }
    // Takes over a leg whose call continues at the radios below. The leg sends SERIAL_CLOSE to the
    // returned serial.
    virtual serial* keep_leg(std::unique_ptr<serial>) { return nullptr; }

protected:
    virtual ~dectradio_reg_if() = default; // virtual since friends could delete it

private:
    friend class registration_use;
    friend class dectradio_master_bc_reg; // its calls use the ordinary registration
    virtual void inc_usage() = 0;
    virtual void dec_usage() = 0; // an unused registration ends, unless its master is configured
};

// Keeps a registration for a call or a leg.
class registration_use {
public:
    explicit registration_use(dectradio_reg_if& of) : registration_(&of) { of.inc_usage(); }
    registration_use(const registration_use& other) : registration_use(*other.registration_) {}
    registration_use& operator=(const registration_use& other) {
        other.registration_->inc_usage();
        registration_->dec_usage();
        registration_ = other.registration_;
        return *this;
    }
    ~registration_use() { registration_->dec_usage(); }

    dectradio_reg_if* operator->() const { return registration_; }
    dectradio_reg_if& operator*() const { return *registration_; }

private:
    dectradio_reg_if* registration_;
};

class radio_masters {
public:
    virtual dectradio_reg_if* primary() const = 0; // null without a configured master
    virtual dectradio_reg_if* find(context_t reference) const = 0; // null if not found

    // Sends to the master of that registration, now or when it is up. Drops the message if the
    // registration is unknown.
    virtual void send(context_t registration, dect_message message) = 0;

    // The master whose id a handset has dialled. `ask_again`: try again later, because the handset
    // is still moving to that master, or because the primary master has been asked for the id.
    struct choice {
        enum class outcome : uint8_t { use, ask_again, unusable, unknown } result;
        dectradio_reg_if* registration = nullptr; // only set for outcome::use
    };
    virtual choice select_master(std::string_view id, std::string_view ipei) = 0;

    // The address for recorded calls if the registration has none.
    virtual text recording_address() const = 0;

protected:
    ~radio_masters() = default;
};

} // namespace tarv_os
