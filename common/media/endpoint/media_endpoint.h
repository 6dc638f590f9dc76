// An object in the device that sends and receives the media of a call, such as a fax machine.
#pragma once

#include "common/media/medialib.h"

namespace tarv_os {

// Borrows the media channel that a call offers. Two endpoints in the device are connected by local
// channels, after they have exchanged their descriptors through the call layer: CHANNEL_UNPAUSE,
// then from each side CHANNEL_UNPAUSE_ACK, _START and _DONE.
class media_endpoint : public serial, public medialib {
public:
    media_endpoint(const char* name, module_entity* owner, bool trace);

    void serial_event(serial* sender, event& e) override;

    bool close();                                 // if false, jb_closed() is called later
    virtual uint32_t get_id() const { return 0; } // for dumps

protected:
    virtual void channel_init(const coder_config&) {}
    virtual void channel_connect() {}
    virtual void channel_disconnect() {}
    // Afterwards, the endpoint acknowledges the CHANNEL_CONTROL.
    virtual void channel_control(serial& /*sender*/, const packet& /*control*/) {}
    virtual void other_event(serial* /*sender*/, event&) {} // such as tones and caller ids
    virtual void jb_closed() {}
    virtual packet get_channels() { return {}; } // describes our media for a local channel

private:
    enum class state : uint8_t { open, closing, closed };
    static constexpr uint16_t coder_unknown = 0xffff;

    bool media_event(event& e);
    bool line_event(event& e);
    void on_init(channel_event_init& e);

    void bind_request(serial& from) override;
    void answer_waiting_offer();
    void media_closed() override;
    void media_error(uint32_t code, const char* text, const char* source) override;

    void on_unpause(channel_event_unpause&);
    void on_unpause_ack(channel_event_unpause_ack& e);
    void on_unpause_start(channel_event_unpause_start& e);
    void on_unpause_done(channel_event_unpause_done& e);
    void send_unpause_done();
    void join(const packet& peer_channels);

    state state_ = state::open;
    // Sender of an offer that must wait until the borrowed channel is returned.
    serial_ref waiting_offer_;
    serial_ref dtmf_receiver_;
    uint16_t coder_ = coder_unknown; // codec of the first CHANNEL_INIT

    uint32_t token_; // distinguishes answers to the last CHANNEL_UNPAUSE from older ones
    uint32_t peer_token_ = 0;
    // State that is kept until the old media channel has closed.
    bool done_is_due_ = false;
    packet peer_channels_;
};

} // namespace tarv_os
