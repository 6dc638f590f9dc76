// The SCTP association of a WebRTC data channel.
#pragma once

#include "common/media/sctp/sctp_packet.h"
#include "common/os/callback_timer.h"
#include "common/os/trace_switch.h"

#include <map>

namespace tarv_os {

class sctp_user {
public:
    virtual void sctp_send(packet whole) = 0; // encrypts the packet by DTLS and sends it
    virtual void sctp_deliver(packet message) = 0;

protected:
    ~sctp_user() = default;
};

// The peer opens the association. We send on stream 0, and retransmit only the chunks that a SACK
// reports as missing.
class sctp_rtc {
public:
    sctp_rtc(serial& owner, sctp_user& user, bool trace);
    ~sctp_rtc();

    void receive(const packet& whole);
    void sctp_send_application_data(packet message); // dropped if it exceeds the peer's window
    void stop_timer() { timer_.stop(); }

private:
    static constexpr uint32_t own_window = 81920;

    struct received_chunk {
        MEM_CLASS(received_chunk, "rx_sctp_packets")
        packet data;
        uint8_t flags = 0;
        bool duplicated = false; // received again since the last SACK
    };
    struct retransmission {
        MEM_CLASS(retransmission, "sctp_retransmissions")
        uint32_t tick = 0;
    };
    struct sent_chunk {
        MEM_CLASS(sent_chunk, "tx_sctp_packets")
        packet whole;
        std::unique_ptr<retransmission> last_resent;
    };
    using received_chunks = std::map<int64_t, std::unique_ptr<received_chunk>>; // by TSN

    // ---- The association (sctp_rtc.cpp)
    bool is_valid(const std::string& whole) const;
    bool on_chunk(const sctp_chunk& chunk); // false: the rest of the packet is dropped
    bool on_init(byte_reader in);
    void on_cookie_echo(byte_view cookie);
    void answer(sctp_chunk_type type, byte_view value = {});
    void tick();

    // ---- Its messages (sctp_data.cpp)
    bool on_data(const sctp_chunk& chunk);
    void acknowledge();
    void send_sack();
    std::vector<packet> take_messages();
    packet take_fragments(received_chunks::iterator first, received_chunks::iterator end);
    bool on_sack(byte_reader in);
    void resend(int64_t first, int64_t end);

    sctp_user& user_;
    const trace_switch trace_;
    callback_timer timer_;
    uint32_t ticks_ = 0;
    uint32_t own_tag_ = 0;
    uint32_t peer_tag_ = 0;
    std::vector<uint8_t> cookie_;

    struct inbound {
        int64_t cumulative = 0; // all chunks up to this TSN have arrived
        int64_t last = 0;       // the last TSN received
        received_chunks chunks;
        uint32_t bytes = 0; // total size of `chunks`
        bool sack_due = false;
    } in_;
    struct outbound {
        uint32_t window = 0;
        int64_t next_tsn = 0;
        int64_t acknowledged = 0;
        uint16_t sequence = 0; // number of the next message
        std::map<int64_t, std::unique_ptr<sent_chunk>> chunks;
    } out_;
};

} // namespace tarv_os
