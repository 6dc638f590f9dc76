// The registrar for phones of one domain.
#pragma once

#include "common/lib/list.h"
#include "common/lib/str.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/voip/ras_event.h"

#include <unordered_map>

namespace tarv_os {

class sip_registration;

// Connects registering endpoints with the call layer, which decides about them by RAS events. The
// registrar belongs to its provider until it has been stopped. Its endpoints end with it. The list
// element links it into the list of its port.
class sip_registrar final : public serial, public list_element {
public:
    MEM_CLASS(sip_registrar, "sip_registrar")

    sip_registrar(sip_provider& provider, const text& local_domain);
    ~sip_registrar() override;

    void serial_event(serial* sender, event& e) override;
    void update(); // call this when trace switches have changed
    bool accepts_domain(str::view domain) const;

    // Returns a context for the discovery request. The answer has the same context, which leads
    // back to the registration. The context is valid until forget_discovery().
    context_t queue_discovery(sip_registration& asking);
    void forget_discovery(context_t context) { discoveries_.erase(context); }

    trace_switch note; // enabled by "/dbg-trace"
    sip_provider& provider;
    text local_domain;
    const uint16_t local_port;

private:
    void on_start(ras_event_start&);
    void on_stop(ras_event_stop&);
    void on_set_id(ras_event_set_gk_id& e);
    void on_verify(ras_event_registration_verify& e);
    void on_data(ras_event_tarvelonics_data& e);
    void on_command(ras_event_non_standard_info& e);
    template <class Answer, void (sip_registration::*Handler)(const Answer&)>
    void pass_on(Answer& answer);
    void leave_port();

    sip_port* port_ = nullptr; // null unless the registrar is started
    std::unordered_map<context_t, sip_registration*> discoveries_;
    context_t last_context_ = 0;
};

} // namespace tarv_os
