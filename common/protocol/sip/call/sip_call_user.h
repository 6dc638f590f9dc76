// The call object that the call layer holds.
#pragma once

#include "common/protocol/sip/interface/sip_signaling.h"

#include <deque>

namespace tarv_os {

// Digits may be sent in RTP and by INFO, until the peer has used one of these ways.
class sip_dtmf_transport {
public:
    bool by_rtp() const { return by_rtp_; }
    bool by_info() const { return by_info_; }
    void only_by_rtp() { by_info_ = false; }
    void only_by_info() { by_rtp_ = false; }

private:
    bool by_rtp_ = true, by_info_ = true;
};

// Connects the call layer with one sip_call, or listens for calls on its interface. The interface
// owns it until the call layer closes it.
class sip_call_user final : public call, public sip_listening, public sip_owned_by_interface {
public:
    MEM_CLASS_DESCRIBED(sip_call_user, "sip_call_user", describe)

    sip_call_user(sip_signaling& sig_app, uint32_t call_flags, const char* name, bool traced);
    // Stops listening, and releases a call that is still up.
    ~sip_call_user() override;

    serial* create_channel(int kind, serial& user, context_t context, const char* name,
                           uint32_t options) override;
    void serial_event(serial* sender, event& e) override;

    sip_call* linked_call() const { return call_; }
    // The channel that was created last; null if there is none.
    sip_channel* channel() const { return channel_; }
    // True while SIG_REL waits for the channel to close.
    bool release_postponed() const { return static_cast<bool>(postponed_release_); }

    void report_error(uint32_t code, const char* message);
    void coder_selection_failed();
    void media_config_failed();

    trace_switch note; // enabled by the provider's "/dbg-trace"
    sip_signaling& sig_app;
    sip_dtmf_transport digits;
    const bool sends_rtp_dtmf; // set by a call flag

private:
    friend class sip_call;

    struct offer {
        serial_ptr<sip_call> call;
        event setup; // the SIG_SETUP; empty when it has been sent
    };

    static void describe(const void* object, packet& into);

    // Functions of a listener
    void add_offer(sip_call& offered, event setup);
    void send_first_offer();
    void on_listen(sig_event_listen&);
    void on_listen_cancel(sig_event_listen_cancel&);
    void on_accept(sig_event_accept& accept);
    void stop_listening();

    // Functions of a call object that has a call
    bool postpone_release(event& release); // false if no channel has to close first
    void release_without_call();
    void on_close(serial_event_close& close);

    sip_call* call_ = nullptr;
    sip_channel* channel_ = nullptr;
    std::vector<std::unique_ptr<sip_channel>> channels_;
    event postponed_release_;
    // Calls offered to this listener; a SIG_ACCEPT answers the first offer.
    std::deque<offer> offers_;
};

} // namespace tarv_os
