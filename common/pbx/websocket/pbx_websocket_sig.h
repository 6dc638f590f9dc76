// A browser's phone line. For the PBX it is a device without a signalling protocol, which receives
// commands to ring and to play tones. The media of both sides are described by SDP.
#pragma once

#include "common/os/retire.h"
#include "common/pbx/pbx_observers.h"

namespace tarv_os {

class json_io;
class pbx_websocket_session;
struct ph_event_alert_off;
struct ph_event_alert_on;
struct ph_event_dtmf;
struct ph_event_tone_off;
struct ph_event_tone_on;
struct sig_event_channels;

// Owned by its session; ends with its registration.
class pbx_websocket_sig final : public retirable, private pbx_sig_info {
public:
    MEM_CLASS(pbx_websocket_sig, "pbx_websocket_sig")
    pbx_websocket_sig(pbx_websocket_session& session, uint32_t id) : session_(session), id_(id) {}

    uint32_t id() const { return id_; }
    bool open(pbx_user& user, const std::string& hw, std::string place, const ip_addr& addr);
    void media_from_client(const json_io& message);
    void close(); // called by the session, which then deletes it

private:
    void recv(pbx_registration& registration, event& e) override;
    void registration_gone() override;

    void on_tone_on(ph_event_tone_on& e);
    void on_tone_off(ph_event_tone_off& e);
    void on_alert_on(ph_event_alert_on& e);
    void on_alert_off(ph_event_alert_off& e);
    void on_dtmf(ph_event_dtmf& e);
    void on_channels(sig_event_channels& e);

    struct message;
    void trace(std::string_view what) const;

    pbx_websocket_session& session_;
    const uint32_t id_;
    context_t registration_ = 0; // 0 once the PBX has removed it
    uint32_t descriptions_ = 0;  // number of SDPs sent so far
};

} // namespace tarv_os
