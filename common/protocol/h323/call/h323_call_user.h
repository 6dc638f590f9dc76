// The call layer's handle for one H.323 call, or for listening for calls.
#pragma once

#include "common/lib/list.h"
#include "common/os/serial_ptr.h"
#include "common/protocol/h323/channel/channel_owner.h"
#include "common/protocol/h323/h323_forward.h"
#include "common/voip/signaling.h"

#include <deque>

namespace tarv_os {

// The call layer's end of an H.323 call. The signaling owns it, and it owns its media channels. The
// call layer receives SIG_REL only after it has closed the current channel.
class h323_call_user final : public call, public list_element, private channel_owner {
public:
    MEM_CLASS_DESCRIBED(h323_call_user, "h323_call_user", describe)

    h323_call_user(h323_signaling& signaling, uint32_t options, const char* name);
    ~h323_call_user() override;
    void close(); // call before deleting this object, unless its signaling is deleted as well

    serial* create_channel(int kind, serial& user, context_t context, const char* name,
                           uint32_t options) override;
    ip_addr local_media_addr(const ip_addr& destination) override;

    // ---- For its call

    bool has_option(uint32_t option) const { return options_ & option; }
    h323_channel* channel() const { return channel_; }
    void add_offer(h323_call& offered, sig_event_setup setup);
    void adopt(h323_call& offered);
    void close_channel();
    void release(sig_event_rel how);
    void report_error(uint32_t code, std::string_view message);

private:
    static void describe(const void* object, packet& into);
    void serial_event(serial* sender, event& e) override;
    void on_listen(sig_event_listen&);
    void on_listen_cancel(sig_event_listen_cancel&);
    void on_accept(sig_event_accept& e);
    void on_close(serial_event_close& e);
    void place_call(event setup);
    void release_without_call(cause_ie cause);
    void refuse_offers();

    h323_media_settings media_settings() override;
    h323_peer_media* peer_media() override;
    socket_provider* h245_sockets() override;
    octets shared_secret() override;
    int take_srtp_budget() override;
    guid conference_id() override;
    text stun_server() override;
    bool check_local_addr(const ip_addr& addr) override;
    void deliver(event e) override;
    void media_alarm(uint32_t code, const char* message) override;
    void media_config_failed() override;
    void channel_initialized(start_result result) override;
    void mark_channel_initialized() override;
    void h245_ended() override;
    void h245_tunnel_send(packet_list messages) override;
    void efc_send(h323_media_message message) override;

    h323_signaling& signaling_;
    const uint32_t options_;
    const uint32_t generation_; // generation of the signaling when this object was created
    bool listening_ = false;
    std::deque<serial_ptr<h323_call>> offers_; // each needs a SIG_ACCEPT, even if the call is gone

    serial_ptr<h323_call> call_;
    std::optional<sig_event_rel> postponed_release_;
    h323_channel* channel_ = nullptr; // newest channel
    std::vector<std::unique_ptr<h323_channel>> channels_;
};

} // namespace tarv_os
