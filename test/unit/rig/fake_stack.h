// A protocol stack whose endpoints the test plays, for the call layer above it.
//
// Its calls behave like those of a real stack: they close their channel before they release, answer
// a release with their own, and take part in an unpause. They call no kernel services.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/voip/ras_event.h"
#include "test/unit/rig/call_layer.h"

#include <map>
#include <stdexcept>

namespace tarv_os {

class fake_signaling;

// A call at an endpoint. Records what the call layer sends to it. Pointers to it stay valid after
// the call has been closed. Each function returns after everything it caused has been handled.
class fake_call final : public event_recorder<call> {
public:
    explicit fake_call(fake_signaling& on);

    void send(event e); // ignores a second answer, and all events after the call's release
    void send_facility(event facility);
    void alert() { send(sig_event_alert{}); }
    void answer(); // answers the call, with media if the call layer has offered any
    void hang_up(uint8_t cause = cause_normal);
    void press(char digit);
    // Asks the call layer to transfer the other party to a number, or to the other party of a
    // consultation call.
    void transfer_to(std::string_view number);
    void transfer_to(fake_call& consultation, std::string_view number = {});
    // Asks the call layer for the number that identifies this call in a transfer.
    uint32_t identity();

    const sig_event_setup& setup() const { return last<sig_event_setup>(); }
    bool is_over() const { return over_; } // the endpoint or the call layer has released the call
    // Simulates a time-out of a real stack. A call whose setup was never answered ends. The answer
    // of any other call is confirmed.
    void give_up_waiting();
    int cause() const; // cause in the call layer's release; -1 if there is none
    bool closed() const { return closed_; }
    bool paused() const { return channel_ && channel_->paused; }
    // Returns true if the last unpause connected the channels of the two calls.
    bool reconnected_with(const fake_call& other) const;
    // DTMF digits sent to the channel.
    std::string digits() const { return channel_ ? channel_->digits : ""; }
    // These functions access all other events sent to the call's channel, and send an event from
    // the channel.
    event_recorder<>& media() const {
        return channel_ ? *channel_ : throw std::logic_error("the call has no channel");
    }
    void send_from_channel(event e);

    // If true, the endpoint can't be reached: any event for it ends the call.
    bool unreachable = false;
    // If true, a release waits for finish_release(), as on a slow network.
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
        channel(const std::vector<uint16_t>& coders, bool has_media);
        void serial_event(serial*, event& e) override;
        void* get_interface(interface_id wanted) override;

        std::optional<lister> own_coders;

        const uint32_t ref;
        uint32_t partner_ref = 0;
        bool paused = false;
        bool open = true;
        const bool has_media;
        std::string digits;
    };

    void serial_event(serial*, event& e) override;
    void release();

    serial_ptr<fake_signaling> signaling_;
    std::unique_ptr<channel> channel_;
    cause_ie own_cause_;
    bool over_ = false;
    bool answered_ = false;
    bool connected_ = false;
    bool releasing_ = false;
    bool closed_ = false;
};

// If a test uses a call that never came, only this test fails, and the others still run.
struct fake_call_ptr : std::shared_ptr<fake_call> {
    using shared_ptr::shared_ptr;
    fake_call_ptr(std::shared_ptr<fake_call> call) : shared_ptr(std::move(call)) {}

    fake_call& operator*() const {
        return *this ? *get() : throw std::logic_error("there is no such call");
    }
    fake_call* operator->() const { return &**this; }
};

// A signaling whose endpoints the test plays. It is also the module "test_fake_signaling", which
// serves as a source of tones.
class fake_signaling : public event_recorder<signaling> {
public:
    using event_recorder::event_recorder;

    // Makes an endpoint call. Returns null if the call layer refuses the call, and stores the cause
    // in `refusal`.
    fake_call_ptr offer(sig_event_setup setup);
    cause_ie refusal;
    fake_call& listener() const { return *listener_; } // the newest listening call
    // Returns the oldest call to that endpoint that the test hasn't taken yet, or null.
    fake_call_ptr take_call(context_t reference = 0);
    std::vector<fake_call_ptr> open_calls() const; // oldest first, without the listening call

    // Reports that the signaling has registered. A reused signaling reports this again, as real
    // ones do.
    void come_up(ras_event_registration_up up);

    signaling_config config;
    std::vector<uint16_t> coders; // codecs that the channels of its calls list; may be empty
    bool full = false;            // if true, no more calls can be created
    bool refuses_media = false;   // if true, its calls get no more channels
    bool is_analogue = false;     // if true, its phones need tones from the call layer
    // If true, its calls agree on media with real stacks, if there are `coders`.
    bool has_media = false;

    voip_protocol get_prot() override { return voip_protocol::h323; }
    call* create_call(serial& user, context_t context, uint32_t, const char*, bool) override;

protected:
    void serial_event(serial*, event& e) override;

private:
    friend class fake_call;
    friend class fake_stack;

    std::optional<ras_event_registration_up> registration_;
    std::map<const serial*, std::pair<uint64_t, fake_call_ptr>> calls_; // calls with their numbers
    uint64_t last_number_ = 0;
    std::multimap<context_t, fake_call_ptr> untaken_;
    serial_ptr<fake_call> listener_;
    fake_call_ptr taker_;
};

// A protocol stack whose endpoints the test plays: the module "test_fake_stack".
class fake_stack : public voip_provider {
public:
    using voip_provider::voip_provider;

    // Registers an endpoint under a name or a number. Returns its reference, or 0 if the call layer
    // refuses the registration.
    context_t admit(std::string_view alias, ras_event_registration request = {});
    void unregister(context_t reference);

    event_recorder<> gatekeeper{"GK"};
    std::vector<std::unique_ptr<fake_signaling>> signalings; // oldest first

    voip_protocol get_protocol() override { return protocol; }
    voip_protocol protocol = voip_protocol::h323;
    bool reuses_signalings = false; // if true, a new configuration can keep an existing signaling
    signaling* create_voip_signaling(const signaling_config& config) override;
    serial* create_gatekeeper(const char*, serial& user, context_t context, const char*) override;

private:
    void serial_event(serial*, event& e) override;
};

} // namespace tarv_os
