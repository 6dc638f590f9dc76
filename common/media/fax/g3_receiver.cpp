#include "common/media/fax/g3_receiver.h"

#include "common/os/debug.h"

namespace tarv_os {

void g3_receiver::expect_page(fax_resolution resolution) {
    resolution_ = resolution;
    page_good_ = false;
}

bool g3_receiver::receive_data(const packet& data) {
    if (ended_)
        return false;
    for (const char octet : data.str()) {
        const std::optional<t4_decoder::line> line = page_.decoder.decode(octet);
        if (line && add(*line)) {
            page_.decoder = {};
            return true;
        }
    }
    return false;
}

bool g3_receiver::add(const t4_decoder::line& line) {
    constexpr int rtc_eols = 6;
    const std::vector<uint8_t>& code = line.code.octets();
    if (line.is_valid && !line.pixels) {
        const bool rtc = ++page_.eols == rtc_eols;
        debug::print(rtc ? "facsimile_g3: RTC" : "facsimile_g3: EOL");
        page_.eols %= rtc_eols;
        if (rtc) // the sender's next command may take seconds
            writer_.flush();
        return rtc;
    }

    page_.eols = 1;
    // A damaged line is replaced by the previous one.
    if (!line.is_valid || !is_fax_width(line.pixels)) {
        ++page_.bad_lines;
        debug::print("facsimile_g3: EOL error");
        for (size_t at = 0; at < code.size(); at += 16)
            debug::printf("    %.*H", std::min<size_t>(16, code.size() - at), &code[at]);
    } else if (page_.width && page_.width != line.pixels) {
        ++page_.good_lines;
        debug::print("facsimile_g3: EOL (illegal line length change)");
        return false;
    } else {
        ++page_.good_lines;
        debug::printf("facsimile_g3: EOL (%u, %uB)", line.pixels, code.size());
        page_.width = static_cast<uint16_t>(line.pixels);
        page_.last_good_line = code;
    }
    if (page_.width)
        writer_.write_line({resolution_, page_.width}, page_.last_good_line);
    return false;
}

bool g3_receiver::page_complete() {
    constexpr uint64_t bad_percent = 5;
    const page judged = std::exchange(page_, {});
    const uint64_t lines = uint64_t{judged.good_lines} + judged.bad_lines;
    if (!lines)
        return page_good_;
    writer_.end_page();
    page_good_ = uint64_t{judged.bad_lines} * 100 / (lines + 1) < bad_percent;
    debug::printf("facsimile_g3: page %u complete, quality %s.", good_pages_ + 1,
                  page_good_ ? "good" : "bad");
    good_pages_ += page_good_;
    return page_good_;
}

void g3_receiver::end_document() {
    page_complete();
    if (!std::exchange(ended_, true))
        writer_.end_document();
}

} // namespace tarv_os
