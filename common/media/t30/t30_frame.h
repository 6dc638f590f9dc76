// The frames of T.30, and all other events of its state machine. The first bit on the line is the
// highest of its octet.
#pragma once

#include "common/lib/packet.h"

#include <optional>

namespace tarv_os {

// clang-format off
enum class t30_input : uint8_t {
    // From other states
    null, start, enter, back, ctc_response, no_command, no_response, no_rr_response,
    no_ctc_response,
    // From timers
    g1, g2, cng_pause, t0, t1, t2, t4, t5,
    // From the line. The trainings are in the order of their indicators.
    no_signal, ced, cng, v21, first_training, last_training = first_training + 11, page_data,
    hdlc_flag, fcs_error, unknown_control, transmit_ended,
    // Frames
    dis, csi, nsf, dtc, cig, nsc, pwd, sep, psa, cia, isp,
    dcs, tsi, nss, sub, sid, ctc, tsa, ira,
    cfr, ftt, ctr, csa,
    eom, mps, eop, pri_eom, pri_mps, pri_eop, eos,
    pps_null, pps_eom, pps_mps, pps_eop, pps_eos, pps_pri_eom, pps_pri_mps, pps_pri_eop,
    eor_null, eor_eom, eor_mps, eor_eop, eor_pri_eom, eor_pri_mps, eor_pri_eop, rr,
    mcf, rtp, rtn, pip, pin, ppr, rnr, err, fdm,
    dcn, crp, fnv, tnr, tr,
    fcd, rcp,
    wrong_x_bit,
};
// clang-format on

const char* t30_name(t30_input input);

struct t30_event {
    t30_input kind = t30_input::null;
    byte_view information; // the rest of a frame, after its first control field

    t30_event(t30_input kind, byte_view information = {}) : kind(kind), information(information) {}

    template <std::same_as<t30_input>... Inputs>
    bool is(Inputs... inputs) const {
        return ((kind == inputs) || ...);
    }
    bool within(t30_input first, t30_input last) const { return kind >= first && kind <= last; }
    bool is_training() const { return within(t30_input::first_training, t30_input::last_training); }
    bool is_frame() const { return kind >= t30_input::dis; }
    bool is_optional() const; // true for frames that only precede a command or response
    bool is_pps() const {
        return within(t30_input::pps_null, t30_input::pps_pri_eop) && !is(t30_input::pps_eos);
    }
    bool ends_message() const; // another document follows, which begins again with phase B
};

// The X bit is set by the terminal that has received a DIS.
packet t30_frame_of(t30_input kind, byte_view information = {}, bool x_bit = false);

struct t30_frame {
    // The event's information points into the bytes passed to read().
    t30_event event = t30_input::null;
    std::string error;         // reason why the frame is invalid; empty if it is valid
    bool final = false;        // the last frame of a sequence
    std::optional<bool> x_bit; // none if this type of frame has no X bit

    static t30_frame read(byte_view bytes);
};

// The subscriber's number in CSI, TSI and CIG.
std::string t30_identity_of(std::string_view text); // returns only the characters that can be sent
std::vector<uint8_t> t30_write_identity(std::string_view identity);
std::string t30_read_identity(byte_view information);

} // namespace tarv_os
