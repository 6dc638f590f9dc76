// The open logical channels of a call, whether opened by H.245, fast start or the other leg, and
// the media selected for them.
#pragma once

#include "common/protocol/h323/channel/capability_exchange.h"
#include "common/protocol/h323/channel/local_media.h"

#include <map>

namespace tarv_os {

// Numbers of the channels that a fast start answer opens, audio first.
struct channel_numbers {
    std::vector<uint16_t> xmit, recv;
};

// Tracks the states of our audio channel and the peer's, and the numbers of all channels.
class logical_channels {
public:
    enum class own_state : uint8_t {
        none,
        opening,
        open,
        conflicting, // opening, but with another codec than the master's
        closing_to_reopen,
        closing,
    };

    logical_channels(h245_transport& transport, local_media& local,
                     const h323_channel_config& config)
        : transport_(transport), local_(local), h235_key_(config.h235_key),
          trace_(config.h245_trace) {}

    bool empty() const { return sent_channels_.empty() && received_channels_.empty(); }
    size_t xmit_count() const { return sent_channels_.size(); }
    size_t recv_count() const { return received_channels_.size(); }
    own_state own() const { return own_; }
    bool own_in_use() const { return own_ == own_state::opening || own_ == own_state::open; }

    // ---- The media

    const media_selection& selected() const { return selected_; }
    const media_selection& apply(); // marks the selection as running
    void change_coder(uint16_t coder) { selected_.audio.coder = coder; }
    void forget_selection() { selected_ = {}; }
    // Applies the settings to our capabilities, and adds our addresses, keys and ICE data.
    // Capabilities of the other leg's peer stay as they are.
    void complete_capabilities(peer_place peer = peer_place::remote);

    // ---- Channels opened or closed by others

    void add(const channel_numbers& opened);
    // Adopts a selection made by fast start or the other leg, with the channels opened for it.
    void adopt(media_selection selection, const channel_numbers& opened);
    void relayed_out(h245_tag message);
    void relayed_in(h245_tag message);
    void end_relaying(); // answers close requests that the other leg won't answer any more
    void forget_own_channel() { own_ = own_state::none; }
    void forget_states();
    void clear();

    // ---- Our channel

    void open_own(const capability_exchange::match& common, uint32_t peer_id);
    void play_music(uint16_t coder);
    void close_own(); // closes our channel if it is in use
    void reopen_if_closing();
    void close_all();
    // Closes our channels and the stale ones, ahead of the messages that wait for the session.
    void close_all_ahead_of_queue(const channel_numbers& stale);
    void yield_to_master();                           // changes our channel to the master's codec
    bool has_yielded() const { return has_yielded_; } // true until our channel is open again
    // True if the master had rejected our channel before we yielded. The caller must then open it
    // again: recv_olc_reject() won't ask for that any more.
    bool was_rejected_early() const;

    bool recv_olc_ack(const h245_open_ack& ack); // true: our channel is now open
    // recv_olc_reject() and recv_clc_ack() return true if our channel must be opened again.
    bool recv_olc_reject(uint16_t number);
    bool recv_clc_ack(uint16_t number);
    void recv_request_channel_close(uint16_t number);

    // ---- The peer's channel

    bool accepts_olc() const { return !peer_unanswered_; }
    // Returns true if the message has a media key.
    bool accept(const h245_open_channel& channel, const h245_media& media);
    void recv_clc(uint16_t number);
    void answer_peer(); // call this when we have a port

private:
    using numbers = std::map<uint16_t, bool>; // by channel number; true: closing was requested

    void send_olc();
    void send_olc_ack(uint16_t number);
    void send_clc(uint16_t number);

    h245_transport& transport_;
    local_media& local_;
    const std::optional<des_block> h235_key_;
    const bool trace_;
    media_selection selected_;
    numbers sent_channels_, received_channels_;
    own_state own_ = own_state::none;
    uint16_t own_number_ = 0;
    bool has_yielded_ = false;
    // Number of a channel of the peer that we can answer only when we have a port.
    std::optional<uint16_t> peer_unanswered_;
};

} // namespace tarv_os
