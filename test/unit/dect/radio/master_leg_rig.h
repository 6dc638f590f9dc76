// The legs of a radio's call towards its masters. The test plays both the call and the masters.
#pragma once

#include "common/dect/radio/master_leg/dectradio_mastercall.h"
#include "test/unit/rig/dect/played_radio.h"

namespace tarv_os {

class master_leg_rig : public played_radio, master_leg_owner {
public:
    struct leg_under_test {
        std::unique_ptr<radio_master_leg> leg;
        fake_call_ptr master;     // the other end of the leg; null on a real stack
        event_recorder<> to_call; // events from the leg to the radio call

        radio_master_leg* operator->() const { return leg.get(); }
        std::string xml() const {
            xml_body_writer status(xml_declaration::none, "call");
            leg->write_xml(status.root());
            return status.str();
        }
    };

    // Creates a leg after the master or the handset has placed a call.
    leg_under_test& add_leg(call_direction direction,
                            radio_master_leg::keep kept = radio_master_leg::keep::no) {
        if (direction == call_direction::to_handset)
            return add_leg(registration,
                           {.cgpn = party_number(0x80, "30"), .media = {.channel = any_channel}},
                           kept);
        leg_under_test& made = make_leg(direction, registration);
        made->send_to_master(sig_event_setup{.cdpn = party_number(0x80, "20")});
        serial_queue_run();
        return made;
    }
    leg_under_test& add_leg(dectradio_reg_if& on, sig_event_setup setup,
                            radio_master_leg::keep kept = radio_master_leg::keep::no) {
        leg_under_test& made = make_leg(call_direction::to_handset, on);
        made->deliver(std::move(setup), kept);
        return made;
    }
    // Creates a leg that has received no call yet.
    leg_under_test& make_leg(call_direction direction, dectradio_reg_if& on) {
        leg_under_test& made = *legs_.emplace_back(std::make_unique<leg_under_test>());
        made.leg = make_mastercall(context(), *this, on, direction, legs_.size() - 1, nullptr);
        if (auto* stack = dynamic_cast<fake_signaling*>(on.master_signaling().get()))
            made.master = stack->open_calls().back();
        return made;
    }
    leg_under_test& leg(size_t n) { return *legs_[n]; }

    std::string results; // results reported to the call: "transfer(0,1)=0 joined(1,0)=done"
    std::string identity = "000010000011";
    std::string news() { return std::exchange(results, {}); }

private:
    leg_under_test& of(radio_master_leg& leg) { return *legs_[leg.number()]; }
    void note(const std::string& what) { results += (results.empty() ? "" : " ") + what; }
    static std::string number_of(radio_master_leg* leg) {
        return leg ? std::to_string(leg->number()) : "none";
    }

    const std::string& ipei() const override { return identity; }
    void from_master(radio_master_leg& leg, event e, std::vector<event> facilities) override {
        const bool released = e.is<sig_event_rel>();
        if (packet_list* list = sig_facilities_of(e))
            *list = event_to_packet(std::move(facilities));
        of(leg).to_call.events.push_back(std::move(e));
        if (released)
            leg.leave_call(std::move(of(leg).leg));
    }
    void media_from_master(radio_master_leg& leg, event e) override {
        of(leg).to_call.events.push_back(std::move(e));
    }
    void fault(log_event_error) override { note("fault"); }
    text recording_address() const override { return {}; }
    void leg_joined(radio_master_leg& leg, radio_master_leg* partner, outcome result) override {
        note(lib_string("joined(%u,%s)=%s", leg.number(), number_of(partner),
                        result == outcome::done ? "done" : "failed"));
    }
    void transfer_result(radio_master_leg& leg, radio_master_leg* partner,
                         uint32_t error) override {
        note(lib_string("transfer(%u,%s)=%u", leg.number(), number_of(partner), error));
    }
    void conference_leg_ended(radio_master_leg& leg) override {
        note(lib_string("conference(%u) ended", leg.number()));
    }

    std::vector<std::unique_ptr<leg_under_test>> legs_;
};

using leg_step = void (*)(master_leg_rig::leg_under_test&);

// Actions on a leg: "<" by the master, ">" by the radio's call.
inline const std::map<std::string_view, leg_step> leg_steps = {
    {"<ack", [](auto& leg) { leg.master->send(sig_event_setup_ack{}); }},
    {"<proc", [](auto& leg) { leg.master->send(sig_event_call_proc{}); }},
    {"<alert", [](auto& leg) { leg.master->alert(); }},
    {"<conn",
     [](auto& leg) {
         leg.master->send(sig_event_conn{.media = app_media(channels_command::select)});
     }},
    {"<disc", [](auto& leg) { leg.master->send(sig_event_disc{}); }},
    {"<rel", [](auto& leg) { leg.master->hang_up(); }},
    {"<hold", [](auto& leg) { leg.master->send_facility(fty_event_remote_hold{}); }},
    {"<notify", [](auto& leg) { leg.master->send_facility(fty_event_hold_notify{}); }},
    {"<retrieve", [](auto& leg) { leg.master->send_facility(fty_event_retrieve_notify{}); }},
    {"<party", [](auto& leg) { leg.master->send_facility(fty_event_ct_complete{}); }},
    {"<id", [](auto& leg) { leg.master->send_facility(fty_event_ct_identify_result{.id = 7}); }},
    {"<done", [](auto& leg) { leg.master->send_facility(fty_event_ct_initiate_result{}); }},
    {"<fail",
     [](auto& leg) { leg.master->send_facility(fty_event_ct_initiate_result{.error = 5}); }},
    {"<stays",
     [](auto& leg) {
         leg.master->send_facility(fty_event_diversion_callreroute_result{.error = 3});
     }},
    {">ack", [](auto& leg) { leg->send_to_master(sig_event_setup_ack{}); }},
    {">proc", [](auto& leg) { leg->send_to_master(sig_event_call_proc{}); }},
    {">alert", [](auto& leg) { leg->send_to_master(sig_event_alert{}); }},
    {">conn", [](auto& leg) { leg->send_to_master(sig_event_conn{}); }},
    {">disc", [](auto& leg) { leg->send_to_master(sig_event_disc{}); }},
    {">rel", [](auto& leg) { leg->send_to_master(sig_event_rel{}); }},
    {">wait", [](auto& leg) { leg->call_waiting(); }},
    {">hold", [](auto& leg) { leg->remote_hold(); }},
    {">local", [](auto& leg) { leg->media().local_hold(); }},
    {">back", [](auto& leg) { leg->media().local_retrieve(); }},
};

inline void play(master_leg_rig::leg_under_test& leg, std::string_view steps) {
    while (!steps.empty()) {
        leg_steps.at(str::take_until(steps, " "))(leg);
        serial_queue_run();
    }
}

// Plays steps, each of which begins with the number of its leg. "later" lets 30 seconds pass twice.
inline void play(master_leg_rig& rig, std::string_view steps) {
    while (!steps.empty()) {
        const std::string_view step = str::take_until(steps, " ");
        if (step == "later")
            rig.time.pass(3000);
        else
            play(rig.leg(step[0] - '0'), step.substr(1));
        serial_queue_run();
    }
}

} // namespace tarv_os
