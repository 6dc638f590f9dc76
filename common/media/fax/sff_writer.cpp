#include "common/media/fax/sff.h"
#include "common/media/t38/fax_control.h"

namespace tarv_os {

// The file is written sequentially, so header fields that aren't known yet, such as the number of
// pages, stay 0.
void sff_writer::write_header() {
    constexpr std::string_view writer = "Tarvelonics Webfax";
    constexpr uint8_t version = 1;
    std::vector<uint8_t> header;
    little_endian_writer out(header);
    out.bytes(sff::magic).u8(version).u8(0).u16(0).u16(0).u16(sff::header_size + writer.size());
    out.u32(0).u32(0).bytes(writer);
    document_.write_document(header);
}

void sff_writer::begin_page(const sff_page& page) {
    if (!page_count_++)
        write_header();
    std::vector<uint8_t> header;
    little_endian_writer out(header);
    out.u8(sff::page).u8(sff::page_header_size).u8(static_cast<uint8_t>(page.resolution)).u24(0);
    out.u16(page.width).u16(0).u32(page_size_).u32(0);
    document_.write_document(header);
    page_size_ = static_cast<uint32_t>(header.size());
}

void sff_writer::write_line(const sff_page& on, byte_view code) {
    if (!std::exchange(in_page_, true))
        begin_page(on);
    std::vector<uint8_t> record;
    if (code.size() > sff::longest_short_line)
        little_endian_writer(record).u8(sff::long_line).number(2, code.size());
    else
        little_endian_writer(record).number(1, code.size());
    std::ranges::transform(code, std::back_inserter(record), reversed_bits);
    document_.write_document(record);
    page_size_ += record.size();
}

void sff_writer::end_page() {
    if (std::exchange(in_page_, false))
        document_.flush_document();
}

void sff_writer::end_document() {
    if (!page_count_)
        return;
    document_.write_document(std::array<uint8_t, 2>{sff::page, 0});
    document_.flush_document();
}

} // namespace tarv_os
