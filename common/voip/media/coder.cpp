#include "common/voip/media/coder.h"

namespace tarv_os {

namespace {

struct coder_row {
    const char* name = nullptr;
    uint16_t payload_type = no_payload_type;
    uint32_t only_rate = 0; // the only rate with this payload type; 0: any rate
};

constexpr std::array<coder_row, coder::count> coders{{
    {},
    {"G711A", 8},
    {"G711u", 0},
    {"G723-53", 4},
    {"G723-63", 4},
    {"G729", 18},
    {"G729A", 18},
    {"G729B", 18},
    {"G729AB", 18},
    {"G726-40", 96},
    {"G726-32", 96},
    {"G726-24", 96},
    {"G726-16", 96},
    {"T38TCP"},
    {"T38UDP"},
    {"GSM", 3},
    {"DVI4", 5},
    {"LPC", 7},
    {"L16", 11, 44100},
    {"ILBC", 100},
    {"SPEEX", 98},
    {"DTMF", 101},
    {"CN", 13, 8000},
    {"RED", 99},
    {"G722", 9},
    {"G7221"},
    {},
    {"TEXT-MSG"},
    {"SWITCH-PCM"},
    {"XPARENT_A"},
    {"XPARENT", 97},
    {"HDLC"},
    {"H264", 102},
    {"H263", 103},
    {"H263-1998", 104},
    {"H261", 105},
    {"MS-RTA", 115},
    {"MS-RTV", 121},
    {"LINEAR_8K"},
    {"LINEAR_16K"},
    {"UNKNOWN-AUDIO"},
    {"UNKNOWN-VIDEO"},
    {"JRFB", 106},
    {"DATA", 106},
}};

constexpr uint16_t first_dynamic_payload_type = 96;

constexpr struct {
    uint64_t coders;
    // The codecs of an `exclusive` family are always compatible, those of a `related` family only
    // if the caller asks for coder_match::related.
    coder_match how;
} families[] = {
    {coder_bits(coder::g711a, coder::g711u), coder_match::related},
    {coder_bits(coder::g723_53, coder::g723_63), coder_match::exclusive},
    {coder_bits(coder::g729, coder::g729ab), coder_match::exclusive},
    {coder_bits(coder::g726_40, coder::g726_16), coder_match::related},
    {t38_coders, coder_match::exclusive},
};

} // namespace

const char* coder_name(uint16_t number) {
    return number < coders.size() ? coders[number].name : nullptr;
}

const char* coder_text(uint16_t number) {
    const char* name = coder_name(number);
    return name ? name : "-";
}

uint16_t coder_from_name(str::view name) {
    for (uint16_t number = 0; number < coders.size(); ++number)
        if (coders[number].name && coders[number].name == name)
            return number;
    return coder::undefined;
}

bool coder_compatible(uint16_t a, uint16_t b, coder_match how) {
    if (a == coder::dtmf)
        return false;
    for (const auto& family : families)
        if (family.coders & coder_bit(a) && (how == coder_match::related || family.how == how))
            return family.coders & coder_bit(b);
    return a == b;
}

uint16_t coder_payload_type(uint16_t number, uint32_t rate) {
    if (number >= coders.size())
        return no_payload_type;
    const coder_row& row = coders[number];
    return row.only_rate && row.only_rate != rate ? no_payload_type : row.payload_type;
}

uint16_t coder_static_payload_type(uint16_t number, uint32_t rate) {
    const uint16_t type = coder_payload_type(number, rate);
    return type < first_dynamic_payload_type ? type : no_payload_type;
}

} // namespace tarv_os
