// The leg of a radio's call towards the handset. The test plays the other parts of the call, the
// handset, and the master between the radios to which the handset moves. One real radio plays all
// radios.
#pragma once

#include "common/dect/radio/air/dectradio_dectcall.h"
#include "common/dect/radio/air/dectradio_fty_call.h"
#include "common/dect/radio/air/dectradio_handover_in.h"
#include "common/dect/radio/air/dectradio_handover_out.h"
#include "test/unit/rig/dect/fake_forwarder.h"
#include "test/unit/rig/dect/played_radio.h"

namespace tarv_os {

class air_leg_rig final : air_leg_owner {
public:
    static constexpr const char* ipei = "000010000011";

    played_radio radio;
    fake_forwarder forwarder;
    fake_signaling air{"AIR"};
    std::unique_ptr<air_leg> leg;
    event_recorder<> to_call; // events from the leg to the radio call
    uint8_t signal_now = 0x3f;

    air_leg_rig() {
        air.coders = {coder::g729a, coder::g711a};
        radio.context().air = &air;
        radio.context().air_listener = air.create_call(listener_, 0, 0, "LISTEN", false);
        listener_.send(*radio.context().air_listener, sig_event_listen{});
        serial_queue_run();
    }
    ~air_leg_rig() {
        leg.reset();
        serial_queue_run();
    }

    fake_call_ptr call_from_handset() { return air.offer({.media = {.channel = any_channel}}); }
    fake_call_ptr call_to_handset(sig_event_setup setup = {}, event facility = {}) {
        leg = make_dectcall(radio.context(), *this, ipei, call_direction::to_handset, nullptr);
        send_to_handset(std::move(setup),
                        facility ? event_list(std::move(facility)) : std::vector<event>());
        return air.take_call();
    }
    void send_to_handset(event e, std::vector<event> facilities = {}) {
        if (leg)
            leg->to_air(std::move(e), std::move(facilities));
        serial_queue_run();
    }
    std::string state() const { return attribute("state"); }
    std::string attribute(const char* name) const {
        xml_body_writer status(xml_declaration::none, "call");
        leg->write_xml(status.root());
        return xml_body_reader(status.str()).root().child("dect").text_attribute(name);
    }

    // ---- Handovers

    struct move {
        fake_call_ptr handset; // the handset's call at its new radio
        fake_call_ptr at_new, at_old;
        size_t carried_to_old = 0, carried_to_new = 0;
    };
    std::vector<move> moves;

    // Moves the handset to another radio, which requests the call. Returns false if the request is
    // refused.
    bool arrive() {
        move& made = moves.emplace_back();
        made.handset =
            air.offer({.facilities = {{event_to_packet(fty_event_tarvelonics_handover{})}},
                       .media = {.channel = any_channel}});
        made.at_new = radio.registration.master.take_call();
        if (!made.at_new)
            return false;
        made.at_new->slow = true; // the other radio answers SIG_DISC itself
        made.carried_to_old = made.at_new->events.size();
        sig_event_setup setup = made.at_new->setup();
        std::unique_ptr<facility_entity> entity;
        const bool taken = leg && leg->handover_request(radio.registration, setup, entity,
                                                        fty_event_tarvelonics_handover{});
        if (!taken)
            refuse_handover(radio.context(), radio.registration, ipei, std::move(entity),
                            std::move(setup))
                .release();
        made.at_old = radio.registration.master.open_calls().back();
        made.at_old->slow = true;
        carry();
        return taken;
    }
    void carry() { // passes messages between the radios
        for (bool more = true; more;) {
            serial_queue_run();
            more = false;
            for (move& each : moves)
                more |= carry_next(each.at_new, each.carried_to_old, each.at_old) ||
                        carry_next(each.at_old, each.carried_to_new, each.at_new);
        }
    }

    // Ends the radio call, and then all other calls that are still open.
    void clear() {
        send_to_handset(sig_event_rel{});
        for (int round = 0; round < 5; ++round) { // one clearing may cause another
            carry();
            for (fake_signaling* side : {&air, &radio.registration.master})
                for (const fake_call_ptr& call : side->open_calls())
                    call->hang_up();
        }
    }
    void master_calls_with(sig_event_setup setup) { // a call that carries only facilities
        new dectradio_fty_call(radio.context(), radio.registration, ipei,
                               call_direction::to_handset, nullptr, std::move(setup));
        serial_queue_run();
    }

    bool all_gone() const {
        for (const char* name :
             {"dectradio_dectcall", "dectradio_ho_in", "dectradio_ho_out", "dectradio_fty_call"})
            if (!mem_client_count_is(name, 0))
                return false;
        return forwarder.open.empty() && !radio.in_use() && !radio.registration.uses &&
               air.open_calls().empty() && radio.registration.master.open_calls().empty();
    }

private:
    struct air_listener final : serial {
        explicit air_listener(air_leg_rig& rig) : serial("LISTENER"), rig(rig) {}
        void serial_event(serial*, event& e) override {
            if (auto* setup = e.as<sig_event_setup>())
                rig.handset_calls(std::move(*setup));
        }
        air_leg_rig& rig;
    };

    void handset_calls(sig_event_setup setup) {
        auto entity = air.create_facility_entity(listener_, 0, 0, "DECT-FTY", false);
        std::vector<event> facilities = entity->decode_list(setup.facilities);
        if (!setup.media.channel) {
            new dectradio_fty_call(radio.context(), radio.registration, ipei,
                                   call_direction::from_handset, std::move(entity),
                                   std::move(setup));
        } else if (!facilities.empty()) {
            dectradio_handover_out::create(radio.context(), radio.registration, ipei,
                                           std::move(entity), std::move(setup),
                                           std::move(facilities[0]))
                .release();
        } else {
            leg = make_dectcall(radio.context(), *this, ipei, call_direction::from_handset,
                                std::move(entity));
            leg->handle_setup(std::move(setup));
        }
    }

    static bool carry_next(const fake_call_ptr& from, size_t& carried, const fake_call_ptr& to) {
        if (!from || !to || carried == from->events.size())
            return false;
        const event e = from->events[carried++].clone();
        if (const auto* rel = e.as<sig_event_rel>()) {
            from->finish_release();
            to->hang_up(rel->cause.value());
        } else {
            to->send(e.clone());
        }
        return true;
    }

    void from_air(event e, std::vector<event> facilities) override {
        const bool ended = e.is<sig_event_rel>();
        if (packet_list* list = sig_facilities_of(e))
            *list = event_to_packet(std::move(facilities));
        to_call.events.push_back(std::move(e));
        if (ended)
            retire(std::move(leg));
    }
    void media_from_air(event e) override { to_call.events.push_back(std::move(e)); }
    void fault(log_event_error fault) override { to_call.events.push_back(std::move(fault)); }
    radio_master_leg* media_leg() const override { return nullptr; }
    uint8_t signal() const override { return signal_now; }

    air_listener listener_{*this};
};

} // namespace tarv_os
