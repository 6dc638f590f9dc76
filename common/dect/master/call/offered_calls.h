// Decides on the calls that radios offer for their handsets: a handover, a call to the PBX, or one
// that the master serves itself.
#pragma once

#include "common/voip/sig_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

class dectmaster_call_if;
class dectmaster_ep;
class dectmaster_reg;
class dectmaster_reg_if;
struct master_context;

class offered_calls {
public:
    explicit offered_calls(master_context& master) : master_(master) {}
    // Handles a setup from the radios' listener, which gets exactly one SIG_ACCEPT.
    void offer(serial* listener, sig_event_setup& setup);

private:
    // An offered call while the master decides what to do with it.
    struct offered {
        serial& listener;
        sig_event_setup& setup;
        const dectmaster_reg& radio;
        std::string ipei;
        std::unique_ptr<facility_entity> entity;
        std::vector<event> kept; // facilities for the PBX
        bool has_media() const { return setup.media.channel != 0; }
    };
    void refuse(const offered& call, uint8_t cause = 0);
    bool hand_over(offered& call, const dectmaster_ep& endpoint);
    const dectmaster_reg_if* holder_of_call(const dectmaster_ep& endpoint) const;
    dectmaster_call_if* taken_by_monitor(const offered& call, dectmaster_ep& endpoint);
    void serve(offered& call, dectmaster_ep& endpoint);
    void call_pbx(offered& call);
    bool choose_trunk(dectmaster_ep& endpoint, sig_event_setup& setup);
    bool prepare_for_pbx(offered& call, dectmaster_ep& endpoint);
    void connect(offered& call, dectmaster_call_if& to);

    master_context& master_;
};

} // namespace tarv_os
