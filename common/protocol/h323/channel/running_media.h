// The selected media while they are running.
#pragma once

#include "common/protocol/h323/channel/h245_session.h"

namespace tarv_os {

// Media quality data for the call layer.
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

// Applies each selection to the RTP channel and reports it to the call layer.
class running_media {
public:
    running_media(medialib& engine, channel_owner& call, const local_media& local,
                  h245_session& session, const h323_channel_config& config)
        : engine_(engine), call_(call), local_(local), session_(session),
          ice_trace_(config.ice_trace) {}

    enum class cause : uint8_t { change, selection, answer }; // the last two are always reported
    // Call after each new selection, with the peer's descriptor if there is one. Returns the media
    // for the other leg.
    call_media media_update(const channels* peer = nullptr, cause why = cause::change);
    call_media selected(const channels* peer = nullptr) const; // returns the same media again
    // Returns an offer of the peer's media. If audio is running, the offer has all audio codecs of
    // the peer, because the other leg may lack the running one. A relay can't change its codec, so
    // it offers only that.
    call_media offer() const;
    call_media refusal() const; // the same media, because the peer has refused to change them
    void add_statistics(const channel_event_media_statistics& report);
    // Many callers get the media of a ringing phone only with the answer. If such media fail, they
    // begin again with the answer, or at once if the call has been answered since. Returns false
    // for media that began with the answer or later.
    bool begin_again();
    void answered();

    // A peer that holds the call or is on hold may have closed its media. The retrieval brings new
    // ones, but after a transfer only when the new party answers.
    bool peer_may_have_closed() const { return began_during_hold_ || is_on_hold(); }

    void set_fast_start_used() { fast_start_used_ = true; }
    void pause() { fast_start_used_ = false; }

    channels_type descriptor_type() const; // type of the descriptor for the call layer

private:
    bool is_on_hold() const;
    bool rings() const;
    void configure_media(const media_selection& selected, const channels* peer,
                         const call_media& shown, bool answered);
    void report(const media_selection& selected, const channels* peer, const char* security);

    medialib& engine_;
    channel_owner& call_;
    const local_media& local_;
    h245_session& session_;
    const bool ice_trace_;
    bool fast_start_used_ = false;
    bool began_during_hold_ = false;
    bool began_early_ = false; // before the answer to an incoming call
    bool begins_again_ = false;
    media_config config_; // the last one
    media_statistics statistics_;
};

} // namespace tarv_os
