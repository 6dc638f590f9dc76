#include "common/media/fax/ecm.h"
#include "common/media/fax/g3_sender.h"
#include "common/media/t30/t30_frame.h"
#include "common/media/t38/fax_control.h"
#include "common/os/debug.h"

namespace tarv_os {

bool ecm_sender::page_sent() const {
    return coder_.page_sent() && uncut_.empty();
}

packet ecm_sender::next_frame() {
    if (frames_.size() < ecm_block_frames && !page_sent()) {
        while (uncut_.length() < ecm_frame_size && !coder_.page_sent()) {
            packet line = coder_.next_line();
            if (!line)
                return {};
            uncut_.join(std::move(line));
        }
        std::array<uint8_t, ecm_frame_size> data{};
        uncut_.get_head(data.data(), data.size());
        frames_.emplace_back(byte_view(data));
        return data_frame(frames_.size() - 1);
    }
    for (size_t number = 0; number < frames_.size(); ++number)
        if (requested_again_[number]) {
            requested_again_[number] = false;
            return data_frame(number);
        }
    if (block_sent())
        return {};
    debug::printf("facsimile_ECM: send RCP frame %u.", ++rcp_sent_);
    return t30_frame_of(t30_input::rcp);
}

packet ecm_sender::data_frame(size_t number) const {
    debug::printf("facsimile_ECM: send FCD frame %u (%u,%u).", number, page_, block_);
    packet frame =
        t30_frame_of(t30_input::fcd, std::array{reversed_bits(static_cast<uint8_t>(number))});
    frame.join(frames_[number]);
    return frame;
}

std::array<uint8_t, 3> ecm_sender::pps_counters() const {
    return {reversed_bits(page_), reversed_bits(block_),
            reversed_bits(static_cast<uint8_t>(frames_.size() - 1))};
}

void ecm_sender::on_ppr(byte_view information) {
    std::array<uint8_t, ecm_block_frames / 8> map{};
    rcp_sent_ = 0;
    if (!byte_reader(information).copy(map))
        return;
    std::ranges::transform(map, map.begin(), reversed_bits);
    for (size_t number = 0; number < frames_.size(); ++number)
        requested_again_[number] = map[number / 8] >> number % 8 & 1;
    debug::printf("facsimile_ECM: PPR received: %s", lib_string("%.*H", map.size(), map));
}

void ecm_sender::confirmed() {
    frames_.clear();
    requested_again_.reset();
    rcp_sent_ = 0;
    ++block_;
    if (!page_sent())
        return;
    coder_.next_page();
    ++page_;
    block_ = 0;
}

} // namespace tarv_os
