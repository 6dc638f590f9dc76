// Parts that the test setups for whole protocol stacks have in common.
#pragma once

#include "common/os/kernel.h"
#include "test/os/timer.h"
#include "test/unit/rig/call_layer.h"
#include "test/unit/rig/running_time.h"

#include <cstring>

namespace tarv_os {

// Answers the kernel calls of protocol stacks. Uptime follows the timers, starting at one second.
class stack_kernel final : public no_script {
public:
    uint32_t random = 1000;
    uint32_t random_step = 0; // difference between one random number and the next
    uint32_t unique_id = 77;
    int32_t unique_id_step = 0;
    uint32_t srtp_mips = 0;
    std::string debug; // debug output of the modules, one line per block

    script_element next_step_of(const char* object) override {
        if (strcmp(object, "kernel") && strcmp(object, "test_watch"))
            return {};
        const std::array values{random += random_step, unique_id += unique_id_step, uptime(),
                                srtp_mips};
        if (values != std::exchange(values_, values))
            step_ = element_of(lib_string(
                "<chk><get_random ret='%u'/><box_unique_id ret='%u'/><get_uptime ret='%u'/>"
                "<_servlet_websocket/>"
                "<get_timestamp ret='0'/><srtp_mips ret='%u'/><sip_call_deleted/><_TLS_SOCKET/>"
                "<_media_initialize/><change_irql/><_rtp_channel/><STUN_RTP_SUCCESS/>"
                "<STUN_RTCP_SUCCESS/><STUN_T38UDP_SUCCESS/><ICE_LITE/><ICE_CHECK/><ICE_NOMINATED/>"
                "<ICE_PRFLX_FOUND/><ICE_SWITCHING_ROLE/><_DTLS_SRTP/><_DTLS_SRTP_FAILED/>"
                "<mode mod='PBX0' name='started'/><mode mod='GW-DECT' name='started'/>"
                "<mode mod='DECT/MASTER' name='started'/><mode mod='DECT/RADIO' name='started'/>"
                "<_pbx_connector_intern/><_pbx_pickup_req/>"
                "<_pbx_im_session/><_pbx_client_session/><_pbx_client_call/><_pbx_client_makecall/>"
                "<_pbx_client_gui_session/><_pbx_client_ep_request/><PICKUP_OK/><PICKUP_FAILED/>"
                "<_pbx_client_contact/><_pbx_client_contact_call/><_pbx_client_ldap/>"
                "<_pbx_client_im_session/><_pbx_client_im_call/><_pbx_client_im_meeting/>"
                "<_dummyvoip_call_state/><_dummyvoip_signaling/><_dummyvoip_channel/>"
                "<_dummyvoip_call_user/><_dummyvoip_media_channel/>"
                "<_PBX_WEBSOCKET_SESSION/><_PBX_WEBSOCKET_SIG/><_PBX_WEBSOCKET_SUBSCRIPTION/></"
                "chk>",
                values[0], values[1], values[2], values[3]));
        return step_;
    }
    void debug_text(std::string_view text) override { (debug += text) += '\n'; }

private:
    uint32_t uptime() const { return 1 + (the_kernel().ticks() - started_) / ticks_per_second; }

    const uint32_t started_ = the_kernel().ticks();
    std::array<uint32_t, 4> values_{};
    script_element step_;
};

// Lets time pass. As on a device, the events of one timer are handled before the next timer
// expires. Needs a running_time.
inline void run_for(uint32_t ticks) {
    const uint64_t until = the_kernel().timers.now() + ticks;
    for (serial_queue_run(); auto* due = the_kernel().timers.advance(until); serial_queue_run())
        static_cast<script_timer*>(due)->expire();
}

template <class Instance>
std::unique_ptr<Instance> start_module(const std::string& kind, const std::string& name,
                                       const std::string& rest = {}) {
    modman::start_cmdline((kind + " " + name + " " + rest).c_str());
    return std::unique_ptr<Instance>(dynamic_cast<Instance*>(modman::find(name.c_str())));
}

// Makes an event recorder available to start lines, as a module.
template <class Recorder>
struct recording_module final : Recorder, module_entity {
    explicit recording_module(arguments args) : Recorder(args[0]), module_entity(args[0]) {}
    serial* get_serial() override { return this; }
};
inline module_of<recording_module<event_recorder<>>> recording_log_kind("test_recording_log");

} // namespace tarv_os
