#include "common/dect/radio/call/dectradio_call.h"

namespace tarv_os {

struct radio_call_parts {
    std::string ipei;
};

dectradio_call::dectradio_call(radio_context& radio, dectradio_reg_if&, handset who)
    : radio_call(radio.self, "DECTRADIO-CALL", 0),
      parts_(std::make_unique<radio_call_parts>(radio_call_parts{std::move(who.ipei)})) {}
dectradio_call::~dectradio_call() = default;

void dectradio_call::air_setup(sig_event_setup, std::unique_ptr<facility_entity>) {}
void dectradio_call::offer(dectradio_reg_if&, sig_event_setup, std::unique_ptr<facility_entity>,
                           turn) {}
bool dectradio_call::replace(dectradio_reg_if&, sig_event_setup&, std::unique_ptr<facility_entity>&,
                             std::string_view) {
    return false;
}
bool dectradio_call::has_identity(std::string_view) const {
    return false;
}
bool dectradio_call::handover_request(dectradio_reg_if&, sig_event_setup&,
                                      std::unique_ptr<facility_entity>&, const event&) {
    return false;
}
bool dectradio_call::attach_handover_out(serial&) {
    return false;
}
void dectradio_call::detach_handover_out(const serial&) {}
void dectradio_call::stop_anonymous_retry() {}
bool dectradio_call::has_air_leg() const {
    return false;
}
bool dectradio_call::has_air_connection() const {
    return false;
}
bool dectradio_call::has_postponed_legs() const {
    return false;
}
bool dectradio_call::has_ended() const {
    return false;
}
void dectradio_call::write_xml(xml_body_node) const {}
const std::string& dectradio_call::ipei() const {
    return parts_->ipei;
}
void dectradio_call::describe(const void* object, packet& into) {
    into.put_tail(lib_string("ipei=%s ", static_cast<const dectradio_call*>(object)->ipei()));
}
void dectradio_call::from_air(event, std::vector<event>) {}
void dectradio_call::media_from_air(event) {}
radio_master_leg* dectradio_call::media_leg() const {
    return nullptr;
}
uint8_t dectradio_call::signal() const {
    return 0x3f;
}
void dectradio_call::from_master(radio_master_leg&, event, std::vector<event>) {}
void dectradio_call::media_from_master(radio_master_leg&, event) {}
text dectradio_call::recording_address() const {
    return {};
}
void dectradio_call::leg_joined(radio_master_leg&, radio_master_leg*, outcome) {}
void dectradio_call::transfer_result(radio_master_leg&, radio_master_leg*, uint32_t) {}
void dectradio_call::conference_leg_ended(radio_master_leg&) {}
void dectradio_call::fault(log_event_error) {}

} // namespace tarv_os
