// Fax documents in the Structured Fax File format: a header, then for each page a header and a
// record for each line.
#pragma once

#include "common/media/fax/fax_document.h"

#include <variant>

namespace tarv_os {

namespace sff {
constexpr std::string_view magic = "Sfff";
constexpr size_t header_size = 20;
constexpr uint8_t page_header_size = 16; // length after the first two octets

// Values of a record's first octet. From 1 to `longest_short_line` it is the length of a line's
// code; higher values up to 253 stand for white lines.
constexpr uint8_t long_line = 0; // followed by the length in two octets
constexpr uint8_t longest_short_line = 216;
constexpr uint8_t page = 254; // the header of a page; with a length of 0, the end of the document
constexpr uint8_t user_data = 255;
} // namespace sff

struct sff_page {
    fax_resolution resolution = fax_resolution::fine;
    uint16_t width = fax_widths[0];
};

// Parses a document while its data arrives. Line codes are returned in the bit order of the fax
// line, which is the reverse of that in the file.
class sff_reader {
public:
    struct waiting {};
    struct line {
        std::vector<uint8_t> code;
    };
    struct white_lines {
        int count = 0;
    };
    struct end {};
    struct error {
        const char* text = "";
    };
    using item = std::variant<waiting, sff_page, line, white_lines, end, error>;

    explicit sff_reader(fax_document& document) : document_(document) {}

    item next();                                        // don't call it after `end` or `error`
    uint16_t page_count() const { return page_count_; } // 0 if the header doesn't contain it

private:
    enum class place : uint8_t { header, first_page, in_page };

    item parse(little_endian_reader& in);
    item parse_header(little_endian_reader& in);
    item parse_page(little_endian_reader& in);

    fax_document& document_;
    std::string data_;
    size_t parsed_ = 0; // number of octets of data_ that were parsed
    bool file_ended_ = false;
    place place_ = place::header;
    uint16_t page_count_ = 0;
};

// Writes the document's header with the first line, so a fax without pages leaves an empty file.
class sff_writer {
public:
    explicit sff_writer(fax_document& document) : document_(document) {}

    void write_line(const sff_page& on, byte_view code);
    void flush() { document_.flush_document(); }
    void end_page();
    void end_document();
    uint32_t page_count() const { return page_count_; }

private:
    void write_header();
    void begin_page(const sff_page& page);

    fax_document& document_;
    uint32_t page_count_ = 0;
    bool in_page_ = false;
    // Each page header contains the size of the previous page; the first contains 1.
    uint32_t page_size_ = 1;
};

} // namespace tarv_os
