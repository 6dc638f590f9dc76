// The handset's side of its calls: the leg over the air, and the texts that the handset shows.
#pragma once

#include "common/dect/display/dectdisplay_if.h"
#include "common/dect/radio/call/leg_set.h"

namespace tarv_os {

// Owns the air leg. Without a leg, the handset's call counts as released, and events for the
// handset are dropped.
class handset_side {
public:
    explicit handset_side(std::unique_ptr<dectdisplay_call_if> display)
        : display_(std::move(display)) {}

    explicit operator bool() const { return leg_ != nullptr; }
    air_leg* leg() const { return leg_.get(); }
    void begin(std::unique_ptr<air_leg> leg) { leg_ = std::move(leg); }
    void end() { retire(std::move(leg_)); }

    air_state state() const { return leg_ ? leg_->state() : air_state::released; }
    bool is_clearing() const { return state() >= air_state::disc_sent; }
    bool is_called() const { return leg_ && leg_->direction() == call_direction::to_handset; }
    bool only_rings() const { return is_called() && !was_connected(); }
    bool was_connected() const { return leg_ && leg_->was_connected(); }
    bool has_media() const { return leg_ && leg_->has_media(); }
    packet channels() const { return leg_ ? leg_->channels() : packet(); }
    call_media media(channels_command command) const { // media description for a master
        return {.channels = channels(), .command = command, .channel = any_channel};
    }

    void to_air(event e, std::vector<event> facilities = {});
    void send_facility(event facility);
    void play(uint8_t signal);
    void pause();
    void unpause();

    // ---- Texts

    // Shows an event from a master or from the radio itself. Without a leg, the event
    // belongs to the next call.
    void show_event(const radio_master_leg* leg, event& e, std::vector<event>& facilities);
    void show_signal(const radio_master_leg* leg, uint8_t signal); // a signal from the network
    void show_sent(const radio_master_leg* leg, const event& e, const event& facility = {});
    void update_display(const radio_master_leg& leg,
                        const event& facility); // the handset's request for the text
    void show_keys(const radio_master_leg* leg, std::string_view keys);
    void show_state(const radio_master_leg* leg); // also makes this leg's call the current one
    void show_notice(const radio_master_leg& leg);
    void mark(const radio_master_leg& leg); // shows that this call is selected
    void unmark(const radio_master_leg& leg);
    enum class member : uint32_t { left, joined, failed };
    // Shows that the party of this leg has joined or left the conference, or couldn't join.
    void show_member(const radio_master_leg& leg, member result);
    void show_conference(const radio_master_leg& unit);

    // Sends a waiting call to the handset, which keeps its own list of waiting calls.
    void report_waiting(const radio_master_leg& leg);

private:
    void show(const octets& text);

    std::unique_ptr<air_leg> leg_;
    const std::unique_ptr<dectdisplay_call_if> display_; // null: the handset gets no texts
};

} // namespace tarv_os
