#include "common/dect/radio/master_leg/dectradio_reg_call.h"

#include "common/voip/voip_options.h"

namespace tarv_os {

dectradio_reg_call::dectradio_reg_call(radio_context& radio, config given)
    : serial(radio.self, given.name, mem_stamp_of_block(this)), radio_(radio),
      registration_(given.registration), report_{.from = *this,
                                                 .log = radio.users.log(),
                                                 .source = lib_string("%s/%s", radio.name,
                                                                      given.log_name),
                                                 .number = level(),
                                                 .with_lines = radio.options.log},
      call_(*this, radio, given.registration, std::move(given.entity), given.to_all) {}

void dectradio_reg_call::handle_setup(sig_event_setup setup) {
    call_.handle_setup(std::move(setup), *registration_);
}

void dectradio_reg_call::forward_to_master(event e, std::vector<event> facilities) {
    call_.from_leg(std::move(e), std::move(facilities));
}

bool dectradio_reg_call::has_call() const {
    return call_.leg_has_call();
}

bool dectradio_reg_call::create_channel(const char* name) {
    call_handle* handle = call_.leg_handle();
    return handle && handle->create_channel(channel_kind::audio, name);
}

void dectradio_reg_call::send_to_channel(event e) {
    if (call_handle* handle = call_.leg_handle())
        handle->send_to_channel(std::move(e));
}

bool dectradio_reg_call::has_channel() const {
    return call_.leg_has_channel();
}

} // namespace tarv_os
