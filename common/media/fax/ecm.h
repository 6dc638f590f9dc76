// Error correction mode (T.30, annex A): a page is sent in blocks of numbered frames, and missing
// frames are requested again. The `coder` of a page must outlive these objects.
#pragma once

#include "common/lib/packet.h"

#include <bitset>
#include <map>

namespace tarv_os {

class g3_receiver;
class g3_sender;

constexpr size_t ecm_block_frames = 256;
constexpr int ecm_frame_size = 256;

class ecm_sender {
public:
    MEM_CLASS(ecm_sender, "facsimile_ECM")

    explicit ecm_sender(g3_sender& coder) : coder_(coder) {}

    // Returns a complete FCD or RCP frame. Returns none if the coder has no data yet, or if the
    // whole block was sent.
    packet next_frame();
    bool block_sent() const { return rcp_sent_ == rcp_count; }
    bool page_sent() const;

    std::array<uint8_t, 3> pps_counters() const;
    void on_ppr(byte_view information);
    void confirmed(); // the receiver has the block; continues with the next block or page

private:
    static constexpr int rcp_count = 3;
    packet data_frame(size_t number) const;

    g3_sender& coder_;
    uint8_t page_ = 0, block_ = 0;
    packet uncut_;
    std::vector<packet> frames_; // the data of this block
    std::bitset<ecm_block_frames> requested_again_;
    int rcp_sent_ = 0;
};

class ecm_receiver {
public:
    MEM_CLASS(ecm_receiver, "facsimile_ECM")

    explicit ecm_receiver(g3_receiver& coder) : coder_(coder) {}

    void on_fcd(byte_view information, size_t frame_size);
    bool on_rcp(); // returns true for the last RCP of the block
    enum class ends : uint8_t { block, page };
    void on_pps(byte_view information, ends what);
    void on_eor(ends what); // the sender gives up on the block

    bool block_complete() const { return block_complete_; }
    bool has_gaps() const { return has_gaps_; } // data is missing, because the sender gave up on it
    std::array<uint8_t, ecm_block_frames / 8> ppr_map() const;

private:
    void end_block(ends what);

    g3_receiver& coder_;
    uint8_t page_ = 0, block_ = 0;
    std::map<uint8_t, packet> frames_;
    size_t frame_count_ = 0; // frames in this block, as reported by PPS
    int rcp_received_ = 0;
    bool block_complete_ = true;
    bool has_gaps_ = false;
};

} // namespace tarv_os
