#include "test/unit/rig/dect/dect_radio_rig.h"

namespace tarv_os {

// ---- A master

void dect_test_master::come_up(ras_event_registration_up e) const {
    signaling.send_bound(std::move(e));
    serial_queue_run();
}

void dect_test_master::go_down(uint16_t reason) const {
    signaling.send_bound(ras_event_registration_down{.reason = reason});
    serial_queue_run();
}

void dect_test_master::send(dect_message message) const {
    signaling.send_bound(
        ras_event_tarvelonics_data{.data = write_dect_message(std::move(message))});
    serial_queue_run();
}

std::string dect_test_master::received() const {
    std::string all;
    for (event& e : signaling.events)
        if (auto* reported = e.as<ras_event_tarvelonics_data>(); reported && reported->data)
            all += std::exchange(reported->data, {}).str() + '\n';
    return all;
}

// ---- The radio

dect_radio_rig::dect_radio_rig(const std::string& options, const std::string& argument,
                               const std::string& air)
    : log_(start_module<event_recorder<>>("test_recording_log", "LOG0")),
      stack_(start_module<dect_stack>("test_dect_stack", "H323")),
      air_(start_module<fake_signaling>("test_fake_signaling", "AIR")),
      commands_(command_service::start("CMD0")),
      module_(start_module<modular>("dectusers", "DECT", "0 - PBX0 LOG0 0")),
      client_(std::make_unique<module_command_client>(stored)),
      words_(lib_string("H323 %s %s DISPLAY USERS CMD0 8 4", argument, air)) {
    air_->coders = {coder::g729a, coder::g711a};
    modman::cmd_cmdline("DECT dectlocalusers USERS");
    modman::cmd_cmdline("DECT dectdisplay DISPLAY USERS");
    users_ = dynamic_cast<dectlocalusers*>(module_->find_entity("USERS"));
    update(options);
    radio_ = dynamic_cast<dectradio*>(module_->find_entity("RADIO"));
}

dect_radio_rig::~dect_radio_rig() {
    module_.reset();
    serial_queue_run();
}

bool dect_radio_rig::update(const std::string& options) {
    const bool applied =
        modman::cmd_cmdline(lib_string("DECT dectradio RADIO %s %s", words_, options).c_str());
    serial_queue_run();
    return applied;
}

std::string dect_radio_rig::command(const std::string& words, const std::string& object) {
    client_->send(*module_, module_event_cmd{.data = packet(object + " " + words)});
    serial_queue_run();
    return std::exchange(client_->answer, {});
}

dect_test_master dect_radio_rig::master(std::string_view name) const {
    return {stack_->signaling_of(name)};
}

std::string dect_radio_rig::logged() {
    std::string all;
    for (const event& e : log_->events)
        if (const auto* line = e.as<log_event_packet>())
            all += line->data.str() + '\n';
    log_->forget();
    return all;
}

std::string dect_radio_rig::events_to_air() {
    trace_text all(100'000);
    for (; air_seen_ < air_->events.size(); ++air_seen_) {
        air_->events[air_seen_].trace(all);
        all.print("\n");
    }
    return all.str();
}

void dect_radio_rig::send_from_air(event e) {
    air_->send_bound(std::move(e));
    serial_queue_run();
}

void dect_radio_rig::add_handset(handset_entry handset) {
    if (handset.subscription.empty())
        handset.subscription = octets("\1\2\3", 3);
    master().send(users_message(
        users_handsets{.command = users_command::add, .handsets = {std::move(handset)}}));
}

dectlocalendpoint& dect_radio_rig::handset(std::string_view ipei) const {
    dectlocalendpoint* const found = users_->find_handset(ipei);
    if (!found)
        fail(lib_string("there is no handset %s", ipei).c_str());
    return *found;
}

} // namespace tarv_os
