#include "common/media/fax/g3_sender.h"

#include "common/media/fax/fax_font.h"
#include "common/media/fax/header_line.h"
#include "common/os/debug.h"

namespace tarv_os {

packet g3_sender::next_line() {
    constexpr size_t read_ahead = 3;
    while (lines_.size() < read_ahead && read()) {
    }
    if (error_ || lines_.empty())
        return {};
    packet line = std::move(lines_.front());
    lines_.pop_front();
    keep(line);
    if (const int missing = min_line_octets - line.length(); missing > 0 && !page_sent())
        line.put_tail(std::vector<uint8_t>(missing));
    return line;
}

bool g3_sender::read() {
    if (error_)
        debug::printf("facsimile_g3: read, in error state.");
    else if (next_page_)
        debug::printf("facsimile_g3: wait next page.");
    if (error_ || page_read_)
        return false;

    const sff_reader::item item = reader_.next();
    if (const auto* line = std::get_if<sff_reader::line>(&item)) {
        add_document_line(line->code);
    } else if (const auto* white = std::get_if<sff_reader::white_lines>(&item)) {
        const t4_code blank = header_line_row("", 0, page_->width);
        for (int i = 0; i < white->count; ++i)
            add_document_line(blank.octets());
    } else if (const auto* page = std::get_if<sff_page>(&item); page && !page_) {
        begin_page(*page);
    } else if (page) {
        next_page_ = *page;
        end_page();
    } else if (std::holds_alternative<sff_reader::end>(item)) {
        end_page();
    } else if (const auto* failure = std::get_if<sff_reader::error>(&item)) {
        error_ = failure->text;
    }
    return !error_ && !std::holds_alternative<sff_reader::waiting>(item);
}

void g3_sender::begin_page(const sff_page& page) {
    page_ = page;
    page_read_ = false;
    lines_to_skip_ = 0;
    const std::string text = header_line_text(
        document_.header_template(), {identities_, pages_done_ + 1, page_count(), page.width});
    if (text.size() < 2)
        return;
    // The header covers the first lines of the page. Each row of its font fills two fine lines.
    lines_to_skip_ = fax_glyph_size * (page.resolution == fax_resolution::fine ? 2 : 1);
    for (int row = 0; row < fax_glyph_size; ++row) {
        const t4_code code = header_line_row(text, row, page.width);
        add_line(code.octets());
        add_line(code.octets());
    }
}

void g3_sender::add_document_line(byte_view code) {
    if (lines_to_skip_) {
        --lines_to_skip_;
        return;
    }
    add_line(code);
    if (page_->resolution == fax_resolution::standard)
        add_line(code);
}

void g3_sender::add_line(byte_view code) {
    constexpr uint8_t eol[] = {0x00, 0x01};
    lines_.emplace_back(byte_view(eol)).put_tail(code);
}

void g3_sender::end_page() {
    constexpr uint8_t rtc[] = {0x00, 0x10, 0x01, 0x00, 0x10, 0x01, 0x00, 0x10, 0x01};
    lines_.emplace_back(byte_view(rtc));
    page_read_ = true;
}

void g3_sender::keep(const packet& line) {
    constexpr int max_octets = 128000;
    constexpr size_t max_lines = 5000;
    if (!repeatable_)
        return;
    sent_.push_back(line);
    sent_octets_ += line.length();
    repeatable_ = sent_octets_ <= max_octets && sent_.size() <= max_lines;
    if (!repeatable_)
        sent_.clear();
}

bool g3_sender::repeat_page() {
    lines_ = std::exchange(sent_, {});
    sent_octets_ = 0;
    return repeatable_;
}

void g3_sender::next_page() {
    sent_.clear();
    sent_octets_ = 0;
    repeatable_ = true;
    ++pages_done_;
    if (const std::optional<sff_page> page = std::exchange(next_page_, {}))
        begin_page(*page);
    else
        page_.reset();
}

uint32_t g3_sender::page_count() const {
    const bool all_done = pages_done_ && !page_;
    return all_done ? pages_done_ : reader_.page_count();
}

} // namespace tarv_os
