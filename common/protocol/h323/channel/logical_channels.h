// Which logical channels of a call are open, whether H.245, fast start or the other leg opened
// them.
#pragma once

#include "common/protocol/h323/channel/h245_transport.h"

#include <map>

namespace tarv_os {

// The channels that the elements of a fast start answer open, the audio first.
struct channel_numbers {
    std::vector<uint16_t> xmit, recv;
};

// Follows the own audio channel and the peer's through their states, and all channels by number.
class logical_channels {
public:
    enum class own_state : uint8_t {
        none,
        opening,
        open,
        conflicting, // opening, with another coder than the master's
        closing_to_reopen,
        closing,
    };

    explicit logical_channels(h245_transport& transport) : transport_(transport) {}

    bool empty() const { return x_chs_.empty() && r_chs_.empty(); }
    size_t xmit_count() const { return x_chs_.size(); }
    size_t recv_count() const { return r_chs_.size(); }
    own_state own() const { return own_; }
    bool own_in_use() const { return own_ == own_state::opening || own_ == own_state::open; }

    // ---- What others open and close

    void note(const channel_numbers& opened);
    void adopt(const channel_numbers& opened); // as the own and the peer's audio channel
    void relayed_out(h245_tag message);
    void relayed_in(h245_tag message);
    void end_relaying(); // answers the closes that the other leg won't answer any more
    void forget_own() { own_ = own_state::none; }
    void forget_states();
    void clear();

    // ---- The own channel

    void send_olc(h245_open_channel channel);
    void close_own(); // if it is in use
    void close_all();
    void close_first(const channel_numbers& stale); // as soon as the session is up
    void give_way();                                // to the master's coder
    bool gave_way() const { return gave_way_; }     // and has not been open since
    // It gave way after the master had rejected it, so no answer will come that reopens it.
    bool was_rejected_early() const;

    bool recv_olc_ack(uint16_t number); // true: it is open now
    // True: it shall be opened again.
    bool recv_olc_reject(uint16_t number);
    bool recv_clc_ack(uint16_t number);
    void recv_request_channel_close(uint16_t number);

    // ---- The peer's

    bool takes_olc() const { return !peer_unanswered_; }
    void send_olc_ack(const h245_open_ack& ack);
    void leave_unanswered(uint16_t number);
    void recv_clc(uint16_t number);

private:
    using numbers = std::map<uint16_t, bool>; // true: its close was asked for

    void send_clc(uint16_t number);

    h245_transport& transport_;
    numbers x_chs_, r_chs_;
    own_state own_ = own_state::none;
    uint16_t own_number_ = 0;
    bool gave_way_ = false;
    std::optional<uint16_t> peer_unanswered_; // there was no port for it
};

} // namespace tarv_os
