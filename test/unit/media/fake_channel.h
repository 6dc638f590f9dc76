// A media channel without a network, for tests of its users.
#pragma once

#include "common/lib/format.h"
#include "common/media/medialib.h"
#include "common/os/debug.h"

#include <functional>
#include <gtest/gtest.h>

namespace tarv_os {

// Replaces an RTP channel, and writes each function call to the debug output.
struct fake_channel final : serial, media_channel {
    enum class kind { rtp, local }; // a `local` channel can't be lent
    static inline std::vector<std::unique_ptr<fake_channel>> all;
    static inline kind next_kind = kind::rtp;
    static inline std::function<void(media_user&)> activated = [](media_user&) {};

    fake_channel() : serial("MEDIA-CH") {}
    static media_channel* make(media_user&, const rtp_channel_config&, const media_services&) {
        return all.emplace_back(new fake_channel).get();
    }

    const kind kind_ = next_kind;
    bool lent = false;
    bool closed = false;

    void note(const std::string& operation) {
        EXPECT_FALSE(closed) << operation;
        debug::print(operation + ";");
    }

    bool bind(serial& binder) override {
        EXPECT_FALSE(closed || lent);
        lent = kind_ == kind::rtp;
        if (lent)
            reports_to = nullptr;
        send(binder, channel_event_media_bind_complete{.channel = lent ? this : nullptr});
        return lent;
    }
    void media_unbind(serial& owner) override {
        EXPECT_TRUE(!closed && lent);
        lent = false;
        reports_to = nullptr;
        send(owner, channel_event_media_unbind_complete{});
    }
    void close() override {
        EXPECT_FALSE(closed || lent);
        closed = true;
        reports_to = nullptr;
    }
    void activate() override {
        EXPECT_FALSE(closed);
        activated(*reports_to);
    }

    void local_config(const srtp_key& key, const candidate_section& audio,
                      const candidate_section&) override {
        note(lib_string("local_config %x %u", key.suite, audio.candidates.size()));
    }
    void media_config(const struct media_config& remote) override {
        const bool has_ice = remote.peer_ice && !remote.peer_ice->candidates.empty();
        note(lib_string("media_config %u %#a:%u%s%s", remote.media_type, remote.addr,
                        remote.rtp_port, has_ice ? " ice" : "",
                        remote.dtls_role == tls_role::none     ? ""
                        : remote.dtls_role == tls_role::client ? " active"
                                                               : " passive"));
    }
    void sendrecv() override { note("sendrecv"); }
    void recvonly() override { note("recvonly"); }
    void sendonly() override { note("sendonly"); }
    void inactive() override { note("inactive"); }
    void t38_pass_through(bool on) override { note(lib_string("pass_through %u", on)); }
    void ph_send(packet data, uint32_t timestamp, uint32_t payload_type) override {
        note(lib_string("ph_send %s %u %u", data.str(), timestamp, payload_type));
    }
    void ph_fax_send(uint16_t control, packet data) override {
        note(lib_string("ph_fax_send %u %s", control, data.str()));
    }
    void rtp_dtmf(char digit) override { note(std::string("rtp_dtmf ") + digit); }
    void recording(bool on) override { note(lib_string("recording %u", on)); }
};

} // namespace tarv_os
