// A call of a handset with feature codes, between the legs to the radios and the master call to the
// PBX. To the legs it looks like a master call, and to the master call like the selected leg.
#pragma once

#include "common/dect/master/feature_codes/crossed_offers.h"
#include "common/dect/master/feature_codes/dectfty.h"
#include "common/dect/master/feature_codes/dectfty_ep.h"
#include "common/dect/master/interface/dectmaster_call_if.h"

namespace tarv_os {

// The call ends when it has neither a PBX side nor a leg.
class dectfty_call final : public dtmffty_call,
                           public dectmaster_call_if,
                           public dectmaster_radio_call_if,
                           public fty_module_call {
public:
    MEM_CLASS(dectfty_call, "dectfty_call")

    explicit dectfty_call(dectfty_ep& endpoint);
    void call_from_pbx(const sig_event_setup& setup);

    // ---- To the legs at the radios
    void radio_event(dectmaster_radio_call_if* leg, event e) override;
    void radio_channel_event(dectmaster_radio_call_if* leg, event e) override;
    dectmaster_ep* get_ep() const override;

    // ---- To the master call
    const char* radio_name() const override;
    context_t radio() const override;
    void send(event e) override;
    void send_channel(event e) override;
    std::vector<event> take_held_facilities() override;

private:
    using leg = dectmaster_radio_call_if;

    // ---- dtmffty_call
    void network_setup(sig_event_setup& setup, const std::vector<event>& request) override;
    void user_setup(sig_event_setup setup, const std::vector<event>& facilities) override;
    void send_network(event e) override;
    void send_user(event e) override;
    std::vector<event> decode_network_facility(const packet_list& packets) override;
    packet_list encode_network_facility(const std::vector<event>& facilities) override;
    std::vector<event> decode_user_facility(const packet_list& packets) override;
    packet_list encode_user_facility(const std::vector<event>& facilities) override;
    void join(dtmffty_call& other) override;
    void ended() override;
    cause_ie interception(const party_number& own,
                          const std::optional<std::string>& argument) override;

    bool is_alone(const leg* but) const; // has no PBX side and no leg except `but`
    void leg_released(leg* from, sig_event_rel rel);
    bool offer_after_move(const cause_ie& cause);
    void select_leg(leg& chosen, bool has_media);
    void release_offered(const cause_ie& cause);
    void ask_for_media();
    void add_answer(event& e, call_media crossed_offers::*side);

    dectfty& module_;
    const call_media* pbx_offer_ = nullptr; // set while the setup from the PBX is handled
    std::optional<crossed_offers> crossed_; // after a pickup: the media for each side's SIG_CONN
    bool rings_ = false;                    // the handset rings and hasn't answered
    bool unconfirmed_ = false; // the selected leg has sent no media yet, and may be dropped
    packet_list held_facilities_from_pbx_; // held until a leg is selected
    octets display_; // display text from the PBX, held until a leg is selected
};

} // namespace tarv_os
