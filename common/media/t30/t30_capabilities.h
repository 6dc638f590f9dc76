// The capabilities of two fax terminals (DIS), and the mode on which they agree (DCS).
#pragma once

#include "common/media/fax/fax_document.h"
#include "common/media/t38/fax_control.h"
#include "common/os/trace_switch.h"

#include <optional>

namespace tarv_os {

// A modem for sending pages.
struct fax_modem {
    uint8_t code; // code of the modem in a DCS
    const char* name;
    uint16_t rate;
    fax_carrier carrier;
    struct start {
        fax_indicator indicator;
        uint32_t ticks;
    } training, page; // signals before the training check and before each page

    int octets_a_tick() const { return rate / 400; }
    static const fax_modem* find(uint8_t code); // null if the code is invalid
    static const fax_modem* starting_with(fax_indicator indicator);
};

// The sets of modems that a DIS can offer.
enum class fax_modems : uint8_t { v27_fallback = 0, v27 = 4, v29 = 8, v27_v29 = 12, all = 13 };

// The information field of DIS, DTC or DCS. Its bits are counted from 1 (T.30, table 2).
class t30_field {
public:
    enum bit : uint8_t {
        ready_to_send = 9,
        receives = 10,
        v29 = 11,
        v27 = 12,
        v17 = 14,
        fine = 15,
        two_dimensional = 16,
        unlimited_length = 20,
        extended = 24,
        uncompressed = 26,
        ecm = 27,
        small_frames = 28,
        t6_coding = 31,
        superfine = 41,
    };

    t30_field(std::initializer_list<uint8_t> octets = {}) {
        std::ranges::copy(octets, at_.begin());
    }
    static std::optional<t30_field> read(byte_view information); // none if it is malformed
    byte_view octets() const;

    bool operator[](bit n) const { return at_[(n - 1) / 8] & 0x80 >> (n - 1) % 8; }
    void set(bit n, bool on = true) { put(n, 1, on); }
    uint8_t modems() const { return at_[1] >> 2 & 15; }
    void set_modems(uint8_t code) { put(11, 4, code); }
    uint8_t scan_time() const { return at_[2] >> 1 & 7; }
    void set_scan_time(uint8_t code) { put(21, 3, code); }

private:
    void put(int first, int count, unsigned value); // the bits must be in one octet

    std::array<uint8_t, 16> at_{};
};

class t30_capabilities {
public:
    t30_capabilities(bool ecm_allowed, const labelled_trace& trace);

    void offer(fax_modems modems) { own_.set_modems(static_cast<uint8_t>(modems)); }
    byte_view dis() const { return own_.octets(); }
    byte_view dcs() const { return agreed_.octets(); }

    // Used by the sender of the document
    void apply_dis(byte_view information);
    bool peer_can_receive() const;
    bool peer_has_document() const { return peer_[t30_field::ready_to_send] && modem_; }
    bool fall_back(); // selects the next slower modem; false if there is none
    int min_line_octets() const;

    // Used by the receiver of the document
    void apply_dcs(byte_view information);
    void apply_ctc(byte_view information);
    bool is_good_training(const packet& received) const;
    fax_resolution resolution() const;
    size_t frame_size() const;

    const fax_modem& modem() const; // call it only after a modem was agreed on
    bool ecm() const { return agreed_[t30_field::ecm]; }

private:
    void use(const fax_modem* modem);
    const char* modem_name() const { return modem_ ? modem_->name : "none"; }

    const labelled_trace& trace_;
    t30_field own_, peer_, agreed_;
    const fax_modem* modem_ = nullptr; // null if the peer's message was unusable
};

} // namespace tarv_os
