// Joins a call of the PBX with the handset's call on the radios.
#pragma once

#include "common/dect/master/call/handset_dialling.h"
#include "common/dect/master/call/master_call_media.h"
#include "common/dect/master/call/master_call_record.h"
#include "common/dect/master/interface/dectmaster_call_if.h"

namespace tarv_os {

struct running_trunk;

// Lives until the PBX has released the call, then asks the master by SERIAL_CLOSE to delete it.
class dectmaster_call final : public serial, public dectmaster_call_if {
public:
    MEM_CLASS(dectmaster_call, "dectmaster_call")
    using from = master_call_table::from;

    dectmaster_call(master_context& master, const std::string& ipei, from side, uint64_t number);

    // Opens the side of the call towards the PBX.
    void begin(shared_signaling on, sig_event_setup& setup);

    uint64_t number() const { return number_; } // each new call gets a higher number
    const std::string& ipei() const { return record_.ipei(); }
    call_handle& pbx() { return pbx_; } // the handle is empty if the stack couldn't create a call
    void clear(); // clears the call for an administrator, unless it is already ending

    void write_xml(xml_body_node parent) const;

    // ---- dectmaster_call_if
    void radio_event(dectmaster_radio_call_if* leg, event e) override;
    void radio_channel_event(dectmaster_radio_call_if* leg, event e) override;
    std::vector<event> fty_decode(const packet_list& packets) override;
    packet_list fty_encode(const std::vector<event>& facilities) override;
    dectmaster_ep* get_ep() const override;

private:
    using phase = master_call_phase;
    using leg = dectmaster_radio_call_if;

    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t timer) override { callback_timer::expire(timer); }
    void serial_timeoutx(p_timer&, context_t timer) override { callback_timer::expire(timer); }

    void open_pbx_side(shared_signaling on, bool with_media);
    void to_pbx(event e);
    void end(const sig_event_rel& rel);
    void no_response();

    // ---- dectmaster_call_pbx.cpp: events of the PBX's side
    void pbx_event(event& e);
    void pbx_channel_event(event& e);
    void pbx_event_while_offered(event& e);
    void on_pbx_setup_ack(sig_event_setup_ack& ack, leg& to);
    void on_pbx_call_proc(sig_event_call_proc& proc, leg& to);
    void on_pbx_progress(sig_event_progress& progress, leg& to);
    void on_pbx_alert(sig_event_alert& alert, leg& to);
    void on_pbx_conn(sig_event_conn& conn, leg& to);
    void on_pbx_channels(sig_event_channels& channels, leg& to);
    void on_pbx_facility(sig_event_facility& facility, leg& to);
    void on_pbx_disc(sig_event_disc& disc);
    void on_pbx_rel(sig_event_rel& rel);
    const running_trunk* other_trunk(const cause_ie& cause) const;
    void move_to(const running_trunk& trunk);

    // ---- dectmaster_call_radio.cpp: events of the legs
    void offer_event(leg& from, event& e);
    void select_leg(leg& chosen, event answer);
    void on_offer_released(sig_event_rel& rel, leg& from);
    void selected_event(leg& from, event& e);
    void on_setup(sig_event_setup& setup, leg& from);
    void on_info(sig_event_info& info, leg& from);
    void on_channels(sig_event_channels& channels, leg& from);
    void on_call_proc(sig_event_call_proc& proc, leg& from);
    void on_alert(sig_event_alert& alert, leg& from);
    void on_conn(sig_event_conn& conn, leg& from);
    void on_facility(sig_event_facility& facility, leg& from);
    void on_user_info(sig_event_user_info& info, leg& from);
    void on_disc(sig_event_disc& disc, leg& from);
    void on_rel(sig_event_rel& rel, leg& from);
    bool leg_clears(cause_ie& cause, leg& from, const char* step);

    master_context& master_;
    const uint64_t number_; // pages and logs show only the lower 32 bits
    master_call_record record_;

    call_handle pbx_{*this, 0};
    phase phase_ = phase::begun;
    bool ended_ = false;
    octets pbx_display_; // display text from the PBX, held until a leg is selected
    size_t trunk_retries_ = 0;
    bool moves_on_ = false; // the call moves to another trunk after the release

    master_call_media media_;
    handset_dialling dialling_{master_, *this, pbx_};
    callback_timer response_timer_; // runs until a radio delivers a call from the PBX
};

} // namespace tarv_os
