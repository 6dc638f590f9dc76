// A call of a handset without user. The master collects the dialled digits, and connects the
// handset with the emergency registration or with the test calls of a deployment.
#pragma once

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/dectmaster_ep.h"

namespace tarv_os {

class dectmaster_reg;

// Lives until both sides have released, then asks the master by SERIAL_CLOSE to delete it.
class dectmaster_sys_call final : public serial, public dectmaster_ep_monitor {
public:
    MEM_CLASS(dectmaster_sys_call, "dectmaster_sys_call")

    dectmaster_sys_call(master_context& master, const dectmaster_ep& caller,
                        const dectmaster_reg& radio, uint16_t number);
    void start(const dectmaster_reg& radio, serial* offered_by, sig_event_setup& setup);

    context_t radio() const { return radio_; } // handle of the radio

private:
    enum side : context_t { handset_side, far_side };

    void serial_event(serial* sender, event& e) override;
    void pass_on(call_handle& from, call_handle& to, event& e);
    void released(call_handle& side, call_handle& other);

    void dialled(const sig_event_info& info);
    void number_complete();
    void login_complete();
    struct call_names {
        const char *call, *facilities, *channel;
    };
    bool call(shared_signaling on, const call_names& names, party_number called);
    void play(uint8_t signal);
    void clear(uint8_t signal);

    // ---- dectmaster_ep_monitor: after a login the handset registers
    void endpoint_changed(dectmaster_ep* replacement) override;
    bool offer_registration_up(const ras_event_registration_up& up) override;
    void registration_up(const ras_event_registration_up& up) override;
    void registration_down(const ras_event_registration_down& down) override;
    void login_failed();

    master_context& master_;
    const std::string ipei_;
    const context_t radio_;
    party_number caller_;
    party_number number_; // digits dialled so far
    call_media offer_;    // media offer of the handset, until it is sent to the far end
    call_handle handset_{*this, handset_side};
    call_handle far_{*this, far_side};
    // Keys are evaluated only while the handset dials.
    enum class phase : uint8_t { dials, awaits_login, cleared };
    phase phase_ = phase::dials;
    bool ended_ = false;
};

} // namespace tarv_os
