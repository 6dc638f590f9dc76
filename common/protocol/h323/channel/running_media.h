// The media that were selected, as they run.
#pragma once

#include "common/protocol/h323/channel/h245_session.h"

namespace tarv_os {

// What the call logic is told about the quality of the media.
class media_statistics {
public:
    void begin(const media_selection& selected, bool encrypted);
    void add(const channel_event_media_statistics& report);
    sig_event_media_info info() const { return {.recv = recv_.shown, .xmit = xmit_.shown}; }

private:
    struct average {
        uint64_t sum = 0;
        uint32_t count = 0;
        void add(uint32_t value, uint32_t& mean, uint32_t& maximum);
    };
    struct direction {
        sig_event_media_info::direction shown;
        average jitter, round_trip;
    };
    direction recv_, xmit_;
};

// Hands each selection to the RTP channel, and tells the call logic of it.
class running_media {
public:
    running_media(medialib& engine, channel_call& call, const local_media& local,
                  h245_session& session, const h323_channel_config& config)
        : engine_(engine), call_(call), local_(local), session_(session),
          ice_trace_(config.ice_trace) {}

    enum class cause : uint8_t { change, selection, answer }; // the last two are always reported
    // After a new selection, with the peer's descriptor if there is one. The result is for the
    // other leg.
    call_media media_update(const channels* peer = nullptr, cause why = cause::change);
    call_media selected(const channels* peer = nullptr) const; // that again
    void add_statistics(const channel_event_media_statistics& report);

    void note_fast_start() { fast_start_used_ = true; }
    void pause() { fast_start_used_ = false; }

    channels_type descriptor_type() const; // of what goes to the call logic

private:
    void run(const media_selection& selected, const channels* peer, const call_media& shown,
             bool answered);
    void report(const media_selection& selected, const channels* peer, const char* security);

    medialib& engine_;
    channel_call& call_;
    const local_media& local_;
    h245_session& session_;
    const bool ice_trace_;
    bool fast_start_used_ = false;
    media_statistics statistics_;
};

} // namespace tarv_os
