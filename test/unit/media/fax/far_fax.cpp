#include "test/unit/media/fax/far_fax.h"

#include <gtest/gtest.h>
#include <tiffio.h>
#include <unistd.h>

#include <spandsp.h>

namespace far {

static std::string temporary_file(const char* name) {
    return testing::TempDir() + name + std::to_string(getpid()) + ".tif";
}

static void begin_page(TIFF* file, size_t width, size_t height, int compression, size_t strip) {
    TIFFSetField(file, TIFFTAG_IMAGEWIDTH, uint32_t(width));
    TIFFSetField(file, TIFFTAG_IMAGELENGTH, uint32_t(height));
    TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, 1);
    TIFFSetField(file, TIFFTAG_SAMPLESPERPIXEL, 1);
    TIFFSetField(file, TIFFTAG_COMPRESSION, compression);
    TIFFSetField(file, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
    TIFFSetField(file, TIFFTAG_FILLORDER, FILLORDER_LSB2MSB);
    TIFFSetField(file, TIFFTAG_ROWSPERSTRIP, uint32_t(strip));
    TIFFSetField(file, TIFFTAG_XRESOLUTION, 204.0);
    TIFFSetField(file, TIFFTAG_YRESOLUTION, 196.0);
    TIFFSetField(file, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);
}

static void write_pages(const std::string& name, const std::vector<page>& pages, int compression) {
    TIFF* file = TIFFOpen(name.c_str(), "w");
    for (const page& rows : pages) {
        begin_page(file, rows[0].size(), rows.size(), compression,
                   compression == COMPRESSION_CCITTRLE ? 1 : rows.size());
        for (uint32_t y = 0; y < rows.size(); ++y) {
            std::vector<uint8_t> bits(rows[y].size() / 8);
            for (size_t x = 0; x < rows[y].size(); ++x)
                bits[x / 8] |= (rows[y][x] == '#') << (7 - x % 8);
            TIFFWriteScanline(file, bits.data(), y, 0);
        }
        TIFFWriteDirectory(file);
    }
    TIFFClose(file);
}

static std::vector<page> read_pages(const std::string& name) {
    std::vector<page> pages;
    TIFF* file = access(name.c_str(), R_OK) ? nullptr : TIFFOpen(name.c_str(), "r");
    for (bool more = file; more; more = TIFFReadDirectory(file)) {
        uint32_t width = 0, height = 0;
        TIFFGetField(file, TIFFTAG_IMAGEWIDTH, &width);
        TIFFGetField(file, TIFFTAG_IMAGELENGTH, &height);
        page& rows = pages.emplace_back(height, row(width, ' '));
        std::vector<uint8_t> bits(width / 8);
        for (uint32_t y = 0; y < height && TIFFReadScanline(file, bits.data(), y, 0) == 1; ++y)
            for (size_t x = 0; x < width; ++x)
                rows[y][x] = bits[x / 8] >> (7 - x % 8) & 1 ? '#' : ' ';
    }
    if (file)
        TIFFClose(file);
    return pages;
}

std::vector<std::string> encode_lines(const page& rows) {
    const std::string name = temporary_file("lines");
    write_pages(name, {rows}, COMPRESSION_CCITTRLE);
    TIFF* file = TIFFOpen(name.c_str(), "r");
    std::vector<std::string> lines;
    for (uint32_t y = 0; y < rows.size(); ++y) {
        std::string& line = lines.emplace_back(TIFFRawStripSize(file, y), '\0');
        TIFFReadRawStrip(file, y, line.data(), line.size());
    }
    TIFFClose(file);
    remove(name.c_str());
    return lines;
}

page decode_lines(const std::vector<std::string>& lines, size_t width) {
    const std::string name = temporary_file("lines");
    TIFF* file = TIFFOpen(name.c_str(), "w");
    begin_page(file, width, lines.size(), COMPRESSION_CCITTRLE, 1);
    for (uint32_t y = 0; y < lines.size(); ++y) {
        // The decoder reads ahead, so each line needs padding.
        std::string line = lines[y] + std::string(2, '\0');
        TIFFWriteRawStrip(file, y, line.data(), line.size());
    }
    TIFFClose(file);
    const page rows = read_pages(name).at(0);
    remove(name.c_str());
    return rows;
}

struct fax::terminal {
    t38_terminal_state_t* state;
    t30_state_t* t30() const { return t38_terminal_get_t30_state(state); }
    t38_core_state_t* core() const { return t38_terminal_get_t38_core_state(state); }
};

fax::fax(const std::vector<page>& to_send, settings how) : file_(temporary_file("fax")) {
    const auto transmit = [](t38_core_state_t*, void* self, const uint8_t* ifp, int length, int) {
        static_cast<fax*>(self)->sent.emplace_back(reinterpret_cast<const char*>(ifp), length);
        return 0;
    };
    terminal_ = new terminal{t38_terminal_init(nullptr, !to_send.empty(), transmit, this)};
    t38_set_t38_version(terminal_->core(), 0);
    if (how.data_in_end_marks)
        t38_terminal_set_config(terminal_->state, 1);
    t30_state_t* t30 = terminal_->t30();
    t30_set_ecm_capability(t30, how.ecm);
    t30_set_tx_ident(t30, "+49 555 0199");
    t30_set_phase_e_handler(
        t30,
        [](t30_state_t*, void* self, int result) { static_cast<fax*>(self)->result_ = result; },
        this);
    if (to_send.empty()) {
        t30_set_rx_file(t30, file_.c_str(), -1);
    } else {
        write_pages(file_, to_send, COMPRESSION_CCITTFAX3);
        t30_set_tx_file(t30, file_.c_str(), -1, -1);
    }
}

fax::~fax() {
    t38_terminal_free(terminal_->state);
    delete terminal_;
    remove(file_.c_str());
}

void fax::tick() {
    t38_terminal_send_timeout(terminal_->state, 160);
}

void fax::receive(uint16_t number, const std::string& ifp) {
    t38_core_rx_ifp_packet(terminal_->core(), reinterpret_cast<const uint8_t*>(ifp.data()),
                           static_cast<int>(ifp.size()), number);
}

std::string fax::outcome() const {
    return ended() ? t30_completion_code_to_str(result_) : "not ended";
}

std::string fax::peer_identity() const {
    const char* identity = t30_get_rx_ident(terminal_->t30());
    return identity ? identity : "";
}

int fax::bit_rate() const {
    t30_stats_t statistics;
    t30_get_transfer_statistics(terminal_->t30(), &statistics);
    return statistics.bit_rate;
}

std::vector<page> fax::received() const {
    return read_pages(file_);
}

} // namespace far
