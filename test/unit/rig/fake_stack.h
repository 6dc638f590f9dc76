// A protocol stack whose endpoints the test plays, for the call layer above it.
//
// Its calls behave like those of a real stack: they close their channel before they release, answer
// a release with their own, and take part in an unpause. They call no kernel services.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/voip/ras_event.h"
#include "test/unit/rig/call_layer.h"

#include <map>

namespace tarv_os {

class fake_signaling;

// Records what the call layer sends to it. Holders may still look at it after it has been closed.
// Each call returns after everything it caused has been handled.
class fake_call final : public event_recorder<call> {
public:
    explicit fake_call(fake_signaling& on);

    void send(event e); // does nothing after the release
    void send_facility(event facility);
    void alert() { send(sig_event_alert{}); }
    void answer(); // with media if any were offered
    void hang_up(uint8_t cause = cause_normal);
    void press(char digit);

    const sig_event_setup& setup() const { return last<sig_event_setup>(); }
    bool is_over() const { return over_; } // by either side
    // Like a real stack after a time-out: ends a call whose setup was never answered, else confirms
    // the answer.
    void give_up_waiting();
    int cause() const; // of the call layer's release; -1 without one
    bool closed() const { return closed_; }
    bool paused() const { return channel_ && channel_->paused; }
    // True if the last unpause connected the channels of the two calls.
    bool reconnected_with(const fake_call& other) const;
    std::string digits() const { return channel_ ? channel_->digits : ""; } // those sent to it
    // Other events sent to its channel, and an event from there.
    event_recorder<>& media() const { return *channel_; }
    void send_from_channel(event e);

    // The endpoint can't be reached: any event for it ends the call.
    bool unreachable = false;
    // A release waits for finish_release(), as on a slow network.
    bool slow = false;
    void finish_release();

    serial* create_channel(int, serial& user, context_t context, const char*, uint32_t) override;
    bool generates_tones() override;

private:
    friend class fake_signaling;
    struct lister final : channel_ctrl {
        explicit lister(const std::vector<uint16_t>& coders) : coders(coders) {}
        coder_list get_coders() override { return {.coders = coders}; }
        const std::vector<uint16_t> coders;
    };
    struct channel final : event_recorder<> {
        explicit channel(const std::vector<uint16_t>& coders);
        void serial_event(serial*, event& e) override;
        void* get_interface(interface_id wanted) override;

        std::optional<lister> own_coders;

        const uint32_t ref;
        uint32_t partner_ref = 0;
        bool paused = false;
        bool open = true;
        std::string digits;
    };

    void serial_event(serial*, event& e) override;
    void release();

    serial_ptr<fake_signaling> signaling_;
    std::unique_ptr<channel> channel_;
    cause_ie own_cause_;
    bool over_ = false;
    bool answered_ = false;
    bool releasing_ = false;
    bool closed_ = false;
};
using fake_call_ptr = std::shared_ptr<fake_call>;

// Also a module of its own, "test_fake_signaling", which serves as a source of tones.
class fake_signaling : public event_recorder<signaling> {
public:
    using event_recorder::event_recorder;

    // A call from an endpoint. Returns null if it is refused, with the cause in `refusal`.
    fake_call_ptr offer(sig_event_setup setup);
    cause_ie refusal;
    fake_call& listener() const { return *listener_; } // the newest
    // The oldest call to that endpoint which the test hasn't taken yet, or null.
    fake_call_ptr take_call(context_t reference = 0);
    std::vector<fake_call_ptr> open_calls() const; // the oldest first, without the listener

    // Reports that it has registered. A reused signaling reports it again, as real ones do.
    void come_up(ras_event_registration_up up);

    signaling_config config;
    std::vector<uint16_t> coders; // listed by the channels of its calls; empty: none
    bool full = false;            // it creates no more calls
    bool refuses_media = false;   // its calls get no more channels
    bool is_analogue = false;     // its phones hear the tones of the call layer

    voip_protocol get_prot() override { return voip_protocol::h323; }
    call* create_call(serial& user, context_t context, uint32_t, const char*, bool) override;

protected:
    void serial_event(serial*, event& e) override;

private:
    friend class fake_call;
    friend class fake_stack;

    std::optional<ras_event_registration_up> registration_;
    std::map<const serial*, std::pair<uint64_t, fake_call_ptr>> calls_; // with their numbers
    uint64_t last_number_ = 0;
    std::multimap<context_t, fake_call_ptr> untaken_;
    serial_ptr<fake_call> listener_;
    fake_call_ptr taker_;
};

// The module "test_fake_stack".
class fake_stack : public voip_provider {
public:
    using voip_provider::voip_provider;

    // Registers an endpoint under a name or a number. Returns its reference; 0 if it is refused.
    context_t admit(std::string_view alias, ras_event_registration request = {});
    void unregister(context_t reference);

    event_recorder<> gatekeeper{"GK"};
    std::vector<std::unique_ptr<fake_signaling>> signalings; // the oldest first

    voip_protocol get_protocol() override { return protocol; }
    voip_protocol protocol = voip_protocol::h323;
    bool reuses_signalings = false; // those passed with a new configuration
    signaling* create_voip_signaling(const signaling_config& config) override;
    serial* create_gatekeeper(const char*, serial& user, context_t context, const char*) override;

private:
    void serial_event(serial*, event& e) override;
};

} // namespace tarv_os
