// The ordinary leg of a radio call towards the master.
#pragma once

#include "common/dect/radio/master_leg/dectradio_reg_call.h"
#include "common/dect/radio/master_leg/leg_conference.h"
#include "common/dect/radio/master_leg/leg_transfer.h"
#include "common/dect/radio/master_leg/mastercall_media.h"
#include "common/dect/radio/master_leg/remote_party.h"

namespace tarv_os {

// Tracks the state of the call. Relays events between master and radio call, except those that this
// leg or its parts handle.
class dectradio_mastercall : public dectradio_reg_call, public radio_master_leg {
public:
    MEM_CLASS_DESCRIBED(dectradio_mastercall, "dectradio_mastercall", describe)

    dectradio_mastercall(radio_context& radio, master_leg_owner& owner,
                         dectradio_reg_if& registration, call_direction direction, unsigned number,
                         std::unique_ptr<facility_entity> entity);
    ~dectradio_mastercall() override;

    void leave_call(std::unique_ptr<radio_master_leg> self) override;
    unsigned number() const override { return number_; }
    master_leg_state state() const override { return state_; }
    transfer_step step() const override { return transfer_.step(); }
    call_direction direction() const override { return direction_; }
    bool was_connected() const override { return was_connected_; }
    const endpoint_addr& remote() const override { return remote_.address(); }

    leg_transfer& transfer() override { return transfer_; }
    mastercall_media& media() override { return media_; }
    using dectradio_reg_call::has_channel;
    using dectradio_reg_call::send_to_channel;
    void media_are_back();

    void send_to_master(event e, std::vector<event> facilities = {}) override;
    void send_master_facility(event facility) override;
    void deliver(sig_event_setup setup, keep for_later) override;
    void replay_kept() override;

    void remote_hold() override;
    void remote_retrieve(when retrieved) override;
    void call_waiting() override;

    void open_conference_leg(const party_number& unit) override { conference_.open(unit); }
    void close_conference_leg() override { conference_.close(); }

    void write_xml(xml_body_node call) const override;

protected:
    struct role {
        const char* serial = "DECTRADIO-MASTERCALL";
        const char* log = "RADIOCALL-MASTER";
        bool looks_up_names = true; // looks up the name of the remote party
    };
    dectradio_mastercall(radio_context& radio, master_leg_owner& owner,
                         dectradio_reg_if& registration, call_direction direction, unsigned number,
                         std::unique_ptr<facility_entity> entity, const role& as);

    void on_channel_event(event e) override { media_.from_channel(std::move(e)); }
    void on_channel_closed() override {}
    void ended() override; // the radio call then removes this leg

    virtual void pass_to_owner(event e, std::vector<event> facilities);
    static void describe(const void* object, packet& into); // for memory dumps

private:
    void serial_timeout(context_t timer) override { callback_timer::expire(timer); }
    void enter(master_leg_state state);

    // ---- From the master
    void on_master_signal(event e, std::vector<event> facilities) override;
    void on_setup(sig_event_setup& e);
    void on_setup_ack(sig_event_setup_ack&);
    void on_call_proc(sig_event_call_proc&);
    void on_alert(sig_event_alert& e);
    void on_conn(sig_event_conn& e);
    void on_disc(sig_event_disc&);
    void on_rel(sig_event_rel& e);
    void call_ends();

    // ---- To the master
    void on_own_setup(sig_event_setup& e);
    void on_own_info(sig_event_info& e);
    void on_own_alert(sig_event_alert&);
    void on_own_conn(sig_event_conn&);
    void waited_too_long();

    void name_found(const std::string& name);

    master_leg_owner& owner_;
    const call_direction direction_;
    const unsigned number_;
    master_leg_state state_ = master_leg_state::init;
    bool was_connected_ = false;
    bool retrieve_later_ = false; // retrieve the call when the media have resumed
    serial_ref last_owner_;       // set when the leg has left its radio call; may be deleted

    // The master's setup, for a radio call that can't take it yet.
    struct kept_setup {
        event setup;
        std::vector<event> facilities;
    };
    bool keeps_setup_ = false;
    std::optional<kept_setup> kept_;

    // Declared before the transfer, which also has a timer: scripts see in which order timers are
    // created.
    callback_timer waiting_timer_{*this, [this] { waited_too_long(); }};
    leg_transfer transfer_;
    leg_conference conference_;
    mastercall_media media_;
    remote_party remote_;
};

std::unique_ptr<radio_master_leg> make_mastercall(radio_context& radio, master_leg_owner& owner,
                                                  dectradio_reg_if& registration,
                                                  call_direction direction, unsigned number,
                                                  std::unique_ptr<facility_entity> entity);

} // namespace tarv_os
