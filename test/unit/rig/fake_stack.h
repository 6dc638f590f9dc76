// A protocol stack whose endpoints the test plays, for the call logic above it.
//
// Its calls behave as those of a real one: they close their channel before they release, answer a
// release with their own, and take part in an unpause. Nothing is asked of the kernel.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/voip/ras_event.h"
#include "test/unit/rig/call_layer.h"

#include <map>

namespace tarv_os {

class fake_signaling;

// Keeps what the call logic sends it. Whoever holds it may look at it after it has been closed.
// What the test makes it do has been handled by all when the call returns.
class fake_call final : public event_recorder<call> {
public:
    explicit fake_call(fake_signaling& on);

    void say(event e); // nothing once it has released
    void say_facility(event facility);
    void alert() { say(sig_event_alert{}); }
    void answer(); // with media, if it was offered any
    void hang_up(uint8_t cause = cause_normal);
    void press(char digit);

    const sig_event_setup& setup() const { return last<sig_event_setup>(); }
    bool is_over() const { return over_; } // by either side
    // A real stack ends a call whose setup nobody answers, and hears of each answer's arrival.
    void give_up_waiting();
    int cause() const; // of the call logic's release; -1 without one
    bool closed() const { return closed_; }
    bool paused() const { return channel_ && channel_->paused; }
    // The two have been told of each other in the last unpause.
    bool joined_anew_with(const fake_call& other) const;
    std::string digits() const { return channel_ ? channel_->digits : ""; } // that it was sent
    // What else its channel was sent, and an event from there.
    event_recorder<>& media() const { return *channel_; }
    void media_says(event e);

    // What it is sent can't be sent on, which ends the call.
    bool unreachable = false;
    // It lets a release wait for finish_release(), as a slow network would.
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

// Also a module of its own, "test_fake_signaling", as a source of tones is.
class fake_signaling : public event_recorder<signaling> {
public:
    using event_recorder::event_recorder;

    // A call from an endpoint. Null when it is refused, and `refusal` says why.
    fake_call_ptr offer(sig_event_setup setup);
    cause_ie refusal;
    fake_call& listener() const { return *listener_; } // the newest
    // The oldest call to that endpoint which hasn't been taken yet, or null.
    fake_call_ptr take_call(context_t reference = 0);
    std::vector<fake_call_ptr> open_calls() const; // the oldest first, without the listener

    // It has registered outside. A signaling that is used again tells it again, as real ones do.
    void come_up(ras_event_registration_up up);

    signaling_config config;
    std::vector<uint16_t> coders; // that the channels of its calls list; empty: they list none
    bool full = false;            // it makes no more calls
    bool refuses_media = false;   // its calls get no more channels
    bool is_analogue = false;     // its phones hear the tones of the call logic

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

    // Registers an endpoint under a name or a number, and gives its reference; 0 when refused.
    context_t admit(std::string_view alias, ras_event_registration request = {});
    void unregister(context_t reference);

    event_recorder<> gatekeeper{"GK"};
    std::vector<std::unique_ptr<fake_signaling>> signalings; // the oldest first

    voip_protocol get_protocol() override { return protocol; }
    voip_protocol protocol = voip_protocol::h323;
    bool reuses_signalings = false; // those that a new configuration offers
    signaling* create_voip_signaling(const signaling_config& config) override;
    serial* create_gatekeeper(const char*, serial& user, context_t context, const char*) override;

private:
    void serial_event(serial*, event& e) override;
};

} // namespace tarv_os
