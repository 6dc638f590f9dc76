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

// The properties of a leg and its party. `local` is the number that represents the other leg.
struct leg_properties {
    leg_interface at;
    leg_media_settings media;
    party_number local, remote, diverting;
    ucs2_text src_name, dst_name, reg_name;
    text url, div_url;
    ip_addr peer_addr;
    uint16_t peer_port = 0;
    context_t ref = 0; // identifies the far endpoint: the same in all calls of an ISDN phone

    bool is_called = false; // called by the relay, even if it is `incoming` now
    bool held = false, remote_hold = false;
    bool hold_notified = false; // notified of being on hold; the peer may not report the retrieval
    bool sending_complete = false, no_cdpn = false;
    bool paused = false; // its channel needs CHANNEL_UNPAUSE
    bool in_band_info = false;
    bool disconnect_sent = false, release_pending = false;
    bool no_cdr = false;
    std::optional<tone> playing;
    call_link<relay_connector> replaces; // a leg to release when this one is answered
    uint32_t changes_at_once = 0;        // changes of the remote party within one second

    const char *media_prot = nullptr, *media_mode = nullptr;
    sig_event_media_info::direction tx_media, rx_media;
};

// A leg's connection to its protocol stack. It keeps its context when the leg moves to another
// call.
struct leg_connection {
    leg_connection(serial& relay, relay_connector& leg) : leg(&leg), handle(relay, context) {}

    const context_t context = next_relay_context();
    relay_connector* leg;
    call_handle handle;
    std::unique_ptr<facility_entity> facilities; // needed before the call exists
};

// One of the two sides of a call. A transfer exchanges the contents of two sides.
class relay_connector : public leg_properties {
public:
    explicit relay_connector(relay_entity& entity) : entity(entity) {}
    relay_connector(const relay_connector&) = delete;

    relay_entity& entity;
    serial_ptr<relayfty_call> hook; // the feature codes, through which its signalling passes

    bool is_incoming() const; // by its side
    relay_connector& other() const;
    call_link<relay_connector> link();

    // ---- The stack's objects

    bool create_call(const shared_signaling& on, uint32_t options, const char* name);
    bool create_channel(int kind, const char* name);
    void create_facility_entity(signaling& of);
    void close_channel();
    void close(); // call, channel and facilities

    call* get_call() const { return connection_ ? connection_->handle.get_call() : nullptr; }
    serial* channel() const { return connection_ ? connection_->handle.channel() : nullptr; }
    facility_entity* facilities() const {
        return connection_ ? connection_->facilities.get() : nullptr;
    }
    bool has_call() const { return get_call(); }
    bool generates_tones() const { return has_call() && get_call()->generates_tones(); }
    bool speaks(voip_protocol protocol) const;
    context_t connection_context() const { return connection_ ? connection_->context : 0; }

    // ---- The counter of the map that has led to this party

    void count_on(const std::string& counter);
    void release_counter();
    const std::string& counter() const { return counter_; }

    // ---- Events, which are dropped if there is no receiver

    void send(event e);    // to the call
    void deliver(event e); // the same, through the hook if there is one
    void send_to_channel(event e);
    void send_coder_settings(const leg_media_settings& settings);
    void play(std::optional<tone> which); // none stops it

    packet encode(const event& facility) const; // null if it has no encoding
    packet_list encode_alone(const event& facility) const;
    bool send_facility(const event& facility); // in a SIG_FACILITY; false without an encoding

    void exchange(relay_connector& with);              // all contents
    void adopt_connection_of(relay_connector& former); // only the stack's objects, and the counter

private:
    leg_connection& connection();
    void rebind();

    std::unique_ptr<leg_connection> connection_;
    std::string counter_;
};

} // namespace tarv_os
