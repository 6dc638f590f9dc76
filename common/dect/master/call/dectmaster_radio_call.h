// The master's end of one call towards one radio.
#pragma once

#include "common/dect/master/interface/dectmaster_call_if.h"
#include "common/dect/master/radios/dectmaster_reg.h"
#include "common/os/callback_timer.h"
#include "common/voip/call_handle.h"

namespace tarv_os {

struct master_context;

// Lives until the radio has released the call, even if the master call has ended long before. Then
// asks the master by SERIAL_CLOSE to delete it.
class dectmaster_radio_call final : public serial, public dectmaster_radio_call_if {
public:
    MEM_CLASS(dectmaster_radio_call, "dectmaster_radio_call")

    dectmaster_radio_call(master_context& master, const dectmaster_reg_if& radio,
                          leg_offer::leg_kind kind, uint16_t number);

    // The leg keeps `entity`, which has decoded the radio's setup. False if the stack creates no
    // call.
    bool open(signaling& on, bool with_media, std::unique_ptr<facility_entity> entity = nullptr);
    void start(sig_event_setup setup, const std::vector<event>& facilities, uint32_t delay);
    const std::string& selected_ipei() const { return ipei_; } // empty until the leg is selected
    tarv_os::call* radio_call() const { return radio_.get_call(); }

    const char* radio_name() const override { return name_.c_str(); }
    context_t radio() const override;
    void selected() override;
    void send(event e) override;
    void send_channel(event e) override { radio_.send_to_channel(std::move(e)); }
    std::vector<event> fty_decode(const packet_list& packets) override;
    packet_list fty_encode(const std::vector<event>& facilities) override;
    packet_list fty_to_pbx(const packet_list& from_radio) override;
    packet_list fty_to_radio(const packet_list& from_pbx) override;

private:
    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t timer) override { callback_timer::expire(timer); }
    void serial_timeoutx(p_timer&, context_t timer) override { callback_timer::expire(timer); }
    void released(const sig_event_rel& rel);
    void start_now();

    master_context& master_;
    const context_t handle_;
    const std::string name_;
    const leg_offer::leg_kind kind_;
    std::string ipei_;
    bool ended_ = false;
    cause_ie disconnected_with_; // cause of SIG_DISC, kept since SIG_REL may lack it
    call_handle radio_{*this, 0};
    std::optional<sig_event_setup> held_setup_;
    callback_timer start_{*this, [this] { start_now(); }};
};

} // namespace tarv_os
