// Fax documents in the Structured Fax File format: a header, then for each page a header and a
// record for each line.
#pragma once

#include "common/media/fax/fax_document.h"

#include <variant>

namespace tarv_os {

namespace sff {
constexpr std::string_view magic = "Sfff";
constexpr size_t header_size = 20;
constexpr uint8_t page_header_size = 16; // without its first two octets

// Values of a record's first octet. Up to `longest_short_line` it is the length of a line's code,
// above that a number of white lines.
constexpr uint8_t long_line = 0; // two octets of length follow
constexpr uint8_t longest_short_line = 216;
constexpr uint8_t page = 254; // with a length of 0 the end of the document
constexpr uint8_t user_data = 255;
} // namespace sff

struct sff_page {
    fax_resolution resolution = fax_resolution::fine;
    uint16_t width = fax_widths[0];
};

// Parses a document while its data arrives. The codes that are read and written have the bit order
// of the fax line.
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

    item next();                                        // not after `end` or `error`
    uint16_t page_count() const { return page_count_; } // 0 if the header doesn't contain it

private:
    enum class place : uint8_t { header, first_page, in_page };

    item parse(little_endian_reader& in);
    item parse_header(little_endian_reader& in);
    item parse_page(little_endian_reader& in);

    fax_document& document_;
    std::string data_;
    size_t parsed_ = 0; // octets of data_ that were parsed
    bool file_ended_ = false;
    place place_ = place::header;
    uint16_t page_count_ = 0;
};

// Writes nothing before the first line.
class sff_writer {
public:
    explicit sff_writer(fax_document& document) : document_(document) {}

    void write_line(const sff_page& on, byte_view code);
    void end_page();
    void end_document();
    uint32_t page_count() const { return page_count_; }

private:
    void write_header();
    void begin_page(const sff_page& page);

    fax_document& document_;
    uint32_t page_count_ = 0;
    bool in_page_ = false;
    uint32_t page_size_ = 1; // of the previous page; the first page header contains 1
};

} // namespace tarv_os
