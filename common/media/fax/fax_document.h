// The document of a fax call. These objects convert it:
//
//     sending     sff_reader -> g3_sender (with header_line) [-> ecm_sender] -> t30
//     receiving   t30 [-> ecm_receiver] -> g3_receiver (with t4_decoder) -> sff_writer
#pragma once

#include "common/lib/packet.h"

namespace tarv_os {

// The document's file. None of these functions waits for it.
class fax_document {
public:
    struct piece {
        packet data;      // data read since the last call, if any
        bool end = false; // the end of the file
    };
    virtual piece read_document() = 0;
    virtual void write_document(byte_view data) = 0;
    virtual void flush_document() = 0;
    virtual std::string header_template() const = 0;

protected:
    ~fax_document() = default;
};

// The identifications that the two terminals send.
struct fax_identities {
    std::string local;
    std::string remote;
};

enum class fax_resolution : uint8_t { standard = 0, fine = 1, superfine = 0xfe }; // as in SFF

constexpr uint16_t fax_widths[] = {1728, 2048, 2432}; // in pixels
constexpr bool is_fax_width(uint32_t pixels) {
    return std::ranges::count(fax_widths, pixels);
}

} // namespace tarv_os
