// All that goes on between one mobile phone and the PBX.
//
//     mobile == its leg --peer-- out          active local --peer-- a party
//                  \_____________pair_____________/
//                                             held local   --peer-- a party who hears music
//                                             waiting locals, which serve their callers
#pragma once

#include "common/pbx/mobility/mobility_config.h"
#include "common/pbx/mobility/mobility_digits.h"
#include "common/pbx/mobility/mobility_legs.h"
#include "common/pbx/mobility/mobility_lines.h"
#include "common/pbx/routing/pbx_mobility_api.h"
#include "common/pbx/users/pbx_user.h"

namespace tarv_os {

class pbx_mobility_user;
enum class pbx_tone : uint8_t;

// What a call keeps of its fork, which may change or go meanwhile.
struct mobile_identity {
    uint64_t fork_id = 0;
    sig_party address;
    std::string device;
    uint8_t highest_key = 0;
};

// Belongs to its mobility object until it closes. After that it has no legs, and so does nothing.
class pbx_mobility_call final : public retirable,
                                private pbx_user_holder,
                                private mobility_digits::listener {
public:
    MEM_CLASS(pbx_mobility_call, "pbx_mobility_call")
    pbx_mobility_call(pbx_mobility_user& object, pbx_user& owner, mobile_identity mobile);

    const pbx_user& owner() const { return owner_; }
    uint64_t fork_id() const { return identity_.fork_id; }
    pbx_connector_api* party() const; // with whom the mobile talks, or null

    // ---- A new one begins in one of these ways

    route_result ring(pbx_connector_api& caller, const sig_event_setup& setup,
                      const pbx_mobility_api::ringing& how, mobile_ringing_time time);
    pbx_connector_api* call_back(sig_event_setup setup); // placed when the mobile has answered
    route_result take_mobile(pbx_connector_api& leg, sig_event_setup setup, party_number preset);

    // ---- And goes on

    void add_waiting(pbx_connector_api& caller, const sig_event_setup& setup,
                     const pbx_mobility_api::ringing& how, mobile_ringing_time time);
    pbx_connector_api* add_call(sig_event_setup setup); // null while the mobile isn't free to
    void press(char key);

    // A mobile that is still there keeps its party. Otherwise that is joined with a held one, or
    // released; the mobile is called again for what is left.
    void close(const cause_ie& cause = {});
    void close_for_good(); // the same, but all other parties are released

    // ---- For its legs

    void mobile_says(event& e);
    void mobile_has_gone(const cause_ie& cause);
    void party_proceeds() { digits_.end_scrambling(); }
    void party_alerts(pbx_mobility_local& line, bool in_band);
    bool party_plays(pbx_mobility_local& line); // before its answer; false when it isn't heard
    void party_disconnects(pbx_mobility_local& line, sig_event_disc disc);
    void line_ended(pbx_mobility_local& line);
    void forget(pbx_mobility_local& line) { lines_.remove(line); }
    void hold_line(pbx_mobility_local& line);
    void retrieve_line(pbx_mobility_local& line);
    bool delays(const pbx_mobility_local& line) const;
    void skip_delay() { delay_timer_.start(1); }

private:
    class watcher;

    // mobility_call.cpp
    void user_ends(pbx_user&) override;
    pbx_connector_api* mobile() const; // null until it is reached, and once it is released
    void watch(pbx_connector_api* leg);
    pbx_mobility_local& make_line();
    pbx_mobility_out& make_out();
    void activate(pbx_mobility_local& line);
    void answer_mobile();
    route_result connect_to_tones(pbx_connector_api& leg, sig_event_setup setup, pbx_tone tone);
    void play_tone(pbx_tone tone);
    void change_tone(pbx_tone tone);
    void lose_party();
    void release_mobile(const cause_ie& cause = {});
    void drop_mobile(const cause_ie& cause = {});
    void join_directly();
    bool begin_closing();
    void recall(mobility_lines left);

    // mobility_ringing.cpp
    route_result call_mobile();
    void on_delay();
    void mobile_alerts(sig_event_alert alert);
    void mobile_answers(sig_event_conn conn);
    void on_ringing_time();
    void give_up();

    // mobility_keys.cpp
    bool on_r_key() override;
    void on_feature(char digit) override;
    bool on_plain_key() override;
    void on_digit(char digit) override;
    void on_wrong_key() override { release_mobile(); }
    pbx_mobility_local& open_line();
    void switch_to(pbx_mobility_local& line);
    void return_to_held();
    void transfer_held();
    void dial_in(uint32_t ticks);
    bool check_filter(const pbx_mobility_local& line);
    void dial();
    bool route(pbx_mobility_local& line, sig_event_setup setup);

    pbx_mobility_user& object_; // not to be used once it is closed
    pbx_api& pbx_;
    pbx_user& owner_;
    const mobility_config config_;
    const mobile_identity identity_;
    mobility_digits digits_;
    mobility_lines lines_;
    watcher* watcher_ = nullptr; // at the mobile's leg, which owns it
    pbx_mobility_out* out_ = nullptr;
    std::optional<sig_event_setup> stored_setup_;
    party_number preset_number_;
    mobile_ringing_time ringing_time_;
    bool answer_counts_ = true; // the least time of ringing has passed
    bool proceeding_ = false;
    bool alerted_ = false;
    bool called_in_ = false;
    bool closed_ = false;
    pbx_timer waiting_tone_timer_;
    pbx_timer delay_timer_;
    pbx_timer ring_timer_;
    pbx_timer feature_timer_;
    pbx_timer dial_timer_;
    pbx_timer alive_timer_;
    pbx_timer close_timer_;
};

} // namespace tarv_os
