#include "common/dect/radio/registration/master_discovery.h"

#include "common/dect/dect_registration.h"
#include "common/dect/radio/from_master.h"
#include "common/dect/radio/radio_parts.h"
#include "common/dect/radio/registration/dectradio_reg.h"
#include "common/voip/voip_options.h"

namespace tarv_os {

constexpr char unconfigured_radios[] = "RADIOS-UNINIT"; // a gatekeeper of each master
constexpr size_t most_masters = 30;

// ---- A master that has answered

static signaling_config place_at(serial& user, const ip_addr& master) {
    return dect_registration("DECTRADIO-UNINIT-MASTER", user,
                             {.addr = master, .gk_id = unconfigured_radios},
                             dect_alias(dect_role::radio, dect_device_id()));
}

dectradio_uninit_reg::dectradio_uninit_reg(radio_parts& parts, const ip_addr& master)
    : serial(parts.radio.self, "DECTRADIO-UNINIT-REG", 0), master(master), parts_(parts),
      link_(*this, parts.radio.provider, place_at(*this, master)) {
    link_.send_event(ras_event_start{});
}

void dectradio_uninit_reg::serial_event(serial*, event& e) {
    dispatch<&dectradio_uninit_reg::on_up, &dectradio_uninit_reg::on_down,
             &dectradio_uninit_reg::on_message>(*this, e);
}

void dectradio_uninit_reg::on_up(ras_event_registration_up& e) {
    link_.came_up(e);
}

// The reason "incompatible firmware" stays, whatever happens later: it tells the user what to do.
void dectradio_uninit_reg::on_down(ras_event_registration_down& e) {
    constexpr auto firmware = static_cast<uint16_t>(dect_reason::incompatible_firmware);
    link_.went_down(link_.reason() == firmware ? firmware : e.reason);
}

void dectradio_uninit_reg::on_message(ras_event_tarvelonics_data& e) {
    if (!e.cmd)
        handle_master_message(parts_, nullptr, e.data);
}

// ---- The search

void master_discovery::start() {
    signaling_config config = dect_registration(
        "DECTRADIO-DISCOVER", parts_.radio.self,
        {.addr = ip_addr::v4(0, 0, 0, 0), .gk_id = unconfigured_radios}, radio_alias(parts_.radio));
    config.voip_type = voip_type::discovery;
    search_ = std::make_unique<master_link>(parts_.radio.self, parts_.radio.provider, config);
    search_->send_event(ras_event_start{});
}

void master_discovery::found(const ras_event_discovery_confirm& e) {
    const auto is_there = [&](const auto& each) { return each->master == e.addr; };
    if (masters_.size() < most_masters && std::ranges::none_of(masters_, is_there))
        masters_.push_back(std::make_unique<dectradio_uninit_reg>(parts_, e.addr));
}

} // namespace tarv_os
