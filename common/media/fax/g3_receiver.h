// Converts the data sent by a fax terminal to a document.
#pragma once

#include "common/media/fax/sff.h"
#include "common/media/fax/t4.h"

namespace tarv_os {

// The destructor completes the document, so that the file is valid even after an aborted fax.
class g3_receiver {
public:
    MEM_CLASS(g3_receiver, "facsimile_g3")

    explicit g3_receiver(fax_document& document) : writer_(document) {}
    ~g3_receiver() { end_document(); }

    void expect_page(fax_resolution resolution); // also called when a page continues after a gap
    bool receive_data(const packet& data);       // true if the page has ended with RTC

    // Ends the page, and returns whether its quality is sufficient. Further calls return the same,
    // until expect_page().
    bool page_complete();
    void end_document();

    uint32_t pages_done() const { return good_pages_; }
    uint32_t page_count() const { return writer_.page_count(); } // including bad ones

private:
    bool add(const t4_decoder::line& line); // returns true at the end of the page (RTC)

    sff_writer writer_;
    fax_resolution resolution_ = fax_resolution::standard;
    struct page {
        t4_decoder decoder;
        uint16_t width = 0; // width of the first good line
        std::vector<uint8_t> last_good_line;
        uint32_t good_lines = 0, bad_lines = 0;
        int eols = 0; // number of consecutive EOLs; six end the page
    } page_;
    bool page_good_ = false;
    uint32_t good_pages_ = 0;
    bool ended_ = false;
};

} // namespace tarv_os
