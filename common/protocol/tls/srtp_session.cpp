#include "common/protocol/tls/srtp_session.h"

#include "common/lib/crypto/cipher.h"
#include "common/lib/crypto/cipher_suite.h"
#include "common/lib/crypto/hmac.h"

#include <algorithm>

namespace tarv_os {

constinit srtp_engine* srtp_hardware = nullptr;

namespace {

class rtp_session final : public srtp_session {
public:
    MEM_CLASS(rtp_session, "rtp_session")
    bool protect_rtp(packet&) override { return true; }
    bool unprotect_rtp(packet&) override { return true; }
    bool protect_rtcp(packet&) override { return true; }
    bool unprotect_rtcp(packet&) override { return true; }
};

// The keys of one kind of stream, derived from its master key (RFC 3711, section 4.3).
class srtp_stream {
public:
    // The value is the first of the three key derivation labels for this kind of stream.
    enum class kind : uint8_t { rtp = 0, rtcp = 3 };
    srtp_stream(const srtp_key& key, kind labels);

    // `index` is the index of the packet. The cipher's counter ends with this index and a block
    // count of 16 bits.
    void crypt(std::span<uint8_t> payload, const uint8_t* ssrc, uint64_t index) const;

    size_t tag_length() const { return tag_length_; }
    template <class... Parts>
    void put_tag(uint8_t* tag, const Parts&... parts) const {
        const auto mac = mac_key_.mac(parts...);
        std::copy_n(mac.begin(), tag_length_, tag);
    }
    template <class... Parts>
    bool is_authentic(std::span<const uint8_t> tag, const Parts&... parts) const {
        const auto mac = mac_key_.mac(parts...);
        return same_secret(tag, std::span(mac).first(tag_length_));
    }

private:
    static std::vector<uint8_t> derive(const srtp_key& key, int label, size_t length);

    const size_t tag_length_;
    const aes_ctr_key key_;
    const hmac_key<sha1> mac_key_;
    aes_block salt_{};
};

srtp_stream::srtp_stream(const srtp_key& key, kind labels)
    : tag_length_(cipher_tag_length(key.suite)),
      key_(derive(key, static_cast<int>(labels), cipher_key_length(key.suite, key_part::key))),
      mac_key_(derive(key, static_cast<int>(labels) + 1, sha1::size)) {
    const auto salt =
        derive(key, static_cast<int>(labels) + 2, cipher_key_length(key.suite, key_part::salt));
    std::copy(salt.begin(), salt.end(), salt_.begin());
}

std::vector<uint8_t> srtp_stream::derive(const srtp_key& key, int label, size_t length) {
    const size_t key_length = cipher_key_length(key.suite, key_part::key);
    const size_t salt_length = cipher_key_length(key.suite, key_part::salt);
    aes_block counter{};
    std::copy_n(key.material.begin() + key_length, salt_length, counter.begin());
    counter[7] ^= static_cast<uint8_t>(label);
    return aes_ctr_crypt(std::vector<uint8_t>(length), {key.material.data(), key_length}, counter);
}

void srtp_stream::crypt(std::span<uint8_t> payload, const uint8_t* ssrc, uint64_t index) const {
    aes_block counter = salt_;
    for (size_t i = 0; i < 4; ++i)
        counter[4 + i] ^= ssrc[i];
    for (size_t i = 0; i < 6; ++i)
        counter[8 + i] ^= static_cast<uint8_t>(index >> (40 - 8 * i));
    key_.crypt(payload, counter);
}

constexpr size_t rtp_header = 12;
constexpr size_t rtcp_header = 8;

// Includes the contributing sources and the extension. If the packet is truncated, the result is
// greater than its length.
size_t rtp_header_length(std::span<const uint8_t> rtp) {
    const size_t length = rtp_header + 4 * (rtp[0] & 0x0f);
    if (!(rtp[0] & 0x10))
        return length;
    const size_t extension = length + 4;
    return extension > rtp.size()
               ? extension
               : extension + 4 * (rtp[extension - 2] * 256u + rtp[extension - 1]);
}

bool has_rtp_header(std::span<const uint8_t> rtp) {
    return rtp.size() >= rtp_header && rtp_header_length(rtp) <= rtp.size();
}

// Tracks the packet indices of one source. The index of a packet consists of the number of times
// that the sequence numbers have wrapped around, and its sequence number.
class srtp_index_tracker {
public:
    uint64_t index_of(std::span<const uint8_t> rtp) const;
    void add(std::span<const uint8_t> rtp, uint64_t index);
    bool is_empty() const { return !any_; }

private:
    bool is_of_source(std::span<const uint8_t> rtp) const {
        return any_ && std::ranges::equal(rtp.subspan(8, 4), ssrc_);
    }

    bool any_ = false;
    uint64_t highest_ = 0;
    std::array<uint8_t, 4> ssrc_{};
};

class srtp_session_aes_software final : public srtp_session {
public:
    MEM_CLASS(srtp_session_aes_software, "srtp_session_aes_software")

    srtp_session_aes_software(const srtp_key& rtp, const srtp_key& rtcp)
        : rtp_(rtp, srtp_stream::kind::rtp), rtcp_(rtcp, srtp_stream::kind::rtcp) {}

    bool protect_rtp(packet& p) override;
    bool unprotect_rtp(packet& p) override;
    bool protect_rtcp(packet& p) override;
    bool unprotect_rtcp(packet& p) override;
    void expect_new_sequence() override;

private:
    const srtp_stream rtp_;
    const srtp_stream rtcp_;
    srtp_index_tracker indices_;
    // Indices that begin after a new negotiation, while the old ones may continue.
    std::optional<srtp_index_tracker> new_indices_;
    uint32_t next_rtcp_ = 0;
};

// Many indices have the packet's sequence number. Returns the one nearest to the highest index so
// far (RFC 3711, 3.3.1).
uint64_t srtp_index_tracker::index_of(std::span<const uint8_t> rtp) const {
    constexpr uint64_t round = 0x10000;
    const uint64_t sequence = rtp[2] * 256u + rtp[3];
    if (!is_of_source(rtp))
        return sequence; // a new source starts its own sequence
    const uint64_t index = highest_ / round * round + sequence;
    if (index + round / 2 < highest_)
        return index + round;
    return index > highest_ + round / 2 && index >= round ? index - round : index;
}

void srtp_index_tracker::add(std::span<const uint8_t> rtp, uint64_t index) {
    highest_ = is_of_source(rtp) ? std::max(highest_, index) : index;
    std::ranges::copy(rtp.subspan(8, 4), ssrc_.begin());
    any_ = true;
}

void srtp_session_aes_software::expect_new_sequence() {
    if (new_indices_ && !new_indices_->is_empty())
        indices_ = *new_indices_;
    new_indices_.emplace();
}

// The part of the index that isn't sent. The authentication tag is computed as if it followed the
// packet.
std::array<uint8_t, 4> rollover_counter(uint64_t index) {
    return network_order(static_cast<uint32_t>(index >> 16));
}

// Takes all bytes out of the packet, and leaves room for more after them.
std::vector<uint8_t> take(packet& p, size_t room = 0) {
    const int length = p.length();
    std::vector<uint8_t> taken(length + room);
    p.get_head(taken.data(), length);
    return taken;
}

bool srtp_session_aes_software::protect_rtp(packet& p) {
    std::vector<uint8_t> out = take(p, rtp_.tag_length());
    const std::span rtp = std::span(out).first(out.size() - rtp_.tag_length());
    if (!has_rtp_header(rtp))
        return false;
    const uint64_t index = indices_.index_of(rtp);
    indices_.add(rtp, index);
    rtp_.crypt(rtp.subspan(rtp_header_length(rtp)), &rtp[8], index);
    rtp_.put_tag(&out[rtp.size()], rtp, rollover_counter(index));
    p.put_tail(out);
    return true;
}

bool srtp_session_aes_software::unprotect_rtp(packet& p) {
    std::vector<uint8_t> in = take(p);
    if (in.size() < rtp_.tag_length())
        return false;
    const std::span rtp = std::span(in).first(in.size() - rtp_.tag_length());
    if (!has_rtp_header(rtp))
        return false;
    const auto is_authentic = [&](uint64_t index) {
        return rtp_.is_authentic(std::span(in).last(rtp_.tag_length()), rtp,
                                 rollover_counter(index));
    };
    uint64_t index = indices_.index_of(rtp);
    if (is_authentic(index)) {
        indices_.add(rtp, index);
        new_indices_.reset();
    } else {
        if (!new_indices_ || !is_authentic(index = new_indices_->index_of(rtp)))
            return false;
        new_indices_->add(rtp, index);
    }
    rtp_.crypt(rtp.subspan(rtp_header_length(rtp)), &rtp[8], index);
    p.put_tail(rtp);
    return true;
}

// Each protected RTCP packet is followed by its index. The top bit of the index is set if the
// packet is encrypted.
constexpr uint32_t encrypted = 0x80000000;
constexpr size_t index_length = 4;

bool srtp_session_aes_software::protect_rtcp(packet& p) {
    std::vector<uint8_t> out = take(p, index_length + rtcp_.tag_length());
    const std::span signed_part = std::span(out).first(out.size() - rtcp_.tag_length());
    const std::span rtcp = signed_part.first(signed_part.size() - index_length);
    if (rtcp.size() < rtcp_header)
        return false;
    const uint32_t index = next_rtcp_++ & ~encrypted;
    std::ranges::copy(network_order(index | encrypted), signed_part.last(index_length).begin());
    rtcp_.crypt(rtcp.subspan(rtcp_header), &rtcp[4], index);
    rtcp_.put_tag(&out[signed_part.size()], signed_part);
    p.put_tail(out);
    return true;
}

bool srtp_session_aes_software::unprotect_rtcp(packet& p) {
    std::vector<uint8_t> in = take(p);
    if (in.size() < rtcp_header + index_length + rtcp_.tag_length())
        return false;
    const std::span signed_part = std::span(in).first(in.size() - rtcp_.tag_length());
    if (!rtcp_.is_authentic(std::span(in).last(rtcp_.tag_length()), signed_part))
        return false;
    const std::span rtcp = signed_part.first(signed_part.size() - index_length);
    uint32_t index = 0;
    byte_reader(signed_part.last(index_length)).u32(index);
    if (index & encrypted)
        rtcp_.crypt(rtcp.subspan(rtcp_header), &rtcp[4], index & ~encrypted);
    p.put_tail(rtcp);
    return true;
}

} // namespace

std::unique_ptr<srtp_session> srtp_session_create(const srtp_key& rtp, const srtp_key& rtcp) {
    if (srtp_hardware)
        return srtp_hardware(rtp, rtcp);
    if (!rtcp.suite)
        return std::make_unique<rtp_session>();
    return std::make_unique<srtp_session_aes_software>(rtp, rtcp);
}

} // namespace tarv_os
