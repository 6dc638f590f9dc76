#include "common/media/rtp/rtp_capture.h"

#include "common/os/file_events.h"

namespace tarv_os {

namespace {

constexpr uint16_t captured_local_rtp = 16386, captured_remote_rtp = 16388;
constexpr uint16_t captured_local_sip = 1000, captured_remote_sip = 5060;

ip_addr as_ipv4(const ip_addr& addr) {
    return ip_addr_is_v4_mapped(addr) ? addr : ip_addr::v4(0, 0, 0, 0);
}

// ---- The invented call

struct captured_transaction {
    const char* method;
    const char* branch;
    int number;
};
constexpr captured_transaction captured_invite{"INVITE", "B89D3277", 372};
constexpr captured_transaction captured_ack{"ACK", "B89D3278", 372};
constexpr captured_transaction captured_bye{"BYE", "C898346E", 13};

std::string captured_sdp(const ip_addr& addr, uint16_t port) {
    return lib_string("v=0\no=- 1 1 IN IP4 %a\ns=-\nc=IN IP4 %a\nt=0 0\n"
                      "m=audio %u RTP/AVP 8 4 18 0 101\na=rtpmap:101 telephone-event/8000\n",
                      addr, addr, port);
}

constexpr int captured_caller = 100, captured_callee = 200; // the numbers of the two phones

std::string captured_headers(const captured_transaction& t, const ip_addr& via, int sender,
                             const std::string& sdp) {
    const bool has_to_tag = sender == captured_callee || &t != &captured_invite;
    return lib_string("Via: SIP/2.0/UDP %a;branch=z9hG4bK-%s;rport\n"
                      "From: <sip:100@capture.example>;tag=3002661604\n"
                      "To: <sip:200@capture.example>%s\n"
                      "Call-ID: 1\n"
                      "CSeq: %u %s\n"
                      "Contact: <sip:%u@capture.example>\n"
                      "Content-Length: %u\n%s",
                      via, t.branch, has_to_tag ? ";tag=3424734827" : "", t.number, t.method,
                      sender, sdp.size(), sdp.empty() ? "" : "Content-Type: application/sdp\n");
}

std::string captured_request(const captured_transaction& t, const ip_addr& via,
                             const std::string& sdp = {}) {
    return lib_string("%s sip:100@capture.example SIP/2.0\n%sMax-Forwards: 70\n\n%s", t.method,
                      captured_headers(t, via, captured_caller, sdp), sdp);
}

std::string captured_answer(const captured_transaction& t, const ip_addr& via,
                            const std::string& sdp = {}) {
    return "SIP/2.0 200 OK\n" + captured_headers(t, via, captured_callee, sdp) + "\n" + sdp;
}

// ---- The file

packet pcap_file_header() {
    constexpr uint32_t longest_frame = 65535, ethernet = 1;
    std::vector<uint8_t> bytes;
    byte_writer out(bytes);
    out.u32(0xa1b2c3d4).u16(2).u16(4).u32(kernel::get_local_offset()).u32(0);
    out.u32(longest_frame).u32(ethernet);
    return packet(bytes);
}

std::vector<uint8_t> captured_ip_header(const ip_addr& from, const ip_addr& to, size_t udp_length) {
    constexpr uint16_t dont_fragment = 0x4000;
    constexpr uint8_t time_to_live = 127, udp = 17;
    std::vector<uint8_t> bytes;
    byte_writer out(bytes);
    out.u16(0x4500).number(2, 20 + udp_length).u16(0).u16(dont_fragment).u8(time_to_live).u8(udp);
    out.u16(0).bytes({from.v4_bytes(), 4}).bytes({to.v4_bytes(), 4});
    uint32_t sum = 0; // for the header's checksum (RFC 1071)
    uint16_t word = 0;
    for (byte_reader in(bytes); in.u16(word);)
        sum += word;
    while (sum >> 16)
        sum = (sum & 0xffff) + (sum >> 16);
    std::ranges::copy(network_order(static_cast<uint16_t>(~sum)), &bytes[10]);
    return bytes;
}

} // namespace

rtp_capture::rtp_capture(serial& channel, file_provider* files, const rtp_channel_config& config)
    : channel_(channel), files_(files), local_(as_ipv4(config.addr)) {
    static uint32_t captures = 0;
    if (!files || config.capture_directory.empty())
        return;
    const mac_addr mac = kernel::get_mac();
    name_ = lib_string("%s/%.*H-%.*H-%u.pcap", config.capture_directory, config.capture_id.size(),
                       config.capture_id, mac.size(), mac, captures++);
}

void rtp_capture::start(const ip_addr& remote) {
    if (const std::string name = std::exchange(name_, {}); !name.empty()) {
        file_ = files_->create_file(channel_, 0, "RECORD", false);
        if (!file_)
            return;
        pending_ = pcap_file_header();
        channel_.send(*file_, file_event_open{name, file_flag::write | file_flag::create});
    }
    if (!file_ || stopped_)
        return;
    remote_ = as_ipv4(remote);
    record_sip(direction::to_remote,
               captured_request(captured_invite, local_, captured_sdp(local_, captured_local_rtp)));
    record_sip(direction::to_local, captured_answer(captured_invite, remote_,
                                                    captured_sdp(remote, captured_remote_rtp)));
    record_sip(direction::to_remote, captured_request(captured_ack, local_));
    flush();
}

void rtp_capture::end() {
    name_.clear();
    if (!file_ || std::exchange(stopped_, true))
        return;
    record_sip(direction::to_remote, captured_request(captured_bye, local_));
    record_sip(direction::to_local, captured_answer(captured_bye, remote_));
    flush();
}

void rtp_capture::record_rtp(direction way, const packet& rtp) {
    if (!file_ || stopped_ || !enabled_)
        return;
    record(way, captured_local_rtp, captured_remote_rtp, rtp.bytes_only());
    flush();
}

void rtp_capture::record_sip(direction way, const std::string& message) {
    record(way, captured_local_sip, captured_remote_sip, packet(message));
}

void rtp_capture::record(direction way, uint16_t local_port, uint16_t remote_port, packet payload) {
    constexpr mac_addr station{2, 0, 0, 0, 0, 0};
    constexpr uint16_t ipv4 = 0x800;
    constexpr uint32_t microseconds_per_stamp = 1000000 / timestamps_per_second;
    std::pair from(local_, local_port), to(remote_, remote_port);
    if (way == direction::to_local)
        std::swap(from, to);
    const size_t udp_length = 8 + payload.length();
    const size_t frame_length = 14 + 20 + udp_length;
    const uint32_t now = kernel::get_timestamp();

    std::vector<uint8_t> head;
    byte_writer out(head);
    out.u32(now / timestamps_per_second).u32(now % timestamps_per_second * microseconds_per_stamp);
    out.number(4, frame_length).number(4, frame_length);
    out.bytes(station).bytes(station).u16(ipv4);
    out.bytes(captured_ip_header(from.first, to.first, udp_length));
    out.u16(from.second).u16(to.second).number(2, udp_length).u16(0);
    pending_.put_tail(head);
    pending_.join(std::move(payload));
}

// If the disk is too slow, ends the capture instead of filling the device's memory.
void rtp_capture::flush() {
    constexpr int worth_a_write = 10000, too_much = 30000;
    if (state_ != state::idle) {
        if (!stopped_ && pending_.length() > too_much) {
            pending_ = {};
            stopped_ = true;
        }
    } else if (pending_.length() > (stopped_ ? 0 : worth_a_write)) {
        state_ = state::busy;
        channel_.send(*file_, file_event_write{std::exchange(pending_, {})});
    } else if (stopped_) {
        state_ = state::closing;
        channel_.send(*file_, file_event_close{});
    }
}

// A file that fails closes automatically.
bool rtp_capture::file_event(const serial* sender, const event& e) {
    if (!file_ || sender != file_)
        return false;
    if (e.is<file_event_close>()) {
        pending_ = {};
        channel_.send(*files_, serial_event_close{std::exchange(file_, nullptr)});
    } else if (e.is<file_event_open_result, file_event_write_result>() && state_ == state::busy) {
        state_ = state::idle;
        flush();
    }
    return true;
}

} // namespace tarv_os
