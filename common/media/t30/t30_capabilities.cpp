#include "common/media/t30/t30_capabilities.h"

namespace tarv_os {

namespace {

using train = fax_indicator;
enum modem_code : uint8_t { v27_2400 = 0, v27_4800 = 4, v29_9600 = 8, v17_14400 = 1 };

// Modems are tried in this order, the fastest first.
// clang-format off
constexpr fax_modem fax_modem_table[] = {
    {v17_14400, "V.17 14400", 14400, fax_carrier::v17_14400,
     {train::v17_14400_long_training, 70}, {train::v17_14400_short_training, 8}},
    {5, "V.17 12000", 12000, fax_carrier::v17_12000,
     {train::v17_12000_long_training, 70}, {train::v17_12000_short_training, 8}},
    {9, "V.17 9600", 9600, fax_carrier::v17_9600,
     {train::v17_9600_long_training, 70}, {train::v17_9600_short_training, 8}},
    {13, "V.17 7200", 7200, fax_carrier::v17_7200,
     {train::v17_7200_long_training, 70}, {train::v17_7200_short_training, 8}},
    {v29_9600, "V.29 9600", 9600, fax_carrier::v29_9600,
     {train::v29_9600_training, 13}, {train::v29_9600_training, 13}},
    {12, "V.29 7200", 7200, fax_carrier::v29_7200,
     {train::v29_7200_training, 13}, {train::v29_7200_training, 13}},
    {v27_4800, "V.27ter 4800", 4800, fax_carrier::v27_4800,
     {train::v27_4800_training, 47}, {train::v27_4800_training, 47}},
    {v27_2400, "V.27ter 2400", 2400, fax_carrier::v27_2400,
     {train::v27_2400_training, 58}, {train::v27_2400_training, 58}},
};
// clang-format on

const char* modems_name(fax_modems offered) { // null if the code is invalid
    switch (offered) {
    case fax_modems::v27_fallback:
        return "V.27ter fallback";
    case fax_modems::v27:
        return "V.27ter";
    case fax_modems::v29:
        return "V.29";
    case fax_modems::v27_v29:
        return "V.27ter and V.29";
    case fax_modems::all:
        return "V.27ter, V.29 and V.17";
    }
    return nullptr;
}

constexpr size_t shortest_field = 3;
constexpr uint8_t no_scan_time = 7;

} // namespace

const fax_modem* fax_modem::find(uint8_t code) {
    const auto* found = std::ranges::find(fax_modem_table, code, &fax_modem::code);
    return found == std::end(fax_modem_table) ? nullptr : found;
}

const fax_modem* fax_modem::starting_with(fax_indicator indicator) {
    for (const fax_modem& modem : fax_modem_table)
        if (modem.training.indicator == indicator || modem.page.indicator == indicator)
            return &modem;
    return nullptr;
}

// ---- Fields: from the third octet on, the last bit says whether another octet follows

static size_t chained_length(byte_view octets) { // exceeds the size if an octet is missing
    size_t length = shortest_field;
    while (length <= octets.size() && octets[length - 1] & 1)
        ++length;
    return length;
}

std::optional<t30_field> t30_field::read(byte_view information) {
    const size_t length = chained_length(information);
    if (length > information.size() ||
        std::ranges::any_of(information.subspan(length), [](uint8_t octet) { return octet & 1; }))
        return {};
    t30_field field;
    std::copy_n(information.begin(), std::min(length, field.at_.size()), field.at_.begin());
    return field;
}

byte_view t30_field::octets() const {
    return {at_.data(), std::min(chained_length(at_), at_.size())};
}

void t30_field::put(int first, int count, unsigned value) {
    const int shift = 8 - (first - 1) % 8 - count;
    uint8_t& octet = at_[(first - 1) / 8];
    octet = static_cast<uint8_t>((octet & ~(((1u << count) - 1) << shift)) | value << shift);
}

// ---- Agreeing

// Offers to receive with all modems, in all resolutions and widths, without limits for page length
// and speed.
t30_capabilities::t30_capabilities(bool ecm_allowed, const labelled_trace& trace)
    : trace_(trace), own_{0x00, 0x76, 0x5f, 0x01, 0x01, 0x88} {
    own_.set(t30_field::ecm, ecm_allowed);
}

const fax_modem& t30_capabilities::modem() const {
    if (!modem_)
        assertion_failed("modem");
    return *modem_;
}

void t30_capabilities::use(const fax_modem* modem) {
    modem_ = modem;
    if (modem)
        agreed_.set_modems(modem->code);
}

void t30_capabilities::apply_dis(byte_view information) {
    using bit = t30_field::bit;
    // Maps the code of the minimum scan line time in the DIS to that for fine resolution in the
    // DCS.
    constexpr uint8_t scan_times[] = {0, 1, 2, 4, 4, 0, 2, no_scan_time};
    const std::optional<t30_field> read = t30_field::read(information);
    peer_ = read.value_or(t30_field{});
    agreed_ = {};
    modem_ = nullptr;
    if (!read)
        return trace_("Invalid DIS/DTC.");

    const auto both = [this](bit n) { return own_[n] && peer_[n]; };
    const char* offered = modems_name(fax_modems{peer_.modems()});
    if (offered)
        use(fax_modem::find(both(bit::v17)   ? v17_14400
                            : both(bit::v29) ? v29_9600
                            : both(bit::v27) ? v27_4800
                                             : v27_2400));
    for (const bit n : {bit::receives, bit::fine, bit::unlimited_length, bit::extended})
        agreed_.set(n);
    agreed_.set(bit::ecm, both(bit::ecm));
    agreed_.set_scan_time(ecm() ? no_scan_time : scan_times[peer_.scan_time()]);
    trace_("Valid DIS/DTC, modems %s - selecting %s.", offered ? offered : "invalid", modem_name());
    if (ecm())
        trace_("ECM enabled.");
}

bool t30_capabilities::peer_can_receive() const {
    return modem_ && peer_[t30_field::receives] && peer_[t30_field::fine];
}

bool t30_capabilities::fall_back() {
    const fax_modem* slower = &modem() + 1;
    if (slower == std::end(fax_modem_table) ||
        (slower->code == v27_4800 && !(own_[t30_field::v27] && peer_[t30_field::v27])))
        return false;
    use(slower);
    return true;
}

int t30_capabilities::min_line_octets() const {
    constexpr int milliseconds[] = {20, 40, 10, 0, 5, 0, 0, 0};
    return milliseconds[agreed_.scan_time()] * modem().octets_a_tick() / 20;
}

void t30_capabilities::apply_dcs(byte_view information) {
    using bit = t30_field::bit;
    const t30_field asked = t30_field::read(information).value_or(t30_field{});
    const auto beyond = [&](bit n) { return asked[n] && !own_[n]; };
    const bool possible = asked[bit::receives] && !beyond(bit::two_dimensional) &&
                          !beyond(bit::uncompressed) && !beyond(bit::ecm) &&
                          !beyond(bit::t6_coding);
    modem_ = possible ? fax_modem::find(asked.modems()) : nullptr;
    agreed_ = modem_ ? asked : t30_field{};
    trace_("DCS modem %s", modem_name());
}

void t30_capabilities::apply_ctc(byte_view information) {
    use(information.size() < 2 ? nullptr : fax_modem::find(t30_field{0, information[1]}.modems()));
    trace_("CTC modem %s", modem_name());
}

// The training check is 1.5 seconds of zeros, but modems add noise at both ends. So 1.26 seconds
// are enough.
bool t30_capabilities::is_good_training(const packet& received) const {
    constexpr int least_ticks = 63;
    int zeros = 0, changes = 0;
    for (const char octet : received.str()) {
        const bool in_zeros = changes % 2;
        changes += in_zeros != !octet;
        zeros += !octet;
    }
    if (received.empty())
        return false;
    if (changes >= 3) {
        trace_("Non ECM data corrupt, amount %i, failures %u.", zeros, (changes - 1) / 2);
        return false;
    }
    if (!modem_) {
        trace_("Training failed, no modem selected.");
        return false;
    }
    if (const int least = least_ticks * modem_->octets_a_tick(); zeros < least) {
        trace_("Non ECM amount %i modem %s out of range, minimum %i.", zeros, modem_->name, least);
        return false;
    }
    trace_("Training ok.");
    return true;
}

fax_resolution t30_capabilities::resolution() const {
    const bool fine = agreed_[t30_field::fine];
    if (fine == agreed_[t30_field::superfine])
        return fax_resolution::standard;
    return fine ? fax_resolution::fine : fax_resolution::superfine;
}

size_t t30_capabilities::frame_size() const {
    return agreed_[t30_field::small_frames] ? 64 : 256;
}

} // namespace tarv_os
