// A registration at a master, as calls and handsets see it, and the radio's choice among them.
#pragma once

#include "common/dect/broadcast_children.h"
#include "common/dect/protocol/dect_message.h"
#include "common/voip/call_end.h"
#include "common/voip/number_settings.h"

namespace tarv_os {

// Where a master wants names to be looked up.
struct directory_settings {
    std::string server; // empty: the own directory
    std::string user;
    std::string password;
    std::string base;
    std::string name_attributes; // with commas between them
    std::string number_attributes;
};

// What the calls on it have from its master.
struct master_settings {
    directory_settings directory;
    number_settings numbers;
    bool mirror = false; // it mirrors another master, which serves for it
    text conf_unit_number;
    text region_code;
    text record; // where conversations are recorded
};

class dectradio_reg_if {
public:
    virtual context_t reference() const = 0; // a number that handsets keep; 0 is none
    virtual shared_signaling master_signaling() const = 0;
    virtual call* listen_call() const = 0; // at which the master calls, or null
    virtual const master_settings& settings() const = 0;

    // Only a broadcast registration has radios below it, and a signaling for the calls to them.
    virtual broadcast_children* children() { return nullptr; }
    virtual shared_signaling child_signaling() const { return {}; }
    // Owns a leg whose call goes on at those radios, until it sends SERIAL_CLOSE to the serial that
    // this returns.
    virtual serial* keep_leg(std::unique_ptr<serial>) { return nullptr; }

protected:
    virtual ~dectradio_reg_if() = default; // its friends could delete it

private:
    friend class registration_use;
    friend class dectradio_master_bc_reg; // whose calls use the registration that it belongs to
    virtual void inc_usage() = 0;
    virtual void dec_usage() = 0; // a learned one without any use ends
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
    virtual dectradio_reg_if* find(context_t reference) const = 0; // or null

    // To the master of that registration, now or when it is up. Dropped for an unknown one.
    virtual void send(context_t registration, dect_message message) = 0;

    // The master with that id, for a handset that has dialled it. The handset moves there when it
    // belongs to another one, or the primary master is asked for the id: then ask again.
    struct choice {
        enum class outcome : uint8_t { use, ask_again, unusable, unknown } result;
        dectradio_reg_if* registration = nullptr; // to `use`
    };
    virtual choice select_master(std::string_view id, std::string_view ipei) = 0;

    // Where conversations are recorded when the registration says nothing.
    virtual text recording_address() const = 0;

protected:
    ~radio_masters() = default;
};

} // namespace tarv_os
