// A radio's registration at a master.
#pragma once

#include "common/dect/broadcast_children.h"
#include "common/dect/dect_registration.h"
#include "common/dect/radio/broadcast/dectradio_master_bc_reg.h"
#include "common/dect/radio/interface/dectradio_reg_if.h"
#include "common/dect/radio/registration/handset_announcer.h"
#include "common/dect/radio/registration/master_link.h"
#include "common/dect/radio/registration/master_profile.h"

namespace tarv_os {

struct radio_parts;

packet radio_alias(const radio_context& radio); // alias under which the radio registers at masters

// Configured registrations stay as long as the radio. A learned one, to which a master has referred
// a handset or a call, sends SERIAL_CLOSE to the radio when it is no longer used.
class dectradio_reg final : public serial, public dectradio_reg_if {
public:
    MEM_CLASS(dectradio_reg, "dectradio_reg")

    struct config {
        enum class origin : uint8_t { configured, extra, test, learned } from;
        dect_registration_target master;
        uint16_t port = 0;
        uint16_t broadcast_radios_port = 0;
        uint16_t broadcast_master_port = 0;
        uint32_t delay = 0;      // seconds to wait before registering
        uint32_t test_index = 0; // number of a test registration
    };
    dectradio_reg(radio_parts& parts, const config& given);
    ~dectradio_reg() override;

    // ---- Interface for calls
    context_t reference() const override { return number_; }
    shared_signaling master_signaling() const override { return link_.shared(); }
    call* listen_call() const override { return listener_; }
    const master_settings& settings() const override { return profile_.settings(); }

    // ---- The master
    bool learned() const { return from_ == config::origin::learned; }
    bool ending() const { return ending_; }
    // True if the master has one of these addresses.
    bool is_at(const ip_addr& addr, const ip_addr& alternate) const;
    const ip_addr& configured_address() const { return at_.addr; }
    uint16_t port() const { return port_; }
    // False at a standby master that hasn't taken over.
    bool usable() const { return link_.up() || settings().mirror; }
    const master_profile& profile() const { return profile_; }
    void apply(const radio_info& received); // settings from the master
    void all_users_told() { users_complete_ = true; }
    bool users_complete() const { return users_complete_; }

    master_link& link() { return link_; }
    const master_link& link() const { return link_; }
    void change_key(const octets& key);
    ip_addr broadcast_address() const;
    std::string broadcast_xml() const;

    // ---- Open requests for handsets
    void inc_request();
    void dec_request();
    void end_unused(); // ends a learned registration without uses and requests

private:
    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t timer) override { callback_timer::expire(timer); }
    void on_up(ras_event_registration_up& e);
    void on_down(ras_event_registration_down& e);
    void on_setup(sig_event_setup& setup);
    void on_message(ras_event_tarvelonics_data& e);
    void on_listen_cancelled(sig_event_listen_cancel_complete&);
    void on_unregistered(ras_event_unregister_confirm&);

    void inc_usage() override;
    void dec_usage() override;
    void count(uint32_t& counter, int step, const char* what);
    void close();

    radio_parts& parts_;
    const context_t number_;
    const config::origin from_;
    const dect_registration_target at_;
    const uint16_t port_;
    // Declared before link_, so that its timer is created before the signaling.
    handset_announcer announcer_{*this, parts_, number_};
    master_link link_;
    master_profile profile_;
    bool users_complete_ = false;                        // the master has sent all handsets
    std::unique_ptr<dectradio_master_bc_reg> broadcast_; // null if learned() or without a stack
    serial_ptr<call> listener_;
    bool ending_ = false;

    uint32_t usages_ = 0;
    uint32_t requests_ = 0;
    uint32_t losses_ = 0; // failed attempts since the registration was last up
};

} // namespace tarv_os
