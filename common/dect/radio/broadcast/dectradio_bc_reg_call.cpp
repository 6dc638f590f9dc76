#include "common/dect/radio/broadcast/dectradio_bc_reg_call.h"

#include "common/dect/dect_registration.h"
#include "common/dect/radio/master_leg/forked_call.h"
#include "common/voip/channel_event.h"
#include "common/voip/voip_options.h"

namespace tarv_os {

dectradio_bc_reg_call::dectradio_bc_reg_call(forked_call& of, const radio_context& radio,
                                             shared_signaling on, broadcast_child& child)
    : serial(of, "DECTRADIO-BC-REG-CALL", of.level()), original_(of), radio_(child.reference),
      radio_name_(child.name), trace_setup_(radio.traces(radio_trace::broadcast)),
      handle_(*this, 0) {
    const bool traced = radio.traces(radio_trace::stack);
    handle_.create_call(std::move(on), dect_call_options, "DECTRADIO-BC-CALL", traced);
    handle_.create_facility_entity("DECTRADIO-BC-FTY", traced);
    ++child.out_calls;
}

void dectradio_bc_reg_call::prepare(sig_event_setup& setup) {
    if (setup.media.channel && handle_.create_channel(channel_kind::audio, "RADIO-BC-CHANNEL"))
        handle_.send_to_channel(channel_event_init{});
    setup.reference = radio_;
    setup.clear_addresses();
    trace_setup_("%s.%u: setup out, %s -> %s.%u", name(), level(), radio_name_,
                 handle_.get_call()->name(), handle_.get_call()->level());
}

void dectradio_bc_reg_call::to_child(event e) {
    if (released_)
        return;
    released_ = e.is<sig_event_rel>();
    if (!handle_.get_call()) // the stack has no call, so it sends no release
        return send(*this, sig_event_rel{.cause = cause_ie::of(cause_destination_out_of_order)});
    if (auto* setup = e.as<sig_event_setup>())
        prepare(*setup);
    if (packet_list* list = sig_facilities_of(e))
        *list = handle_.encode(fty_packets_to_events(*list));
    handle_.send(std::move(e));
}

void dectradio_bc_reg_call::serial_event(serial* sender, event& e) {
    if (sender && sender == handle_.channel()) {
        if (e.is<ph_event_deactivate>())
            handle_.close_channel();
        else if (e.is<channel_event_media_initialized>())
            handle_.send_to_channel(channel_event_media_reject{});
        return;
    }
    if (e.is<sig_event_accept_complete>())
        return;
    if (packet_list* list = sig_facilities_of(e))
        *list = event_to_packet(handle_.decode(*list));
    if (e.is<sig_event_rel>())
        handle_.close();
    original_.from_child(*this, std::move(e));
}

} // namespace tarv_os
