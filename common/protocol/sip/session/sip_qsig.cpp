#include "common/protocol/sip/session/sip_qsig.h"

namespace tarv_os {

constexpr uint8_t q931_protocol = 0x08, q931_disconnect = 0x45;
// Information elements.
constexpr uint8_t q931_cause = 0x08, q931_progress = 0x1e, q931_user_user = 0x7e;

std::optional<sig_event_disc> sip_qsig_read_disconnect(byte_view message) {
    byte_reader in(message);
    uint8_t protocol = 0, length = 0, type = 0;
    byte_view contents;
    if (message.size() < 5 || !in.u8(protocol) || protocol != q931_protocol || !in.u8(length) ||
        !in.bytes(length == 2 ? 2 : 1, contents) || !in.u8(type) || type != q931_disconnect)
        return std::nullopt;

    sig_event_disc disc;
    for (uint8_t id = 0; in.u8(id) && in.u8(length) && in.bytes(length, contents);) {
        if (id == q931_cause && length == 2)
            disc.cause = cause_ie(contents);
        if (id == q931_progress && length == 2) {
            disc.in_band_info = true;
            disc.progress = packet(contents);
        }
    }
    return disc;
}

std::vector<uint8_t> sip_qsig_write_disconnect(const sig_event_disc& disc) {
    // Call reference 1, sent to its originator.
    constexpr uint8_t reference_length = 1, call_reference = 0x81;
    constexpr std::string_view in_band_available = "\x82\x88";

    std::vector<uint8_t> message;
    byte_writer out(message);
    const auto element = [&](uint8_t id, byte_view content) {
        const auto length = static_cast<uint8_t>(std::min<size_t>(content.size(), UINT8_MAX));
        out.u8(id).u8(length).bytes(content.first(length));
    };
    out.u8(q931_protocol).u8(reference_length).u8(call_reference).u8(q931_disconnect);
    element(q931_cause, (disc.cause.empty() ? cause_ie::of(cause_normal) : disc.cause).view());
    const std::string progress = disc.progress.str();
    element(q931_progress, progress.size() == 2 ? progress : in_band_available);
    if (!disc.user_user.empty())
        element(q931_user_user, disc.user_user);
    return message;
}

} // namespace tarv_os
