#include "common/media/fax/ecm.h"
#include "common/media/fax/g3_receiver.h"
#include "common/media/t38/fax_control.h"
#include "common/os/debug.h"

namespace tarv_os {

void ecm_receiver::on_fcd(byte_view information, size_t frame_size) {
    block_complete_ = false;
    rcp_received_ = 0;
    if (information.size() < 2 || information.size() > 1 + frame_size)
        return;
    const uint8_t number = reversed_bits(information[0]);
    debug::printf("facsimile_ECM: receive frame %u (%u,%u).", number, page_, block_);
    frames_.try_emplace(number, byte_view(information.subspan(1)));
}

bool ecm_receiver::on_rcp() {
    constexpr int rcp_count = 3;
    rcp_received_ = (rcp_received_ + 1) % rcp_count;
    return !rcp_received_;
}

void ecm_receiver::on_pps(byte_view information, ends what) {
    rcp_received_ = 0; // some RCPs may have been lost
    if (information.size() < 4) {
        block_complete_ = false;
        return;
    }
    const uint8_t page = reversed_bits(information[1]), block = reversed_bits(information[2]);
    // This PPS is a retransmission: the sender missed our answer.
    if (static_cast<int8_t>(page - page_) < 0 || (page == page_ && block < block_))
        return;

    // After a PPR, a PPS counts only the frames that were sent again.
    frame_count_ = std::max<size_t>(frame_count_, reversed_bits(information[3]) + 1);
    const auto last = frames_.find(static_cast<uint8_t>(frame_count_ - 1));
    block_complete_ = last != frames_.end() && std::distance(frames_.begin(), last) == last->first;
    if (!block_complete_)
        return;
    page_ = page;
    block_ = block;
    end_block(what);
}

void ecm_receiver::on_eor(ends what) {
    if (block_complete_) // a retransmitted EOR changes nothing
        return;
    has_gaps_ = block_complete_ = true;
    end_block(what);
}

void ecm_receiver::end_block(ends what) {
    debug::printf("facsimile_ECM: block %u complete.", ++block_);
    for (const auto& [number, data] : std::exchange(frames_, {}))
        coder_.receive_data(data);
    frame_count_ = 0;
    rcp_received_ = 0;
    if (what == ends::block)
        return;
    debug::printf("facsimile_ECM: page %u complete.", ++page_);
    block_ = 0;
    coder_.page_complete();
}

std::array<uint8_t, ecm_block_frames / 8> ecm_receiver::ppr_map() const {
    std::array<uint8_t, ecm_block_frames / 8> missing;
    missing.fill(0xff);
    for (const auto& [number, data] : frames_)
        missing[number / 8] &= ~(0x80 >> number % 8);
    return missing;
}

} // namespace tarv_os
