// Converts the data sent by a fax terminal to a document.
#pragma once

#include "common/media/fax/sff.h"
#include "common/media/fax/t4.h"

namespace tarv_os {

// Whenever it is destroyed, the file is a complete document with all that was received.
class g3_receiver {
public:
    MEM_CLASS(g3_receiver, "facsimile_g3")

    explicit g3_receiver(fax_document& document) : writer_(document) {}
    ~g3_receiver() { end_document(); }

    void expect_page(fax_resolution resolution); // or the rest of one
    bool receive_data(const packet& data);       // true if the page has ended with RTC

    // Whether the page is good enough. Returns the same until the next page is expected.
    bool page_complete();
    void end_document();

    uint32_t pages_done() const { return good_pages_; }
    uint32_t page_count() const { return writer_.page_count(); } // including bad ones

private:
    bool add(const t4_decoder::line& line); // true: RTC

    sff_writer writer_;
    fax_resolution resolution_ = fax_resolution::standard;
    struct page {
        t4_decoder decoder;
        uint16_t width = 0; // that of its first good line
        std::vector<uint8_t> last_good_line;
        uint32_t good_lines = 0, bad_lines = 0;
        int eols = 0; // in a row
    } page_;
    bool page_good_ = false;
    uint32_t good_pages_ = 0;
    bool ended_ = false;
};

} // namespace tarv_os
