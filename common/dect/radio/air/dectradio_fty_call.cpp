#include "common/dect/radio/air/dectradio_fty_call.h"

#include "common/dect/radio/air/air_log.h"

namespace tarv_os {

dectradio_fty_call::dectradio_fty_call(radio_context& radio, dectradio_reg_if& registration,
                                       std::string ipei, call_direction direction,
                                       std::unique_ptr<facility_entity> entity,
                                       sig_event_setup setup)
    : dectradio_reg_call(
          radio, {.name = "DECTRADIO-FTYCALL",
                  .log_name = "MSF",
                  .registration = registration,
                  .entity = direction == call_direction::to_handset ? std::move(entity) : nullptr,
                  .to_all = ipei == "*"}),
      ipei_(std::move(ipei)), air_(*this, 0) {
    if (radio.air)
        air_.create_call(shared_signaling(*radio.air), radio.air_call_options(), "DECT-FTY-CALL");
    if (entity)
        air_.use_facility_entity(std::move(entity));
    else
        air_.create_facility_entity("DECT-FTY");
    setup.clear_addresses();
    if (direction == call_direction::to_handset) {
        handle_setup(std::move(setup));
    } else {
        setup.reference = 0; // only valid on the air side
        from_handset(std::move(setup));
    }
}

void dectradio_fty_call::describe(const void* object, packet& into) {
    const auto& leg = *static_cast<const dectradio_fty_call*>(object);
    into.put_tail(lib_string("dect_call=0x%08x ipei=%s ", leg.air_.get_call(), leg.ipei_));
}

void dectradio_fty_call::serial_event(serial* sender, event& e) {
    if (sender && sender == air_.get_call() && !e.is<sig_event_accept_complete, log_event_error>())
        from_handset(std::move(e));
}

void dectradio_fty_call::from_handset(event e) {
    log_step(report_, ipei_, '>', e);
    std::vector<event> facilities;
    if (packet_list* encoded = sig_facilities_of(e))
        facilities = air_.decode(std::exchange(*encoded, {}));
    if (e.is<sig_event_setup>()) {
        sig_event_accept answer{.taker = air_.get_call()};
        if (!answer.taker)
            answer.cause = cause_ie::of(cause_no_circuit);
        send(serial_ref(radio_.air_listener), answer);
        if (!answer.taker)
            return ended();
    }
    const bool released = e.is<sig_event_rel>();
    if (released)
        air_.close();
    forward_to_master(std::move(e), std::move(facilities));
    if (released)
        end_check();
}

void dectradio_fty_call::on_master_signal(event e, std::vector<event> facilities) {
    if (e.is<log_event_error>())
        return;
    log_step(report_, ipei_, '<', e);
    if (e.is<sig_event_setup>() && !air_.get_call())
        return forward_to_master(
            sig_event_rel{.cause = cause_ie::of(cause_destination_out_of_order)});
    if (packet_list* encoded = sig_facilities_of(e); encoded && encoded->empty())
        *encoded = air_.encode(facilities);
    air_.send(std::move(e));
}

} // namespace tarv_os
