// One leg of a relayed call.
#pragma once

#include "common/relay/interface/gk_interface.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

class call_table;
class relay_connector;
class relay_entity;
class relayfty_call;

// A weak pointer to a call or one of its legs. Null once the call has ended.
template <class Part>
class call_link {
public:
    call_link() = default;
    call_link(const std::shared_ptr<void>& life, Part& part)
        : part_(std::shared_ptr<Part>(life, &part)) {}
    Part* get() const { return part_.lock().get(); }
    Part* operator->() const { return get(); }
    operator Part*() const { return get(); }

private:
    std::weak_ptr<Part> part_;
};

// The properties of a leg and its party. `remote` is the party's number; `local` is the number that
// the party sees for the other leg.
struct leg_properties {
    leg_interface at;
    leg_media_settings media;
    party_number local, remote, diverting;
    ucs2_text src_name, dst_name, reg_name;
    text url, div_url;
    ip_addr peer_addr;
    uint16_t peer_port = 0;
    // Identifies the device at the leg. An ISDN phone has the same value in all its calls.
    context_t ref = 0;

    // True if the relay has called this party. A transfer may have moved the leg since.
    bool is_called = false;
    bool held = false;        // the party has put the call on hold
    bool remote_hold = false; // the party was notified that the other party has put it on hold
    // The party was notified of a hold; the peer may not signal the hold's end.
    bool hold_notified = false;
    bool sending_complete = false, no_cdpn = false;
    bool paused = false; // the channel waits for CHANNEL_UNPAUSE
    bool in_band_info = false;
    bool disconnect_sent = false, release_pending = false;
    bool no_cdr = false; // a transfer has ended the call, and its last record has been sent
    // A transfer has called the party, which hasn't answered. Such a call isn't recorded yet.
    bool is_transfer_target = false;
    std::optional<tone> playing;
    call_link<relay_connector> replaces; // leg to be released when this one is answered
    uint32_t updates = 0;                // new parties and SIG_CHANNELS from this party

    const char *media_prot = nullptr, *media_mode = nullptr;
    sig_event_media_info::direction tx_media, rx_media;
};

// The connection between a leg and its protocol stack. The context stays the same when the leg
// moves to another call.
struct leg_connection {
    leg_connection(serial& relay, relay_connector& leg) : leg(&leg), handle(relay, context) {}

    const context_t context = next_relay_context();
    relay_connector* leg;
    call_handle handle;
    std::unique_ptr<facility_entity> facilities; // created before the call
};

// One of the two sides of a relayed call, with the party there. A transfer exchanges the parties of
// two sides. Afterwards a reference to this object means the new party.
class relay_connector : public leg_properties {
public:
    explicit relay_connector(relay_entity& entity) : entity(entity) {}
    relay_connector(const relay_connector&) = delete;

    relay_entity& entity;
    serial_ptr<relayfty_call> hook; // feature codes: events to and from the call pass through this

    bool is_incoming() const; // true for relay_entity::incoming
    relay_connector& other() const;
    const gk_interface* interface() const; // null if it has been removed
    call_link<relay_connector> link();

    // ---- The stack's objects

    bool create_call(const shared_signaling& on, uint32_t options, const char* name);
    bool create_channel(int kind, const char* name);
    void create_facility_entity(signaling& of);
    void close_channel();
    void close(); // closes the call, its channel and its facilities, and frees its line

    call* get_call() const { return connection_ ? connection_->handle.get_call() : nullptr; }
    serial* channel() const { return connection_ ? connection_->handle.channel() : nullptr; }
    facility_entity* facilities() const {
        return connection_ ? connection_->facilities.get() : nullptr;
    }
    bool has_call() const { return get_call(); }
    bool is_in_use() const; // true also while its feature codes haven't placed a call yet
    bool generates_tones() const { return has_call() && get_call()->generates_tones(); }
    // Asks the signaling, and scripts check the first such question. Where they expect none, use
    // `at.protocol`.
    bool uses(voip_protocol protocol) const;
    context_t connection_context() const { return connection_ ? connection_->context : 0; }

    // ---- The counter of the map that has led to this party

    void count_on(const std::string& counter);
    void release_counter();
    const std::string& counter() const { return counter_; }
    // False after the party has left. The caller may still hear the busy tone.
    bool is_counted() const { return is_counted_; }

    // ---- Events, which are dropped if there is no receiver

    void send(event e); // sends the event to the call
    // Sends the event through the hook if there is one, otherwise to the call.
    void deliver(event e);
    void send_to_channel(event e);
    void send_coder_settings(const leg_media_settings& settings);
    void play(std::optional<tone> which); // stops the tone if `which` is none

    packet encode(const event& facility) const; // null if the leg has no encoding for the facility
    packet_list encode_alone(const event& facility) const;
    // Returns false if the leg has no encoding for the facility.
    bool send_facility(const event& facility);

    void exchange_party(relay_connector& with); // exchanges everything except `entity`
    // Takes over the protocol stack's objects and the call counter from `former`.
    void adopt_connection_of(relay_connector& former);

private:
    leg_connection& connection();
    void rebind();
    void stop_counting();

    std::unique_ptr<leg_connection> connection_;
    std::string counter_; // records name it until the call ends
    bool is_counted_ = false;
};

} // namespace tarv_os
