// Converts the pages of a document to the data that a fax terminal sends.
#pragma once

#include "common/media/fax/sff.h"

#include <deque>
#include <optional>

namespace tarv_os {

// All pages are sent in fine resolution.
class g3_sender {
public:
    MEM_CLASS(g3_sender, "facsimile_g3")

    g3_sender(fax_document& document, const fax_identities& identities)
        : document_(document), identities_(identities), reader_(document) {}

    int min_line_octets = 0; // shorter lines are padded: the receiving printer needs time

    // Returns an EOL with the next line or, at the end of the page, RTC. Returns none if the file
    // has no data yet, if the whole page was returned, or after an error.
    packet next_line();
    bool page_sent() const { return page_read_ && lines_.empty(); }
    const char* error() const { return error_; } // null for none

    // These functions are called after a page was sent.
    bool is_last_page() const { return !next_page_; }
    bool repeat_page(); // returns false if the page was too long to be kept
    void next_page();

    uint32_t pages_done() const { return pages_done_; }
    uint32_t page_count() const; // 0 if unknown

private:
    bool read(); // reads more of the file; returns false if it gave no lines
    void begin_page(const sff_page& page);
    void add_document_line(byte_view code);
    void add_line(byte_view code);
    void end_page();
    void keep(const packet& line);

    fax_document& document_;
    const fax_identities& identities_;
    sff_reader reader_;
    const char* error_ = nullptr;
    uint32_t pages_done_ = 0;

    std::optional<sff_page> page_, next_page_;
    int lines_to_skip_ = 0; // lines of the document that are still replaced by the header line
    std::deque<packet> lines_;
    bool page_read_ = false;

    std::deque<packet> sent_; // lines of this page, in case it must be repeated
    int sent_octets_ = 0;
    bool repeatable_ = true;
};

} // namespace tarv_os
