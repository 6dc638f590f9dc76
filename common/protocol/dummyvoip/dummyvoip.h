// The module "dummyvoip", a VoIP stack without a network protocol. Each of its signalings is a
// simulated telephone line. The call layer uses it like any other signaling. The simulated line is
// the signaling's user: it receives ringing and tones, and negotiates the media.
#pragma once

#include "common/lib/btree.h"
#include "common/lib/list.h"
#include "common/media/medialib.h"
#include "common/os/timer.h"
#include "common/voip/fty_event.h"
#include "common/voip/ph_event.h"
#include "common/voip/ras_event.h"
#include "common/voip/signaling.h"

#include <map>
#include <set>

namespace tarv_os {

class dummyvoip_call_state;
class dummyvoip_call_user;
class dummyvoip_signaling;

// The line's view of a call: its channel number, ringing, tones and media.
class dummyvoip_media_channel {
public:
    MEM_CLASS(dummyvoip_media_channel, "dummyvoip_media_channel")
    dummyvoip_media_channel(dummyvoip_signaling& line, dummyvoip_call_state& call);
    ~dummyvoip_media_channel();

    int16_t number() const { return static_cast<int16_t>(number_); }

    void alert_on();
    void alert_off();
    void tone_on(tone which);
    void tone_off();
    void dtmf(char digit);

    // Handle media descriptions and commands of the call layer and of the line.
    void media_from_user(channels_command command, packet channels);
    void media_from_line(channels_command command, packet channels);
    // `channels` is a proposal or a selection.
    void request_media(channels_command command, packet channels);
    void select(packet channels); // selects from the line's proposal
    bool media_requested() const { return media_requested_; }
    bool selected() const { return state_ == state::selected; }

    packet line_channels; // the latest proposal to or from the line
    packet user_channels; // the call layer's latest description

private:
    enum class state : uint8_t { idle, requested, proposed, line_proposed, selected };

    void send(channels_command command, packet channels);

    dummyvoip_signaling& line_;
    dummyvoip_call_state& call_;
    const uint16_t number_;
    state state_ = state::idle;
    bool media_requested_ = false;
    bool ringing_ = false;
    bool tone_ = false;
};

// The media channel of a call, created and deleted by the call layer. It opens an RTP channel only
// if the other side's media are in this device, too.
class dummyvoip_channel final : public serial, public medialib {
public:
    MEM_CLASS(dummyvoip_channel, "dummyvoip_channel")
    dummyvoip_channel(const char* name, dummyvoip_call_user& call);
    ~dummyvoip_channel() override;

    void serial_event(serial* sender, event& e) override;

    void choose_mode(const packet& described); // the first description decides
    // True if the call layer's media descriptions go to the line.
    bool negotiates() const { return mode_ == mode::local || mode_ == mode::remote; }
    void line_selected(const packet& selected); // starts the media inside the device
    void deactivate();                          // notifies its user once all media are closed
    void call_gone() { call_ = nullptr; }
    bool has_call() const { return call_; }

private:
    enum class mode : uint8_t { undecided, local, remote, unpaused };

    void on_pause(channel_event_pause& e);
    void on_unpause(channel_event_unpause& e);
    void on_unpause_ack(channel_event_unpause_ack& e);
    void on_unpause_start(channel_event_unpause_start& e);
    void on_unpause_done(channel_event_unpause_done& e);
    void continue_unpause();
    void restart_media();

    enum class ice_role : uint8_t { controlling, controlled };
    void start_media(const channels& line, const srtp_key& own_key, ice_role role);
    void initialized(const media_transport& own) override;
    void media_closed() override;

    dummyvoip_media_channel* media() const; // null after the call is released

    dummyvoip_call_user* call_;
    mode mode_ = mode::undecided;
    bool relay_ = false;
    bool deactivating_ = false;
    uint32_t unpause_ref_ = 0;      // our reference for the current unpause
    uint32_t peer_unpause_ref_ = 0; // reference of the other side, or 0
    bool start_seen_ = false;
    bool done_seen_ = false;
};

// One call on the line.
class dummyvoip_call_state final : public serial, public list_element, public btree_node {
public:
    MEM_CLASS(dummyvoip_call_state, "dummyvoip_call_state")
    explicit dummyvoip_call_state(dummyvoip_signaling& line, dummyvoip_call_user* user = nullptr);
    ~dummyvoip_call_state() override;

    void on(sig_event_setup& e);
    void on(sig_event_call_proc& e);
    void on(sig_event_alert& e);
    void on(sig_event_conn& e);
    void on(sig_event_channels& e);
    void on(sig_event_disc& e);
    void on(sig_event_rel& e);
    void on(sig_event_facility& e);

    void call_from_line(dummyvoip_call_state& transferred, const fty_event_ct_initiate& target);
    void accepted_by(dummyvoip_call_user& user);

    // Passes media descriptions of the line to the call layer.
    void media_from_line(channels_command command, packet channels);
    void release(const cause_ie& cause);

    dummyvoip_call_user* user() const { return user_; }
    dummyvoip_channel* channel() const;
    uint32_t order() const; // number of the call in the order of creation

    std::unique_ptr<dummyvoip_media_channel> media; // null before setup and after release

private:
    enum class state : uint8_t { idle, ringing, calling, connected, disconnecting, released };

    void serial_timeout(context_t) override;
    void enter(state next);
    void remote_control(const fty_event_tarvelonics_remote_control& command);
    void answer();
    void media_from_user(call_media& described);
    void send_postponed(call_media answer);
    void end_transfer();

    dummyvoip_signaling& line_;
    dummyvoip_call_user* user_; // null while the call is offered to the listener
    p_timer timer_{*this};
    state state_ = state::idle;
    call_media unanswered_;     // the call layer's media, until the line answers the call
    call_media line_answer_;    // the line's media, while the call layer can't use them yet
    event postponed_;           // SIG_SETUP or SIG_CONN, waits for the line's media
    call_identifier call_id_{}; // id of an offered call, for the user that accepts it
    call_identifier conf_id_{};
    std::optional<cause_ie> end_cause_; // set if the call ended before it was accepted

    // A transferred call ends as soon as its replacement makes progress.
    dummyvoip_call_state* transferred_ = nullptr;
    dummyvoip_call_state* replacement_ = nullptr;
};

// The call layer's side of a call, or the listener to which calls are offered.
class dummyvoip_call_user final : public call, public list_element {
public:
    MEM_CLASS(dummyvoip_call_user, "dummyvoip_call_user")
    dummyvoip_call_user(dummyvoip_signaling& line, uint32_t order, const char* name, bool trace);
    ~dummyvoip_call_user() override;

    serial* create_channel(int kind, serial& user, context_t context, const char* name,
                           uint32_t options) override;
    void serial_event(serial* sender, event& e) override;

    void adopt(std::unique_ptr<dummyvoip_call_state> offered);
    void release(const cause_ie& cause);

    dummyvoip_call_state* state() const { return state_.get(); }
    dummyvoip_channel* channel() const { return channel_; }

    dummyvoip_signaling& line;
    const uint32_t order;

private:
    void on_close(serial_event_close& e);
    void on_listen(sig_event_listen& e);
    void on_listen_cancel(sig_event_listen_cancel& e);
    void on_accept(sig_event_accept& e);
    template <class E>
    void on_call_event(E& e);

    std::unique_ptr<dummyvoip_call_state> state_;
    dummyvoip_channel* channel_ = nullptr; // created by the call layer
    bool releasing_ = false;               // true from the release until the channel is deleted
};

class dummyvoip_signaling final : public signaling, public list_element {
public:
    MEM_CLASS(dummyvoip_signaling, "dummyvoip_signaling")
    using owners = owning_list<dummyvoip_signaling>;
    dummyvoip_signaling(owners& all, const signaling_config& config, module_entity& provider);
    ~dummyvoip_signaling() override;

    voip_protocol get_prot() override { return voip_protocol::h323; }
    call* create_call(serial& user, context_t context, uint32_t options, const char* name,
                      bool trace) override;
    void serial_event(serial* sender, event& e) override;
    void close(); // the signaling deletes itself once it has no calls

    uint16_t add_channel(dummyvoip_media_channel& channel); // assigns the lowest free number
    void remove_channel(uint16_t number);

    // Calls from the line are offered to the call layer through the listener.
    void set_listener(dummyvoip_call_user* next);
    dummyvoip_call_user* listener() const { return listener_; }
    void transfer(dummyvoip_call_state& transferred, const fty_event_ct_initiate& target);
    void offer(dummyvoip_call_state& call, event setup);
    void withdraw(dummyvoip_call_state& call); // deletes the call, unless it has been offered
    void accept(call* by);

    void hold_connected(const dummyvoip_call_state* except = nullptr);

    const uint32_t voip_type;
    int tone_set = 0;
    size_t call_states = 0; // number of calls, including released and offered ones
    btree<dummyvoip_call_state, &dummyvoip_call_state::order> connected;

private:
    dummyvoip_call_user* find(serial* call); // null if the call belongs to another stack
    void delete_when_unused();
    void on_close(serial_event_close& e, serial& sender);
    void on_channels(sig_event_channels& e, serial& sender);
    void on_unregister(ras_event_unregister& e, serial& sender);

    owners& all_;
    bool closing_ = false;
    uint32_t calls_made_ = 0;
    std::map<uint16_t, dummyvoip_media_channel*> channels_;
    std::set<uint16_t> free_numbers_; // free channel numbers below the highest one ever used
    dummyvoip_call_user* listener_ = nullptr;
    owning_list<dummyvoip_call_state> calling_; // calls that wait for the line's media
    owning_list<dummyvoip_call_state> offered_;
    owning_list<dummyvoip_call_user> calls_;
};

} // namespace tarv_os
