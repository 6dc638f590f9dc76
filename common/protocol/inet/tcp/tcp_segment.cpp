#include "common/protocol/inet/tcp/tcp_segment.h"

namespace tarv_os {

namespace {

enum tcp_flag : uint8_t { fin_bit = 1, syn_bit = 2, rst_bit = 4, psh_bit = 8, ack_bit = 16 };
enum tcp_option : uint8_t { end_of_options, no_operation, segment_size_option };

// Returns the smallest segment size in the options. Reading stops at the first malformed option.
std::optional<int> read_segment_size(byte_reader in) {
    std::optional<int> smallest;
    for (uint8_t kind; in.u8(kind) && kind != end_of_options;) {
        if (kind == no_operation)
            continue;
        uint8_t length;
        byte_view body;
        if (!in.u8(length) || length < 2 || !in.bytes(length - 2, body))
            break;
        if (kind != segment_size_option || (length != 3 && length != 4 && length != 6))
            continue;
        uint32_t number = 0;
        byte_reader(body).number(body.size(), number);
        const int size = static_cast<int>(number) < 1 ? tcp_default_segment_size : number;
        smallest = std::min(size, smallest.value_or(size));
    }
    return smallest;
}

} // namespace

bool tcp_header::read(byte_reader& in) {
    uint8_t offset, flags;
    if (!(in.u16(src_port) && in.u16(dst_port) && in.u32(seq.value) && in.u32(ack_seq.value) &&
          in.u8(offset) && in.u8(flags) && in.u16(window) && in.u16(checksum) && in.skip(2)))
        return false;
    length = (offset >> 4) * 4;
    byte_view options;
    if (length < plain_size || !in.bytes(length - plain_size, options))
        return false;
    fin = flags & fin_bit;
    syn = flags & syn_bit;
    rst = flags & rst_bit;
    psh = flags & psh_bit;
    ack = flags & ack_bit;
    if (syn)
        max_segment_size = read_segment_size(byte_reader(options));
    return true;
}

void tcp_header::write(byte_writer& out) const {
    const int words = plain_size / 4 + (max_segment_size ? 1 : 0);
    out.u16(src_port).u16(dst_port).u32(seq.value).u32(ack_seq.value).u8(words << 4);
    out.u8(fin * fin_bit | syn * syn_bit | rst * rst_bit | psh * psh_bit | ack * ack_bit);
    out.u16(window).u16(checksum).u16(0);
    if (max_segment_size)
        out.u8(segment_size_option).u8(4).u16(*max_segment_size);
}

tcp_segment tcp_reset_for(const tcp_segment& segment, int counted) {
    if (segment.ack)
        return {{.seq = segment.ack_seq, .rst = true}};
    return {{.ack_seq = segment.seq + counted, .rst = true, .ack = true}};
}

} // namespace tarv_os
