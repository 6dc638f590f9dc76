// One handset's call at a radio. The test plays the handset, and the masters on the call's legs.
//
//     radio_call_rig rig;
//     rig.play("out 0<conn in >R >2"); // the handset calls, is answered, and takes a second call
//     EXPECT_EQ(rig.masters(), "0:SETUP(23) ...");
//     EXPECT_EQ(rig.handset(), "...");
//
// A word that begins with the number of a leg is an action of its master, and one with ">" is from
// the handset: an event or keys. "1=" replaces that leg by a new one. "+75" lets 75 ticks pass. The
// handset and the masters confirm each release, and answer a SIG_DISC from the radio with a
// release.
#pragma once

#include "common/dect/display/dectdisplay_if.h"
#include "common/dect/radio/call/dectradio_call.h"
#include "test/unit/rig/dect/played_radio.h"

namespace tarv_os {

class radio_call_rig;

class played_air_leg final : public air_leg {
public:
    MEM_CLASS(played_air_leg, "played_air_leg")

    played_air_leg(radio_call_rig& rig, air_leg_owner& call, call_direction direction)
        : call(call), rig_(rig), direction_(direction) {}
    ~played_air_leg() override;

    void send_from_handset(event e, std::vector<event> facilities = {});

    air_state state() const override { return state_; }
    call_direction direction() const override { return direction_; }
    bool was_connected() const override { return was_connected_; }
    bool has_air_call() const override { return true; }
    bool has_media() const override { return true; }
    void handle_setup(sig_event_setup setup) override { send_from_handset(std::move(setup)); }
    void to_air(event e, std::vector<event> facilities) override;
    void show(std::string_view text) override;
    void play(uint8_t signal) override;
    void inband_digits(sig_event_info digits) override;
    void send_facility(event facility) override;
    void to_media(event e) override;
    void pause_media() override;
    void unpause_media() override;
    packet channels() const override { return packet("air", 3); }
    bool handover_request(dectradio_reg_if&, sig_event_setup&, std::unique_ptr<facility_entity>&,
                          const event&) override {
        return true;
    }
    void write_xml(xml_body_node of) const override { of.add("dect"); }

    air_leg_owner& call;

private:
    radio_call_rig& rig_;
    const call_direction direction_;
    air_state state_ = air_state::init;
    bool was_connected_ = false;
};

class played_master_leg final : public radio_master_leg, master_leg_transfer, master_leg_media {
public:
    MEM_CLASS(played_master_leg, "played_master_leg")

    played_master_leg(radio_call_rig& rig, master_leg_owner& call, context_t registration,
                      call_direction direction, unsigned number)
        : call(call), registration(registration), rig_(rig), direction_(direction), number_(number),
          identity_(lib_string("id%u", number)) {}
    ~played_master_leg() override;

    void send_from_master(event e, std::vector<event> facilities = {});
    void send_facility_from_master(event facility);
    void continue_transfer(); // transfers to the target, which has sent its identity
    void finish_transfer(uint32_t error);
    // Reports the result of the transfer that this call completes.
    void place(master_leg_owner::outcome result);

    unsigned number() const override { return number_; }
    master_leg_state state() const override { return state_; }
    transfer_step step() const override { return step_; }
    call_direction direction() const override { return direction_; }
    bool was_connected() const override { return was_connected_; }
    const endpoint_addr& remote() const override { return remote_; }
    master_leg_transfer& transfer() override { return *this; }
    master_leg_media& media() override { return *this; }
    void send_to_master(event e, std::vector<event> facilities) override;
    void send_master_facility(event facility) override;
    void deliver(sig_event_setup setup, keep for_later) override;
    void replay_kept() override;
    void remote_hold() override;
    void remote_retrieve(when) override;
    void call_waiting() override;
    void open_conference_leg(const party_number& unit) override;
    void close_conference_leg() override;
    void write_xml(xml_body_node of) const override {
        of.add("master-call").number_attribute("n", number_);
    }

    master_leg_owner& call;
    const context_t registration;

private:
    const std::string& identity() const override { return identity_; }
    bool deflect(event initiate) override;
    bool transfer_to(radio_master_leg& target) override;
    void expect_initiate(radio_master_leg& target) override;
    void expect_reroute(radio_master_leg& target) override;
    void complete_for(radio_master_leg& transferred) override;

    bool is_held() const override { return false; }
    bool takes_dtmf() const override { return true; }
    packet channels() const override { return {}; }
    void send_channel_event(event e) override;
    void local_hold() override {}
    void local_retrieve() override {}

    void note(const std::string& what);
    void clear_partner();
    played_master_leg* end_transfer(); // returns the other leg, or null
    void leave();

    radio_call_rig& rig_;
    const call_direction direction_;
    const unsigned number_;
    const std::string identity_;
    master_leg_state state_ = master_leg_state::init;
    transfer_step step_ = transfer_step::none;
    played_master_leg* partner_ = nullptr;
    endpoint_addr remote_;
    std::optional<sig_event_setup> kept_;
    bool was_connected_ = false;
    bool in_conference_ = false;
};

class radio_call_rig final : radio_leg_factory, radio_masters, dectdisplay_if {
public:
    enum class option : uint8_t { none, anonymous, with_texts };
    explicit radio_call_rig(option chosen = option::none) : chosen_(chosen) { begin(); }
    ~radio_call_rig();

    void begin(); // starts a new call unless there is one

    void play(std::string_view steps);
    void step(std::string_view word); // without confirming the events that it causes
    std::string masters() { return std::exchange(from_radio_, {}); }
    std::string handset() { return std::exchange(to_handset_, {}); }
    // All parties hang up, and time passes. Returns false if any object is left.
    bool wind_up();

    played_radio radio;
    played_registration other_master{2, "OTHER"};
    // Result of looking up the next master id that the handset dials.
    choice next_master{choice::outcome::unknown};
    std::string asked_for; // master ids that have been looked up

    event_recorder<> faults{"LOG0"};

    dectradio_call* call = nullptr; // null after the call has ended
    played_air_leg* air = nullptr;
    std::map<unsigned, played_master_leg*> legs; // by number
    void offer(dectradio_call::turn when = dectradio_call::turn::now);
    bool replace(std::string_view identity);
    static sig_event_setup setup_of_master();
    void settle(); // all sides confirm the events they received

private:
    friend class played_air_leg;
    friend class played_master_leg;
    void from_handset(std::string_view word);
    void from_master(played_master_leg& leg, std::string_view word);
    static void note(std::string& log, const std::string& what) {
        log += (log.empty() ? "" : " ") + what;
    }

    std::unique_ptr<air_leg> make_air_leg(radio_call& owner, call_direction direction,
                                          std::unique_ptr<facility_entity>) override;
    std::unique_ptr<radio_master_leg> make_master_leg(radio_call& owner,
                                                      dectradio_reg_if& registration,
                                                      call_direction direction, unsigned number,
                                                      std::unique_ptr<facility_entity>) override;
    dectradio_reg_if* primary() const override { return nullptr; }
    dectradio_reg_if* find(context_t) const override { return nullptr; }
    void send(context_t, dect_message) override {}
    choice select_master(std::string_view id, std::string_view) override;
    text recording_address() const override { return "radio"; }
    std::unique_ptr<dectdisplay_call_if> create_display_record(const displaying_handset&) override;
    octets idle_text(std::string_view, const displaying_handset&) override { return {}; }

    struct owner final : serial { // the owner of the call
        explicit owner(radio_call_rig& rig) : serial("RADIO"), rig(rig) {}
        void serial_event(serial*, event& e) override;
        radio_call_rig& rig;
    };
    const option chosen_;
    owner owner_{*this};
    std::string from_radio_, to_handset_;
    radio_context context_{.self = owner_,
                           .name = "RADIO",
                           .options = radio.options,
                           .users = radio.context().users,
                           .masters = *this,
                           .legs = *this,
                           .streams = radio.context().streams};
};

} // namespace tarv_os
