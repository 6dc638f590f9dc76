// A call to a conference: the leg that the caller talks to.
//
// During the dialogues, the caller's media are joined with the source of announcements. After that
// they are joined with this leg, and participant_media negotiates them with the room's devices.
#pragma once

#include "common/pbx/conference/ivr.h"
#include "common/pbx/conference/participant_media.h"
#include "common/pbx/pbx_timer.h"

namespace tarv_os {

class pbx_conference_user_call final : public pbx_connector_api,
                                       private pbx_conference_room_member,
                                       private pbx_conference_user_call_if,
                                       private participant_media::listener {
public:
    MEM_CLASS_DESCRIBED(pbx_conference_user_call, "pbx_conference_user_call",
                        describe_by_dump<pbx_conference_user_call>)
    pbx_conference_user_call(std::shared_ptr<conference_rooms> conference, const pbx_user& caller);

    // `digits` were dialled after the object's number.
    void start(pbx_connector_api& caller, const sig_event_setup& setup,
               std::vector<event> facilities, const std::string& digits);
    void finish(const cause_ie& cause) override; // releases the caller, and ends
    std::string dump() const override;

private:
    // Memory dumps show the numeric values.
    enum class phase : uint8_t { fresh, answered, in_conference, cleared };

    // Operations of pbx_connector_api
    void on_xmit(event& e) override;
    void send(event e) override;
    void recv(event e) override;
    bool is_media_end() const override { return true; }
    void channel_xmit(event e) override;
    void media_peer_xmit(event e) override { trace("media_peer_xmit:", &e); }
    void receive_dtmf(char) override { trace("receive dtmf"); }
    bool play_to_peer() override;
    void on_end() override;

    // Operations of pbx_conference_user_call_if, called by the dialogues
    const pbx_conference_config& config() const override { return conference_->config(); }
    void play(const std::string& url) override;
    void wait(uint32_t ticks) override;
    bool is_room_number_free(uint32_t number) const override;
    room_result create_room(uint32_t number, uint16_t channels, const std::string& pin) override;
    room_result join_room(uint32_t number) override;
    std::string room_pin() const override { return room_ ? room_->pin : ""; }
    void answer() override;
    void enter_conference() override;
    void clear(uint8_t cause) override;
    void set_ivr(std::unique_ptr<conference_ivr> next) override;

    room_result admitted(conference_rooms::admission admission);
    void notify_ivr(conference_ivr::input kind, std::string_view digits = {});
    void on_digits(std::string_view digits);
    void trace_from_caller(const event& e) const;
    void play_announcements();
    void from_announcement(event& e);
    void trace(const char* what, const event* e = nullptr) const override;

    void device_changed(const mcu_share& share) override { devices_.device_changed(share); }
    bool uses_device(const mcu_share& share) const override { return devices_.uses_device(share); }

    const std::shared_ptr<conference_rooms> conference_;
    conference_rooms::room_ptr room_;
    pbx_conference_webmedia_call* announcement_ = nullptr;
    participant_media devices_{*this, conference_, *this};
    std::unique_ptr<conference_ivr> ivr_;
    pbx_timer input_timer_;
    phase phase_ = phase::fresh;
    // True while start() runs for a caller who already has a party: a refused caller keeps that
    // party.
    bool may_stay_ = false;
};

} // namespace tarv_os
