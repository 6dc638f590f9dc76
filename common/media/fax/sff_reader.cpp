#include "common/media/fax/sff.h"
#include "common/media/t38/fax_control.h"
#include "common/os/debug.h"

namespace tarv_os {

static sff_reader::error sff_error(const char* text, const std::string& detail = {}) {
    debug::printf("facsimile_g3: %s%s.", text, detail);
    return {text};
}

sff_reader::item sff_reader::next() {
    for (;;) {
        little_endian_reader in(std::string_view(data_).substr(parsed_));
        item read = parse(in);
        if (!std::holds_alternative<waiting>(read)) {
            parsed_ = data_.size() - in.left().size();
            if (const auto* white = std::get_if<white_lines>(&read); white && !white->count)
                continue; // a record without lines
            return read;
        }
        if (file_ended_)
            return sff_error("unexpected file end");
        const fax_document::piece more = document_.read_document();
        debug::printf("facsimile_g3: SFF data(%i)", more.data.length());
        file_ended_ = more.end;
        if (more.data.empty() && !more.end)
            return waiting{};
        data_.erase(0, std::exchange(parsed_, 0));
        data_ += more.data.str();
    }
}

sff_reader::item sff_reader::parse(little_endian_reader& in) {
    if (place_ == place::header)
        return parse_header(in);
    uint8_t first = 0;
    if (!in.u8(first))
        return waiting{};
    if (first == sff::page)
        return parse_page(in);
    if (place_ == place::first_page)
        return sff_error("wrong SFF page header id");
    if (first > sff::longest_short_line && first < sff::page)
        return white_lines{first - sff::longest_short_line};

    const size_t length_size = first == sff::long_line ? 2 : first == sff::user_data ? 1 : 0;
    uint16_t length = first; // the first byte of a short line is its length
    byte_view code;
    if ((length_size && !in.number(length_size, length)) || !in.bytes(length, code))
        return waiting{};
    if (first == sff::user_data || !length)
        return white_lines{}; // a record without lines
    line read;
    std::ranges::transform(code, std::back_inserter(read.code), reversed_bits);
    return read;
}

sff_reader::item sff_reader::parse_header(little_endian_reader& in) {
    const byte_view start = in.left();
    uint32_t magic = 0;
    uint16_t first_page = 0;
    if (!in.u32(magic) || !in.skip(4) || !in.u16(page_count_) || !in.u16(first_page) || !in.skip(8))
        return waiting{};
    if (!start.characters().starts_with(sff::magic))
        return sff_error("no SFF document", lib_string(" (0x%x)", magic));
    if (first_page < sff::header_size)
        return sff_error("wrong SFF header length", lib_string(" (%u)", first_page));
    if (!in.skip(first_page - sff::header_size))
        return waiting{};
    debug::printf("facsimile_g3: read, SFF header ok.");
    place_ = place::first_page;
    return white_lines{};
}

sff_reader::item sff_reader::parse_page(little_endian_reader& in) {
    uint8_t length = 0;
    byte_view header;
    if (!in.u8(length) || !in.bytes(length, header))
        return waiting{};
    if (!length)
        return end{};
    little_endian_reader fields(header);
    uint8_t vertical = 0, horizontal = 0, coding = 0;
    uint16_t width = 0;
    if (length < sff::page_header_size || !fields.u8(vertical) || !fields.u8(horizontal) ||
        !fields.u8(coding) || !fields.skip(1) || !fields.u16(width) || horizontal || coding ||
        fax_resolution{vertical} > fax_resolution::fine)
        return sff_error("wrong or unsupported SFF page header");
    if (!is_fax_width(width))
        return sff_error("unsupported SFF line length");
    debug::printf("facsimile_g3: read, SFF page header ok.");
    place_ = place::in_page;
    return sff_page{fax_resolution{vertical}, width};
}

} // namespace tarv_os
