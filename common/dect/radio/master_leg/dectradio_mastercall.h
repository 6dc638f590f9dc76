// The ordinary leg of a radio call towards the master.
#pragma once

#include "common/dect/radio/master_leg/dectradio_reg_call.h"
#include "common/dect/radio/master_leg/leg_conference.h"
#include "common/dect/radio/master_leg/leg_hold.h"
#include "common/dect/radio/master_leg/leg_transfer.h"
#include "common/dect/radio/master_leg/master_leg.h"
#include "common/dect/radio/master_leg/party_lookup.h"

namespace tarv_os {

// Knows the state of the call and who is at its other end, and relays between master and radio call
// what it doesn't deal with itself.
class dectradio_mastercall : public dectradio_reg_call, public radio_master_leg {
public:
    MEM_CLASS_DESCRIBED(dectradio_mastercall, "dectradio_mastercall", describe)

    dectradio_mastercall(radio_context& radio, master_leg_owner& owner,
                         dectradio_reg_if& registration, call_direction direction, unsigned number,
                         std::unique_ptr<facility_entity> entity);
    ~dectradio_mastercall() override;

    unsigned number() const override { return number_; }
    master_leg_state state() const override { return state_; }
    transfer_step step() const override { return transfer_.step(); }
    call_direction direction() const override { return direction_; }
    bool was_connected() const override { return was_connected_; }
    bool is_held() const override { return hold_.by_remote(); }
    bool takes_dtmf() const override { return takes_dtmf_; }
    const endpoint_addr& remote() const override { return remote_; }
    const char* transfer_id() const override { return transfer_id_.c_str(); }
    packet channels() const override { return channels_; }

    void send_to_master(event e, std::vector<event> facilities = {}) override;
    void send_master_facility(event facility) override;
    void deliver(sig_event_setup setup, keep for_later) override;
    void replay_kept() override;

    void send_channel_event(event e) override;
    void local_hold() override { hold_locally(true); }
    void local_retrieve() override { hold_locally(false); }
    void remote_hold() override;
    void remote_retrieve(when retrieved) override;
    void call_waiting() override;

    bool deflect(event initiate) override { return transfer_.start(std::move(initiate)); }
    bool transfer_to(radio_master_leg& target) override;
    void expect_initiate(radio_master_leg& target) override;
    void expect_reroute(radio_master_leg& target) override;
    void complete_for(radio_master_leg& transferred) override;
    leg_transfer& transfer() { return transfer_; }

    void open_conference_leg(const party_number& unit) override { conference_.open(unit); }
    void close_conference_leg() override { conference_.close(); }

    void write_xml(xml_body_node call) const override;

protected:
    struct names {
        const char* serial = "DECTRADIO-MASTERCALL";
        const char* log = "RADIOCALL-MASTER";
    };
    dectradio_mastercall(radio_context& radio, master_leg_owner& owner,
                         dectradio_reg_if& registration, call_direction direction, unsigned number,
                         std::unique_ptr<facility_entity> entity, const names& called);

    void on_channel_event(event e) override;
    void on_channel_closed() override {}
    void ended() override {} // the radio call removes it

    virtual void pass_to_owner(event e, std::vector<event> facilities);
    virtual void query_directory() { lookup_.start(remote_.number); }
    static void describe(const void* object, packet& into); // for memory dumps

    master_leg_owner& owner_;

private:
    friend class dectradio_confcall;
    friend class leg_conference;

    void serial_timeout(context_t timer) override { part_timer::expire(timer); }
    void enter(master_leg_state state) { state_ = state; }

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

    void on_identify(fty_event_ct_identify&);
    void on_identified(fty_event_ct_identify_result& e);
    void on_initiated(fty_event_ct_initiate_result& e);
    void on_diverted(fty_event_diversion_callreroute_result& e);
    void on_transferred(fty_event_ct_complete& e);
    void on_picked_up(fty_event_cp_pick_exe& e);
    void on_name(fty_event_name_identification& e);
    void on_hold_notify(fty_event_hold_notify&);
    void on_remote_hold(fty_event_remote_hold&);
    void on_retrieve_notify(fty_event_retrieve_notify&);
    void on_remote_retrieve(fty_event_remote_retrieve&);

    // ---- To the master
    void on_own_setup(sig_event_setup& e);
    void on_own_info(sig_event_info& e);
    void on_own_alert(sig_event_alert&);
    void on_own_conn(sig_event_conn&);
    void waited_too_long();

    void set_remote(const party_number& number, const ucs2_text& alias);
    void query_unknown_name();
    void name_found(const std::string& name);

    void init_channel(coder_config config);
    void hold_locally(bool hold);
    void held_by_remote(leg_hold::remote how);
    void media_are_back();

    const call_direction direction_;
    const unsigned number_;
    master_leg_state state_ = master_leg_state::init;
    bool was_connected_ = false;
    bool takes_dtmf_ = false;
    endpoint_addr remote_;
    packet channels_;
    cause_ie release_cause_;
    std::string transfer_id_;

    // The master's setup, for a radio call that can't take it yet.
    struct kept_setup {
        event setup;
        std::vector<event> facilities;
    };
    bool keeps_setup_ = false;
    std::optional<kept_setup> kept_;

    leg_hold hold_;
    bool retrieve_later_ = false; // when the media are back
    leg_transfer transfer_;
    leg_conference conference_;
    party_lookup lookup_;
    part_timer waiting_timer_{*this, [this] { waited_too_long(); }};
};

std::unique_ptr<radio_master_leg> make_mastercall(radio_context& radio, master_leg_owner& owner,
                                                  dectradio_reg_if& registration,
                                                  call_direction direction, unsigned number,
                                                  std::unique_ptr<facility_entity> entity);

} // namespace tarv_os
