#include "common/dect/radio/air/dectradio_handover_out.h"

#include "common/dect/dect_registration.h"
#include "common/dect/radio/air/air_keypad.h"
#include "common/dect/radio/air/air_log.h"
#include "common/os/kernel.h"
#include "common/voip/voip_options.h"

namespace tarv_os {

// The bits of dectradio_handover_out::progress_ for each event.
struct handover_progress_bits {
    const event_type* type;
    uint32_t from_handset;
    uint32_t from_master;
};
static const handover_progress_bits progress_bits[] = {
    {&sig_event_alert::type, 0x20200, 0x2000002},
    {&sig_event_conn::type, 0x400, 0x4000004},
    {&sig_event_disc::type, 0x80800, 0x8000008},
    {&sig_event_rel::type, 0x101000, 0x10000010},
};

std::unique_ptr<dectradio_handover_out>
dectradio_handover_out::create(radio_context& radio, dectradio_reg_if& registration,
                               std::string_view ipei, std::unique_ptr<facility_entity> entity,
                               sig_event_setup setup, event handover) {
    std::unique_ptr<dectradio_handover_out> made(
        new dectradio_handover_out(radio, registration, ipei));
    if (!made->start(std::move(entity), std::move(setup), std::move(handover)))
        return nullptr;
    return made;
}

dectradio_handover_out::dectradio_handover_out(radio_context& radio, dectradio_reg_if& registration,
                                               std::string_view ipei)
    : serial(radio.self, "DECTRADIO-HO-OUT", mem_stamp_of_block(this)), radio_(radio),
      registration_(registration), stream_(radio.streams), ipei_(ipei),
      start_time_(kernel::get_local_date()), report_{.from = *this,
                                                     .log = radio.users.log(),
                                                     .source = lib_string("%s/HO-OUT", radio.name),
                                                     .number = level(),
                                                     .with_lines = radio.options.log},
      air_(*this, 0), master_(*this, 1) {
    trace = radio.traces(radio_trace::air_leg);
}

bool dectradio_handover_out::start(std::unique_ptr<facility_entity> entity, sig_event_setup setup,
                                   event handover) {
    const bool traced = radio_.traces(radio_trace::stack);
    if (radio_.air)
        air_.create_call(shared_signaling(*radio_.air), radio_.air_call_options(),
                         "DECTRADIO-CALL-HO-OUT", traced);
    if (!air_.create_channel(channel_kind::audio, "DECTRADIO-CH-DECT-HO-OUT")) {
        air_.close();
        send(serial_ref(radio_.air_listener),
             sig_event_accept{.cause = cause_ie::of(cause_no_circuit)});
        return false;
    }
    air_.use_facility_entity(std::move(entity));
    air_.send_to_channel(channel_event_init{});
    send(serial_ref(radio_.air_listener), sig_event_accept{.taker = air_.get_call()});

    if (!master_.create_call(registration_->master_signaling(), dect_call_options, "CALL-HO-OUT",
                             traced)) {
        air_.send(sig_event_rel{.cause = cause_ie::of(cause_destination_out_of_order)});
        return true;
    }
    master_.create_facility_entity("FTY-HO-OUT");
    if (master_.create_channel(channel_kind::audio, "DECTRADIO-CH-VOIP-HO-OUT"))
        configure_coders();
    setup.clear_addresses();
    setup.reference = 0;
    setup.facilities = master_.encode(event_list(std::move(handover)));
    if (!setup.media.channels)
        if (channel_ctrl* lister = tarv_os::get_interface<channel_ctrl>(*air_.channel()))
            setup.media.channels = lister->make_channels({.skip_special = true, .dtmf = true});
    report_.line("%s > Setup", ipei_);
    ++radio_.statistics.handovers;
    progress_ |= 0x10000;
    master_.send(std::move(setup));
    return true;
}

void dectradio_handover_out::configure_coders() {
    const system_settings& settings = radio_.users.settings();
    coder_config nearby = settings.lcoder;
    nearby.local = true;
    master_.send_to_channel(channel_event_init{settings.coder});
    master_.send_to_channel(channel_event_init{std::move(nearby)});
}

void dectradio_handover_out::describe(const void* object, packet& into) {
    const auto& leg = *static_cast<const dectradio_handover_out*>(object);
    into.put_tail(lib_string("ipei=%s state=0x%08x call=0x%08x dect=0x%08x connected=%u ho_ok=%u",
                             leg.ipei_, leg.progress_, leg.master_.get_call(), leg.air_.get_call(),
                             leg.connected_, leg.accepted_));
}

void dectradio_handover_out::serial_event(serial* sender, event& e) {
    const bool of_master = e.context();
    call_handle &own = of_master ? master_ : air_, &other = of_master ? air_ : master_;
    if (auto* fault = e.as<log_event_error>())
        report_fault(std::move(*fault));
    else if (!sender || e.is<sig_event_accept_complete>())
        return;
    else if (sender == own.channel())
        from_channel(own, other, std::move(e));
    else if (sender == own.get_call())
        from_call(own, other, std::move(e));
}

void dectradio_handover_out::report_fault(log_event_error fault) const {
    const call_report to_faults{.from = report_.from, .log = radio_.faults.get()};
    to_faults.fault(std::move(fault), "radio", [&](xml_body_node radio) {
        radio.attribute("source", "handover-out").attribute("ipei", ipei_);
    });
}

void dectradio_handover_out::from_channel(call_handle& own, call_handle& other, event e) {
    if (e.is<ph_event_deactivate>())
        return own.close_channel();
    if (const auto* init = e.as<channel_event_init>(); init && &own == &master_)
        coder_ = init->config.coder;
    if (!other.channel() && e.is<channel_event_media_initialized>())
        own.send_to_channel(channel_event_media_reject{});
    else
        other.send_to_channel(std::move(e));
}

void dectradio_handover_out::from_call(call_handle& own, call_handle& other, event e) {
    const bool of_master = &own == &master_;
    for (const handover_progress_bits& bits : progress_bits)
        if (bits.type == e.type())
            progress_ |= of_master ? bits.from_master : bits.from_handset;
    const bool released = e.is<sig_event_rel>();
    if (other.get_call()) {
        if (packet_list* list = sig_facilities_of(e))
            *list = other.encode(own.decode(*list));
        if (of_master ? filter_for_handset(e) : filter_for_master(e))
            other.send(std::move(e));
    }
    if (!released)
        return;
    if (of_master && !accepted_)
        ++radio_.statistics.handovers_cancelled;
    own.close();
    if (!other.get_call())
        send(radio_.self, serial_event_close{.closing = this});
}

// ---- From the handset

bool dectradio_handover_out::filter_for_master(event& e) {
    if (auto* info = e.as<sig_event_info>()) {
        normalise_keypad(*info);
    } else if (e.is<sig_event_conn>()) {
        air_.send(sig_event_conn_ack{});
        // The keypad "!" makes the old radio answer the call.
        master_.send(sig_event_info{.keypad = octets("!", 1)});
        connected_ = true;
        return false;
    } else if (e.is<sig_event_facility>()) {
        accepted_ = true;
    } else if (e.is<sig_event_alert, sig_event_rel>()) {
        log_step(report_, ipei_, '>', e);
    }
    return true;
}

// ---- From the radio that has the call, through the master

bool dectradio_handover_out::filter_for_handset(event& e) {
    if (auto* alert = e.as<sig_event_alert>()) {
        log_step(report_, ipei_, '<', e);
        alert->in_band_info =
            alert->signal.empty() || alert->signal.octets[0] != call_signal::ring_internal;
    } else if (e.is<sig_event_conn>()) {
        log_step(report_, ipei_, connected_ ? '>' : '<', e);
        return !connected_;
    } else if (auto* rel = e.as<sig_event_rel>()) {
        log_step(report_, ipei_, '<', e);
        rel->facilities = {};
    } else if (auto* disc = e.as<sig_event_disc>()) {
        disc->facilities = {};
    } else if (e.is<sig_event_channels>()) {
        report_.line("%s < Channels", ipei_);
        return false;
    } else if (e.is<sig_event_media_info>()) {
        return false;
    } else if (const auto* info = e.as<sig_event_info>()) {
        play(*info);
    } else if (auto* progress = e.as<sig_event_progress>()) {
        progress->media.channels = {};
    }
    return true;
}

void dectradio_handover_out::play(const sig_event_info& info) {
    if (!info.signal.empty())
        air_.send_to_channel(radio_.tone_for_signal(info.signal.octets[0]));
    if (event tone = keypad_tone(info))
        air_.send_to_channel(std::move(tone));
}

void dectradio_handover_out::write_xml(xml_body_node parent) const {
    parent.add("call")
        .attribute("ipei", ipei_)
        .attribute("coder", coder_text(coder_))
        .add("debug")
        .attribute("time", lib_string("%d", start_time_))
        .attribute("call-pointer", lib_string("0x%x", registration_->master_signaling().get()))
        .attribute("dect-call-pointer", lib_string("0x%x", air_.get_call()));
}

} // namespace tarv_os
