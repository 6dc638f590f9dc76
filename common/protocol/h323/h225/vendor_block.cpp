#include "common/protocol/h323/h225/vendor_block.h"

namespace tarv_os {

std::optional<vendor_block> vendor_block::decode(const packet& from) {
    const std::string all = from.str();
    byte_reader in(all);
    vendor_block block;
    uint8_t length = 0;
    if (!in.u8(block.fix) || !in.u8(length) || !in.skip(2) || !in.u32(block.features))
        return {};
    if (const byte_view data = in.left().first(std::min<size_t>(length, in.left().size()));
        !data.empty())
        block.data = octets(data);
    return block;
}

packet vendor_block::encode() const {
    const byte_view fitting = byte_view(data).first(std::min<size_t>(data.size(), 255));
    std::vector<uint8_t> all;
    byte_writer(all).u8(fix).number(1, fitting.size()).u16(0).u32(features).bytes(fitting);
    return packet(byte_view(all));
}

} // namespace tarv_os
