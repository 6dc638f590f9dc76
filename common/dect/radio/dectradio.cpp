#include "common/dect/radio/dectradio.h"

#include "common/dect/radio/air/dectradio_dectcall.h"
#include "common/dect/radio/from_master.h"
#include "common/dect/radio/master_leg/dectradio_mastercall.h"
#include "common/os/debug.h"

namespace tarv_os {

// ---- Construction

// Only modules with a user database can have a radio.
static class dectradio_handler final : public modular_handler {
public:
    dectradio_handler() : modular_handler("dectradio") {}
    std::unique_ptr<modular_entity> create(modular& owner, arguments args) override {
        constexpr size_t own_words = 2, least = 5;
        auto* const module = get_interface<dectusers_if>(owner);
        if (!module)
            return nullptr;
        const arguments line = args.subspan(std::min(own_words, args.size()));
        if (line.size() < least)
            assertion_failed("DECTRADIO: not enough arguments in config.h!");
        const char* const name = dectradio::start_words(line).users;
        auto* const users = dynamic_cast<dectlocalusers*>(owner.find_entity(str::view(name)));
        if (!users)
            assertion_failed("DECTRADIO: can't find dectlocalusers, check arguments in config.h!");
        return std::make_unique<dectradio>(owner, *module, *users, args);
    }
} the_dectradio_handler;

dectradio::start_words::start_words(arguments line) {
    const auto option = std::ranges::find_if(line, [](const char* word) { return *word == '/'; });
    const arguments words(line.begin(), option);
    const auto word = [&](size_t i) { return i < words.size() ? words[i] : nullptr; };
    const auto number = [&](size_t i) { return static_cast<uint16_t>(str::to_unsigned(word(i))); };
    provider = word(0);
    argument = word(1);
    air = word(2);
    display = word(3);
    users = word(4);
    commands = word(5);
    streams = number(6);
    srtp_streams = number(7);
}

dectradio::dectradio(modular& owner, dectusers_if& module, dectlocalusers& users, arguments line)
    : modular_entity(owner, line), serial("DECTRADIO", owner), start_(line.subspan(2)),
      module_(module), context_{.self = *this,
                                .name = owner.instance_name(),
                                .full_name = full_name(),
                                .options = options_,
                                .users = users,
                                .masters = masters_,
                                .legs = *this,
                                .streams = *this},
      parts_{.radio = context_,
             .users = users,
             .masters = masters_,
             .activation = activation_,
             .air = air_,
             .waiting = waiting_,
             .reports = reports_,
             .calls = calls_} {
    reports_.reset_statistics();
    if (the_vars)
        the_vars->watch("DECT", "VERSION", -1, *this, 0);
}

dectradio::~dectradio() {
    if (!context_.air_listener)
        return;
    send(*context_.air_listener, sig_event_listen_cancel{});
    air_.send_to_air(serial_event_close{.closing = context_.air_listener});
}

// ---- Events

void dectradio::serial_event(serial* sender, event& e) {
    if (!dispatch<&dectradio::on_closed, &dectradio::on_config_result, &dectradio::on_version,
                  &dectradio::on_setup, &dectradio::on_link, &dectradio::on_discovered>(*this, e) &&
        !dispatch<&dectradio::on_message>(*this, e, sender))
        air_events_.handle(e);
}

// Each part checks whether the object is one of its own.
void dectradio::on_closed(serial_event_close& e) {
    calls_.closed(e.closing);
    masters_.closed(e.closing);
}

void dectradio::on_config_result(module_event_config_result&) {
    config_result(*this);
}

void dectradio::on_version(vars_notify& e) {
    reports_.on_version(e);
}

void dectradio::on_setup(sig_event_setup& e) {
    calls_.offer_from_air(std::move(e));
}

void dectradio::on_link(sig_event_link_info& e) {
    reports_.on_link(e);
}

void dectradio::on_discovered(ras_event_discovery_confirm& e) {
    masters_.discovery().found(e);
}

void dectradio::on_message(ras_event_tarvelonics_data& e, serial* sender) {
    if (sender == context_.air)
        masters_.send_to_primary(std::move(e.data));
    else if (!e.cmd)
        handle_master_message(parts_, nullptr, e.data);
}

// ---- Media streams

uint32_t dectradio::limit() const {
    const bool srtp = parts_.users.settings().uses_srtp();
    const uint32_t of_device = srtp ? start_.srtp_streams : start_.streams;
    const uint32_t wanted = options_.max_rtp_streams;
    return wanted && (!of_device || wanted < of_device) ? wanted : of_device;
}

void dectradio::check_limit() {
    const bool busy = limit() && in_use() >= limit();
    if (std::exchange(busy_reported_, busy) != busy)
        air_.send_to_air(sig_event_dect_busy{busy});
}

// ---- The legs of calls

std::unique_ptr<air_leg> dectradio::make_air_leg(radio_call& call, call_direction direction,
                                                 std::unique_ptr<facility_entity> entity) {
    return make_dectcall(context_, call, call.ipei(), direction, std::move(entity));
}

std::unique_ptr<radio_master_leg>
dectradio::make_master_leg(radio_call& call, dectradio_reg_if& registration,
                           call_direction direction, unsigned number,
                           std::unique_ptr<facility_entity> entity) {
    return make_mastercall(context_, call, registration, direction, number, std::move(entity));
}

} // namespace tarv_os
