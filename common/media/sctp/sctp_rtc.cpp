#include "common/media/sctp/sctp_rtc.h"

#include "common/lib/crypto/hmac.h"

#include <cstdlib>

namespace tarv_os {

constexpr uint32_t sctp_tick = 2;
constexpr size_t cookie_size = 228;

sctp_rtc::sctp_rtc(serial& owner, sctp_user& user, bool trace)
    : user_(user), trace_(trace), timer_(owner, [this] { tick(); }) {}

sctp_rtc::~sctp_rtc() {
    trace_("Free sctp class");
}

void sctp_rtc::receive(const packet& whole) {
    const std::string bytes = whole.str();
    if (!is_valid(bytes))
        return;
    byte_reader in(bytes);
    in.skip(sctp_header::size);
    for (sctp_chunk chunk; chunk.read(in) && on_chunk(chunk);) {
    }
}

bool sctp_rtc::is_valid(const std::string& whole) const {
    byte_reader in(whole);
    sctp_header header;
    if (!header.read(in) || in.left().size() < 4) {
        trace_("SCTP packet too small %i", whole.size());
        return false;
    }
    const uint8_t first = in.left()[0];
    if (const uint32_t sum = sctp_checksum(whole); sum != header.checksum) {
        trace_("verify crc %x != %x data(%i)=%x", sum, header.checksum, whole.size(), first);
        trace_("Failed to validate Checksum! %i", whole.size());
        return false;
    }
    const bool begins = !header.verification_tag && sctp_chunk_type{first} == sctp_chunk_type::init;
    if (header.verification_tag == own_tag_ || begins)
        return true;
    trace_("Verification Tag is wrong %x != %x Message=%i", header.verification_tag, own_tag_,
           first);
    return false;
}

bool sctp_rtc::on_chunk(const sctp_chunk& chunk) {
    using type = sctp_chunk_type;
    byte_reader in(chunk.value);
    switch (chunk.type) {
    case type::data:
        return on_data(chunk);
    case type::init:
        return on_init(in);
    case type::sack:
        return on_sack(in);
    case type::heartbeat:
        if (!chunk.value.empty())
            answer(type::heartbeat_ack, chunk.value);
        return true;
    case type::abort: {
        sctp_chunk cause;
        cause.read(in);
        trace_("Abort Reason(%i): %s", cause.code(), up_to_zero(cause.value.characters()));
        return true;
    }
    case type::shutdown:
    case type::shutdown_ack:
        answer(chunk.type == type::shutdown ? type::shutdown_ack : type::shutdown_complete);
        timer_.stop();
        return true;
    case type::cookie_echo:
        on_cookie_echo(chunk.value);
        return true;
    case type::init_ack:
    case type::heartbeat_ack:
    case type::cookie_ack:
    case type::shutdown_complete:
        break;
    }
    trace_("Unknown SCTP message %x %x %x", chunk.type, chunk.flags, chunk.value.size() + 4);
    return false;
}

static const char* sctp_parameter_name(uint16_t code) {
    static constexpr std::pair<uint16_t, const char*> names[] = {
        {5, "sending endpoint Address"},
        {6, "IPv6 addresses"},
        {9, "life-span"},
        {11, "hostname"},
        {12, "Supported Address Type"},
        {0x8000, "ECN parameter"},
        {0x8008, "Supported Extensions Parameter"},
        {0xc000, "Forward TSN supported"},
    };
    for (const auto& [known, name] : names)
        if (known == code)
            return name;
    return "Unknown parameter type";
}

// DTLS has authenticated the peer, so tag and cookie needn't be secret.
static uint32_t sctp_random() {
    return static_cast<uint32_t>(rand()) * static_cast<uint32_t>(rand()) >> 1;
}

bool sctp_rtc::on_init(byte_reader in) {
    constexpr uint16_t state_cookie = 7;
    constexpr uint16_t max_outbound_streams = 10;
    const size_t size = sctp_header::size + 4 + in.left().size();
    uint32_t tag = 0, window = 0, tsn = 0;
    uint16_t outbound_streams = 0, inbound_streams = 0;
    if (!in.u32(tag) || !in.u32(window) || !in.u16(outbound_streams) || !in.u16(inbound_streams) ||
        !in.u32(tsn)) {
        trace_("SCTP init message too small %i", size);
        return false;
    }
    for (sctp_chunk parameter; parameter.read(in);)
        trace_("%s", sctp_parameter_name(parameter.code()));

    trace_("generating init ack message");
    peer_tag_ = tag;
    own_tag_ = std::max(sctp_random(), 1u);
    in_ = {.cumulative = int64_t{tsn} - 1, .last = int64_t{tsn} - 1};
    out_ = {.window = window, .next_tsn = own_tag_, .acknowledged = int64_t{own_tag_} - 1};
    for (cookie_.clear(); cookie_.size() < cookie_size;)
        byte_writer(cookie_).u32(sctp_random());

    std::vector<uint8_t> value;
    byte_writer out(value);
    out.u32(own_tag_).u32(own_window).u16(std::min(outbound_streams, max_outbound_streams));
    out.u16(inbound_streams).u32(own_tag_).u16(state_cookie).u16(4 + cookie_size).bytes(cookie_);
    trace_("SCTP Send Init Ack Message(%i)", sctp_header::size + 4 + value.size());
    answer(sctp_chunk_type::init_ack, value);
    timer_.start(sctp_tick);
    return true;
}

void sctp_rtc::on_cookie_echo(byte_view cookie) {
    if (cookie_.empty() || !same_secret(cookie, cookie_))
        return trace_("cookie error!");
    answer(sctp_chunk_type::cookie_ack);
}

void sctp_rtc::answer(sctp_chunk_type type, byte_view value) {
    user_.sctp_send(sctp_packet_of(peer_tag_, {.type = type, .value = value}));
}

// Sends SACKs even within a message: if it exceeds the first window, the sender waits for one.
void sctp_rtc::tick() {
    ++ticks_;
    timer_.start(sctp_tick);
    if (in_.sack_due)
        acknowledge();
}

} // namespace tarv_os
