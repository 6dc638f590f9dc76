// The calls that a participant places: one to the source of announcements, one to each MCU device.
#pragma once

#include "common/pbx/conference/conference_room.h"
#include "common/pbx/legs/pbx_connector_api.h"

#include <functional>

namespace tarv_os {

// The owner gets the events of the far leg. The last is a SIG_REL, unless the owner calls drop().
class conference_leg : public pbx_connector_api {
public:
    using receiver = std::function<void(event&)>;

    bool is_connected() const { return links().peer() && state().was_connected(); }
    void to_far_leg(event e);
    void drop(const cause_ie& cause);

protected:
    conference_leg(std::shared_ptr<conference_rooms> conference, receiver notify);

    virtual void store_media(event&) {} // called before the owner gets the event
    virtual void trace(const char* what, const event* e = nullptr) const = 0;
    sig_event_setup new_setup(packet offer) const;
    void notify_owner(event& e);

    const std::shared_ptr<conference_rooms> conference_;

private:
    void on_xmit(event& e) override;
    void recv(event e) override;
    void channel_xmit(event e) override { trace("channel xmit:", &e); }
    void media_peer_xmit(event e) override { trace("media peer xmit:", &e); }
    void on_end() override;

    const receiver notify_;
    bool attached_ = true;
};

// A call to the source of announcements, which plays URLs, and reports their end and the caller's
// keys.
class pbx_conference_webmedia_call final : public conference_leg {
public:
    MEM_CLASS(pbx_conference_webmedia_call, "pbx_conference_webmedia_call")
    pbx_conference_webmedia_call(std::shared_ptr<conference_rooms> conference, receiver notify);

    void place(std::vector<event> facilities); // `facilities`: the caller's, for an external source
    void set_pending(std::string url) { pending_url_ = std::move(url); }
    const std::string& pending() const { return pending_url_; }
    // Connects the listener with the source, and plays the pending URL. False while the source
    // isn't connected.
    bool play_to(pbx_connector_api& listener);

    // The report that the event contains, such as "EOF", "NEX" or "DTMF 5"; empty if it contains
    // none.
    static std::string_view report_in(const event& e);

private:
    void send(event e) override { to_far_leg(std::move(e)); }
    void trace(const char* what, const event* e = nullptr) const override;

    std::string pending_url_;
};

class pbx_conference_mcu_call final : public conference_leg {
public:
    MEM_CLASS_DESCRIBED(pbx_conference_mcu_call, "pbx_conference_mcu_call",
                        describe_by_dump<pbx_conference_mcu_call>)
    // The last step in the media negotiation with the device. Memory dumps show the numeric values.
    enum class channel_state : uint8_t { none, offered, selected, asked_for_offer };

    // The room keeps the share alive.
    pbx_conference_mcu_call(std::shared_ptr<conference_rooms> conference,
                            conference_rooms::room_ptr room, mcu_share& share, receiver notify);

    mcu_share& share() const { return share_; }
    bool is(channel_state state) const { return channel_state_ == state; }
    const packet& offer() const { return offer_; } // the device's last offer
    // The device's last selection, filtered for the share.
    const packet& selection() const { return selection_; }

    bool place(const pbx_registration& device, const endpoint_addr& caller, packet offer);
    // reoffer(), request_offer() and select() do nothing if the negotiation isn't ready for that
    // step.
    void reoffer(packet offer);
    void request_offer();
    void select(packet selection); // becomes an offer if the caller's media have moved

    std::string dump() const;

private:
    bool is_media_end() const override { return true; }
    void send(event e) override;
    void channel_xmit(event e) override;
    void store_media(event& e) override;
    void trace(const char* what, const event* e = nullptr) const override;

    using media_place = std::pair<ip_addr, uint16_t>;
    static media_place place_in(const packet& media); // address and port of the first codec
    void send_channels(channel_state next, channels_command command, packet channels);

    const conference_rooms::room_ptr room_;
    mcu_share& share_;
    packet offer_;
    packet selection_;
    media_place caller_at_; // the caller's address for media that the device knows
    media_place device_at_; // the device's address for media
    channel_state channel_state_ = channel_state::none;
};

} // namespace tarv_os
