#include "common/media/t30/t30_frame.h"

#include "common/lib/str.h"
#include "common/media/t38/fax_control.h"

namespace tarv_os {

namespace {

constexpr uint8_t hdlc_address = 0xff, hdlc_more = 0xc0, hdlc_final = 0xc8;
constexpr uint8_t fcf_x = 0x80, fcf_pps = 0x7d, fcf_eor = 0x73;
constexpr size_t identity_size = 20;

// clang-format off
constexpr const char* t30_signal_names[] = {
    "null", "start fsm", "enter", "return", "ctc response", "no command", "no response",
    "no rr response", "no ctc response",
    "timeout g1", "timeout g2", "timeout CNG", "timeout t0", "timeout t1", "timeout t2",
    "timeout t4", "timeout t5",
    "no signal", "CED indication", "CNG indication", "signal V.21", "signal V.27 2400",
    "signal V.27 4800", "signal V.29 7200", "signal V.29 9600", "signal V.17 7200",
    "signal V.17 7200 long", "signal V.17 9600", "signal V.17 9600 long", "signal V.17 12000",
    "signal V.17 12000 long", "signal V.17 14400", "signal V.17 14400 long", "T.4 non ECM",
    "HDLC flag", "FCS error", "unknown control", "transmit ended",
};

enum frame_use : uint8_t { last, optional };
constexpr struct t30_frame_kind {
    const char* name;
    uint8_t fcf;
    frame_use use = last;
    uint8_t second_fcf = 0; // only PPS and EOR have a second control field
} t30_frame_kinds[] = {
    {"DIS", 0x01}, {"CSI", 0x02, optional}, {"NSF", 0x04, optional},
    {"DTC", 0x81}, {"CIG", 0x82, optional}, {"NSC", 0x84, optional}, {"PWD", 0x83, optional},
    {"SEP", 0x85, optional}, {"PSA", 0x86, optional}, {"CIA", 0x87, optional},
    {"ISP", 0x88, optional},
    {"DCS", 0x41}, {"TSI", 0x42, optional}, {"NSS", 0x44, optional}, {"SUB", 0x43, optional},
    {"SID", 0x45, optional}, {"CTC", 0x48}, {"TSA", 0x46, optional}, {"IRA", 0x47, optional},
    {"CFR", 0x21}, {"FTT", 0x22}, {"CTR", 0x23}, {"CSA", 0x24, optional},
    {"EOM", 0x71}, {"MPS", 0x72}, {"EOP", 0x74}, {"PRI-EOM", 0x79}, {"PRI-MPS", 0x7a},
    {"PRI-EOP", 0x7c}, {"EOS", 0x78, optional},
    {"PPS-NULL", fcf_pps}, {"PPS-EOM", fcf_pps, last, 0xf1}, {"PPS-MPS", fcf_pps, last, 0xf2},
    {"PPS-EOP", fcf_pps, last, 0xf4}, {"PPS-EOS", fcf_pps, last, 0xf8},
    {"PPS-PRI-EOM", fcf_pps, last, 0xf9}, {"PPS-PRI-MPS", fcf_pps, last, 0xfa},
    {"PPS-PRI-EOP", fcf_pps, last, 0xfc},
    {"EOR-NULL", fcf_eor}, {"EOR-EOM", fcf_eor, last, 0xf1}, {"EOR-MPS", fcf_eor, last, 0xf2},
    {"EOR-EOP", fcf_eor, last, 0xf4}, {"EOR-PRI-EOM", fcf_eor, last, 0xf9},
    {"EOR-PRI-MPS", fcf_eor, last, 0xfa}, {"EOR-PRI-EOP", fcf_eor, last, 0xfc}, {"RR", 0x76},
    {"MCF", 0x31}, {"RTP", 0x33}, {"RTN", 0x32}, {"PIP", 0x35}, {"PIN", 0x34}, {"PPR", 0x3d},
    {"RNR", 0x37}, {"ERR", 0x38}, {"FDM", 0x3f},
    {"DCN", 0x5f}, {"CRP", 0x58}, {"FNV", 0x53}, {"TNR", 0x57, optional}, {"TR", 0x56},
    {"FCD", 0x60}, {"RCP", 0x61},
    {"mode bit wrong", 0x10}, // an error, not a frame
};
// clang-format on

constexpr size_t first_frame = static_cast<size_t>(t30_input::dis);
static_assert(std::size(t30_signal_names) == first_frame);
static_assert(first_frame + std::size(t30_frame_kinds) ==
              static_cast<size_t>(t30_input::wrong_x_bit) + 1);

const t30_frame_kind& kind_of(t30_input frame) {
    return t30_frame_kinds[static_cast<size_t>(frame) - first_frame];
}

int group_of(uint8_t fcf) {
    return fcf >> 4 & 7;
}
bool has_x_bit(uint8_t fcf) { // false for identifications and page data
    return group_of(fcf) != 0 && group_of(fcf) != 6;
}
bool has_second_fcf(uint8_t fcf) {
    return fcf == fcf_pps || fcf == fcf_eor;
}

std::string unknown_fcf(uint8_t fcf) {
    constexpr const char* groups[] = {"Initial ident",
                                      nullptr,
                                      "Pre message response",
                                      "Post message response",
                                      "Command to receive",
                                      "Other line control",
                                      "Command",
                                      "Post message"};
    if (fcf & fcf_x)
        return "Command to send unknown.";
    if (has_second_fcf(fcf))
        return fcf == fcf_pps ? "Post message PPS unknown." : "Post message EOR unknown.";
    const char* group = groups[group_of(fcf)];
    return group ? lib_string("%s unknown.", group)
                 : lib_string("Command class %x unknown.", group_of(fcf));
}

} // namespace

const char* t30_name(t30_input input) {
    return t30_event(input).is_frame() ? kind_of(input).name
                                       : t30_signal_names[static_cast<size_t>(input)];
}

bool t30_event::is_optional() const {
    return is_frame() && kind_of(kind).use == optional;
}

bool t30_event::ends_message() const {
    using enum t30_input;
    return is(eom, pri_eom, pps_eom, pps_pri_eom, eor_eom, eor_pri_eom);
}

packet t30_frame_of(t30_input kind, byte_view information, bool x_bit) {
    const t30_frame_kind& frame = kind_of(kind);
    const bool more = frame.use == optional || t30_event(kind).is(t30_input::fcd, t30_input::rcp);
    std::vector<uint8_t> bytes;
    byte_writer out(bytes);
    out.u8(hdlc_address).u8(more ? hdlc_more : hdlc_final);
    out.u8(frame.fcf | (x_bit && has_x_bit(frame.fcf) ? fcf_x : 0));
    if (has_second_fcf(frame.fcf))
        out.u8(frame.second_fcf);
    out.bytes(information);
    return packet(bytes);
}

t30_frame t30_frame::read(byte_view bytes) {
    byte_reader in(bytes);
    uint8_t address = 0, control = 0, fcf = 0, second = 0;
    if (!in.u8(address) || !in.u8(control) || !in.u8(fcf))
        return {.error = "Frame too short."};
    if (address != hdlc_address)
        return {.error = "Frame address not ok."};
    if (control != hdlc_more && control != hdlc_final)
        return {.error = "HDLC control not correct."};

    t30_frame frame{.event = {t30_input::null, in.left()}, .final = control == hdlc_final};
    if (has_x_bit(fcf))
        frame.x_bit = fcf & fcf_x;
    if (group_of(fcf))
        fcf &= ~fcf_x;
    if (has_second_fcf(fcf) && !in.u8(second))
        return {.error = fcf == fcf_pps ? "PPS-Frame too short." : "EOR-Frame too short."};
    for (size_t i = 0; i + 1 < std::size(t30_frame_kinds); ++i)
        if (t30_frame_kinds[i].fcf == fcf && !((t30_frame_kinds[i].second_fcf ^ second) & ~fcf_x))
            frame.event.kind = static_cast<t30_input>(first_frame + i);
    if (frame.event.is(t30_input::null))
        frame.error = unknown_fcf(fcf);
    return frame;
}

// ---- Identities: sent with the last character first

std::string t30_identity_of(std::string_view text) {
    std::string kept(text);
    std::erase_if(kept, [](char c) { return !str::is_digit(c) && c != ' ' && c != '+'; });
    return kept.substr(0, identity_size);
}

std::vector<uint8_t> t30_write_identity(std::string_view identity) {
    std::vector<uint8_t> octets(identity.rbegin(), identity.rend());
    octets.resize(identity_size, ' ');
    std::ranges::transform(octets, octets.begin(), reversed_bits);
    return octets;
}

std::string t30_read_identity(byte_view information) {
    std::string identity;
    for (size_t i = std::min(information.size(), identity_size); i--;) {
        const char c = static_cast<char>(reversed_bits(information[i]) & 0x7f);
        if (c >= ' ' && c <= '~' && c != '*' && c != '#' && (c != ' ' || !identity.empty()))
            identity += c;
    }
    return identity;
}

} // namespace tarv_os
