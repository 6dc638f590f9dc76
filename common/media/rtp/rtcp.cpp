#include "common/media/rtp/rtcp.h"

#include "common/media/rtp/rtp_sockets.h"
#include "common/protocol/tls/srtp_session.h"

namespace tarv_os {

constexpr uint32_t report_ticks = 5 * ticks_per_second;
constexpr uint8_t with_one_entry = 0x81; // version 2, one report block or chunk
constexpr uint8_t sender_report = 200;
constexpr uint8_t source_description = 202;
constexpr uint8_t last_rtcp_type = 204;
constexpr uint32_t lost_count_mask = 0xffffff;

// Converts time stamps to 1/65536 s.
static uint32_t ntp_short(uint32_t samples) {
    return static_cast<uint32_t>(uint64_t{samples} * 8192 / 1000);
}

rtcp::rtcp(serial& channel, rtp_stream_user& user, const rtp_sockets& sockets, const rtp_peer& peer,
           rtp_sender& sender, rtp_receiver& receiver)
    : user_(user), sockets_(sockets), peer_(peer), sender_(sender), receiver_(receiver),
      timer_(channel, [this] { report(); }) {}

void rtcp::start_clock() {
    started_ = kernel::get_timestamp();
}

void rtcp::start_reports() {
    timer_.start(report_ticks);
}

// ---- Sending

void rtcp::report() {
    if (peer_.ports().rtcp < 2) // RTCP port 1 follows RTP port 0, so neither port exists
        return;
    start_reports();
    const socket* rtp = sockets_.of(media_flow::rtp);
    if (!rtp || !sockets_.of(media_flow::rtcp))
        return;
    std::vector<uint8_t> bytes;
    write_sender_report(byte_writer(bytes), kernel::get_timestamp());
    write_description(byte_writer(bytes), rtp->local_addr);
    user_.send_protected(media_flow::rtcp, packet(bytes));

    sender_.reset_audio_clock();
    if (const uint32_t loss = loss_word(); std::exchange(last_reported_loss_, loss) != loss)
        user_.notify_user(channel_event_media_statistics{
            .counters = {loss & lost_count_mask, static_cast<uint32_t>(receiver_.source.jitter)}});
}

uint32_t rtcp::loss_word() const {
    const uint64_t lost = receiver_.lost();
    if (!lost || !receiver_.packets())
        return 0;
    return static_cast<uint32_t>(lost * 256 / receiver_.packets() << 24 | (lost & lost_count_mask));
}

void rtcp::write_sender_report(byte_writer out, uint32_t now) const {
    const rtp_source& source = receiver_.source;
    out.u8(with_one_entry).u8(sender_report).u16(12).u32(sender_.ssrc());
    out.u16(0).u32(ntp_short(now - started_)).u16(0);
    out.u32(now).u32(sender_.packets()).u32(sender_.octets());
    out.u32(peer_.ssrc).u32(loss_word()).u32(source.highest_sequence).u32(source.jitter);
    out.u32(source.last_report).u32(ntp_short(now - source.report_arrival.value_or(now)));
}

void rtcp::write_description(byte_writer out, const ip_addr& own) const {
    enum : uint8_t { cname = 1, name = 2, tool = 6 };
    std::vector<uint8_t> items;
    const auto add = [&](uint8_t type, std::string_view text) {
        text = text.substr(0, UINT8_MAX);
        byte_writer(items).u8(type).number(1, text.size()).bytes(text);
    };
    const char* product = kernel::get_product_short();
    add(cname, lib_string("%s@%a", product, own));
    add(name, product);
    add(tool, "Tarvelonics");
    items.resize(rounded_up(items.size() + 1, 4)); // terminated by a zero
    out.u8(with_one_entry).u8(source_description).number(2, 1 + items.size() / 4);
    out.u32(sender_.ssrc()).bytes(items);
}

// ---- Receiving

void rtcp::receive(packet datagram, srtp_session& session) {
    std::array<uint8_t, 8> head{}; // these octets are never encrypted
    const bool has_head = datagram.look_head(head.data(), head.size()) == std::ssize(head);
    if (session.unprotect_rtcp(datagram)) {
        if (head[1] == sender_report)
            read_sender_report(byte_reader(datagram.str()));
    } else if (has_head && head[0] >> 6 == 2 && head[1] >= sender_report &&
               head[1] <= last_rtcp_type) {
        user_.alarm_once(media_alarm::srtcp, "SRTCP authentication failed");
    }
}

void rtcp::read_sender_report(byte_reader in) {
    uint8_t first = 0;
    uint32_t sent = 0;
    if (!in.u8(first) || !in.skip(9) || !in.u32(sent) || !in.skip(14))
        return;
    const uint32_t now = kernel::get_timestamp();
    receiver_.source.last_report = sent;
    receiver_.source.report_arrival = now;

    reception read;
    uint32_t own_report = 0, delay = 0;
    if (!(first & 0x1f) || !in.skip(5) || !in.u24(read.lost) || !in.skip(4) ||
        !in.u32(read.jitter) || !in.u32(own_report) || !in.u32(delay) || !own_report)
        return;
    read.round_trip = ntp_short(now - started_) - own_report - delay;
    const auto differ = [](uint32_t a, uint32_t b, uint32_t tolerance) {
        return std::min(a - b, b - a) > tolerance;
    };
    if (read.lost == peer_statistics_.lost && !differ(read.jitter, peer_statistics_.jitter, 4) &&
        !differ(read.round_trip, peer_statistics_.round_trip, 32))
        return;
    peer_statistics_ = read;
    report_sent_statistics();
}

void rtcp::count_fax_loss() {
    ++peer_statistics_.lost;
    report_sent_statistics();
}

// Some peers count duplicates as negative loss. On a short path, rounding can make the round trip
// time negative.
void rtcp::report_sent_statistics() {
    reception shown = peer_statistics_;
    if (shown.lost > lost_count_mask / 2)
        shown.lost = 0;
    if (shown.round_trip > INT32_MAX)
        shown.round_trip = 0;
    user_.notify_user(channel_event_media_statistics{
        .xmit = true, .counters = {shown.lost, shown.jitter, shown.round_trip}});
}

} // namespace tarv_os
