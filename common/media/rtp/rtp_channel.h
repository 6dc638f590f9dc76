// The media channel that carries a call over UDP. Its parts are:
//
//     rtp_sockets    the sockets of both families
//     ice_agent      gathers our candidates, then finds the path to the peer (../ice)
//     rtp_security   SRTP, with keys from signalling or from DTLS
//     rtp_peer       where to send media, and from where to accept it
//     rtp_sender, rtp_receiver, rtp_dtmf_sender, rtcp, rtp_capture   audio and digits
//     t38            fax (../t38)
//     sctp_rtc       data channels (../sctp)
//
// The channel itself routes datagrams and runs these steps: open the sockets and resolve the STUN
// server's name, get our fingerprint, gather candidates, call `initialized`; then, for each
// media_config, find the path, agree on the keys, and start the media.
#pragma once

#include "common/media/ice/ice_agent.h"
#include "common/media/rtp/rtcp.h"
#include "common/media/rtp/rtp_capture.h"
#include "common/media/rtp/rtp_dtmf.h"
#include "common/media/rtp/rtp_security.h"
#include "common/media/rtp/rtp_sockets.h"
#include "common/media/sctp/sctp_rtc.h"
#include "common/media/t38/t38.h"

namespace tarv_os {

struct dns_event_gethostbyname_result;

// After close() the channel waits for its sockets and all open requests. Then the media module
// deletes it.
class rtp_channel final : public serial,
                          public media_channel,
                          ice_user,
                          rtp_security_user,
                          rtp_stream_user,
                          t38_user,
                          sctp_user {
public:
    MEM_CLASS_DESCRIBED(rtp_channel, "rtp_channel", describe)

    // Returns null if there is no socket provider for the address.
    static media_channel* create(media_user& maker, const rtp_channel_config& config,
                                 const media_services& services);
    ~rtp_channel() override;

private:
    rtp_channel(const serial& owner, const rtp_channel_config& config,
                const media_services& services, ip_family primary);
    static void describe(const void* object, packet& into);

    // ---- Creation, lending and closing (rtp_channel.cpp)
    void start(media_user& maker, serial* resolver);
    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t timer) override { callback_timer::expire(timer); }
    void on_stun_address(const dns_event_gethostbyname_result& e);
    void update_state();
    void activate() override;
    bool bind(serial& binder) override;
    void media_unbind(serial& owner) override;
    void close() override;
    void alarm(media_alarm code, const char* text);

    // ---- Negotiations (rtp_channel_config.cpp)
    void fingerprint_known(byte_view own) override;
    void ice_initialized(media_transport own) override;
    void local_config(const srtp_key& key, const candidate_section& audio,
                      const candidate_section& t38) override;
    void media_config(const struct media_config& remote) override;
    void set_payload_types(const struct media_config& remote);
    void ice_connected(const ice_path& path, byte_view peer_fingerprint, bool controlling) override;
    void use_path(const media_port& local, byte_view peer_fingerprint, bool controlling);
    void keys_agreed() override;
    void handshake_failed() override;
    void start_media();
    void config_failed(media_failure why) override;

    // ---- Media (rtp_channel_media.cpp)
    void sendrecv() override;
    void recvonly() override { direction_ = {.sends = false}; }
    void sendonly() override { direction_ = {.receives = false}; }
    void inactive() override { direction_ = {false, false}; }
    void t38_pass_through(bool on) override { t38_.set_pass_through(on); }
    void recording(bool on) override { capture_.enable(on); }
    void ph_send(packet data, uint32_t timestamp, uint32_t payload_type) override;
    void ph_fax_send(uint16_t control, packet data) override;
    void rtp_dtmf(char digit) override;

    void on_datagram(const media_arrival& arrival, event& e);
    void on_rtp(const media_arrival& arrival, packet datagram);
    void send_to_peer(media_flow flow, packet datagram) override;
    void send_protected(media_flow flow, packet plain) override;
    void send_audio(packet data, uint32_t timestamp, uint32_t payload_type) override;
    void play(packet data, uint32_t timestamp, uint32_t payload_type) override;
    void notify_user(event e) override { send(user_, std::move(e)); }
    void alarm_once(media_alarm code, const char* text) override;
    bool has_alarmed() const override { return alarmed_; }
    void dtls_deliver(packet data) override;
    void t38_deliver(fax_message message) override;
    void t38_send(packet datagram) override { send_to_peer(media_flow::t38, std::move(datagram)); }
    void t38_lost() override { rtcp_.count_fax_loss(); }
    void sctp_send(packet whole) override { security_.send_application_data(std::move(whole)); }
    void sctp_deliver(packet message) override { play(std::move(message), 0, 0); }

    bool carries_audio() const { return media_type::is_audio(type_); }
    bool carries_fax() const { return type_ == media_type::t38udp; }
    bool carries_data() const { return type_ & media_type::data_channel; }

    enum class state : uint8_t { preparing, ready, closing, closed };

    const serial_ref module_;
    serial_ref user_;
    serial_ref returning_to_; // the owner, while the channel returns from a loan
    state state_ = state::preparing;
    bool resolving_ = false; // waits for the address of the STUN server
    media_failure failure_ = media_failure::none;
    bool alarmed_ = false;

    // The last negotiated settings.
    uint8_t type_ = media_type::none;
    rtp_payload_types payload_types_;
    media_port multicast_;
    bool keep_alive_ = false;
    tls_role dtls_role_ = tls_role::none; // if none, the controlling side of ICE is the server
    bool started_ = false;                // path and keys are known, so media may be sent
    bool awaits_keys_ = false;            // the path is known, and a DTLS handshake runs on it
    struct {
        bool sends = true, receives = true;
    } direction_;
    bool fax_on_rtp_port_ = false; // the peer sends fax to the port for audio

    rtp_sockets sockets_;
    rtp_peer peer_;
    rtp_capture capture_;
    // Scripts name the timers of a channel in this order of construction.
    ice_agent ice_;
    rtp_security security_;
    rtcp rtcp_;
    rtp_dtmf_sender dtmf_;
    rtp_receiver receiver_;
    rtp_sender sender_;
    t38 t38_;
    sctp_rtc sctp_;
};

} // namespace tarv_os
