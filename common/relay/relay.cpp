#include "common/relay/relay.h"

#include "common/lib/str.h"
#include "common/os/log_events.h"
#include "common/relay/call/call_setup.h"
#include "common/relay/call/relay_call_flow.h"
#include "common/relay/call/relayfty.h"
#include "common/relay/service/enum_routing.h"

namespace tarv_os {

namespace {

constexpr size_t least_arguments = 4;

class relay_module final : public module_modular {
public:
    using module_modular::module_modular;
    modular* create_modular(arguments args) override {
        return args.size() < 2 + least_arguments ? nullptr : new relay(args);
    }
} relay_kind("relay");

// "relay_voip NAME INSTANCE" adds a protocol stack to a relay.
class relay_voip final : public modular_entity {
public:
    using modular_entity::modular_entity;
    bool cmd(bool is_new, arguments args) override {
        if (auto* module = dynamic_cast<relay*>(&owner()); module && is_new && !args.empty())
            module->add_provider(modman::find_interface<voip_provider>(args[0]));
        return true;
    }
};
modular_handler_of<relay_voip> relay_voip_handler("relay_voip");

} // namespace

// ---- Start and configuration

relay::~relay() {
    gatekeeper_->routes.clear(); // otherwise calls that end now would try the next route
    gatekeeper_->interfaces.end_features();
    calls_.remove_all();
    // First cancel the listeners, then close their signaling.
    gatekeeper_->interfaces.clear_config();
    delete_objects();
}

void relay::start(arguments args) {
    constexpr size_t max_cdr_targets = 5;
    const auto name_at = [&](size_t at) { return at < args.size() ? args[at] : nullptr; };
    serial* const log = modman::find_serial(args[2]);
    // There are two receivers of call records, unless a number before them says how many.
    const size_t announced = str::to_unsigned(args[3]);
    const size_t first_target = announced ? 4 : 3, targets = announced ? announced : 2;
    std::vector<serial_ref> cdr_targets;
    for (size_t i = 0; i < std::min(targets, max_cdr_targets); ++i)
        cdr_targets.emplace_back(modman::find_serial(name_at(first_target + i)));

    gatekeeper_ = std::make_unique<gk>(*this, static_cast<interface_user&>(*this), log);
    gk& tables = *gatekeeper_;
    add_provider(modman::find_interface<voip_provider>(args[0]));
    records_.start(log, std::move(cdr_targets));
    context_.emplace(
        *this, tables, options_, tables.interfaces, tables.routes, tables.registrar, calls_,
        records_, completions_,
        modman::find_interface<dns_provider>(name_at(first_target + targets)),
        dynamic_cast<rtpch_if*>(modman::find_serial(name_at(first_target + targets + 1))));
    mib_.emplace(*this, tables.interfaces, tables.registrar);
}

bool relay::configure(bool is_new, arguments args) {
    if (args.size() < least_arguments)
        return false;
    parse(args);
    trace = options_.trace;
    if (options_.billing_cdr && !options_.records.given())
        options_.records.set(cdr_mode::billing);
    if (is_new)
        start(args);
    else
        gatekeeper_->clear_config();
    gatekeeper_->interfaces.set_gk_id(options_.gk);
    start_line_.assign(args.begin(), args.end());
    if (features_)
        features_->configure(dtmffty_cfg::configured::again, args);
    return true;
}

bool relay::cmd(arguments args) {
    if (args.size() < 2 || modular::cmd(args))
        return true;
    if (!features_ && str::equal_nocase(args[0], "interface") &&
        (features_ = dynamic_cast<relayfty*>(find_entity("FTY"))))
        gatekeeper_->forms.set_has_features();
    gatekeeper_->read_line(args);
    return true;
}

// Called at the end of a reconfiguration. Counts the active calls again, and updates the slots of
// their interfaces.
uint8_t relay::query(uint8_t value) {
    gatekeeper_->routes.reset_counters();
    for (relay_entity* call : calls_.all()) {
        for (relay_connector* leg : {&call->incoming, &call->outgoing}) {
            if (leg->is_counted())
                gatekeeper_->routes.count_call(leg->counter());
            const gk_interface* at = leg->interface();
            leg->at.slot_bit = at ? at->slot_bit() : 0;
        }
        call->routing.set_source(call->incoming.at.slot_bit);
    }
    return value;
}

std::unique_ptr<dtmffty_ep> relay::new_fty_endpoint(const gk_interface& of) {
    if (!features_)
        return nullptr;
    if (const std::vector<std::string> line = std::exchange(start_line_, {}); !line.empty()) {
        std::vector<const char*> words;
        std::ranges::transform(line, std::back_inserter(words), &std::string::c_str);
        features_->configure(dtmffty_cfg::configured::again, words);
    }
    return features_->create_endpoint(*context_, of);
}

void relay::dummy_call(gk_interface& registered) {
    tarv_os::dummy_call(*context_, registered);
}

// ---- Events

void relay::module_event(serial* sender, event& e) {
    if (relay_connector* leg = calls_.find_leg(e.context(), sender)) {
        if (auto* fault = e.as<log_event_error>())
            records_.report_fault(*leg, std::move(*fault));
        else if (sender == leg->channel())
            on_channel_event(*leg, e);
        else
            on_leg_event(*leg, e);
    } else if (gk_interface* interface = gatekeeper_->interfaces.find_listening(e.context())) {
        on_listener_event(*interface, sender, e);
    } else if (const auto* records = e.as<dns_event_query_result>()) {
        on_enum_result(*context_, *records);
    } else if (const auto* host = e.as<dns_event_gethostbyname_result>()) {
        on_enum_host(*context_, *host);
    } else if (e.is<module_event_config_result>()) {
        config_result(*this);
    } else {
        dispatch<&relay_mib::get, &relay_mib::get_next, &relay_mib::set>(*mib_, e, sender);
    }
}

void relay::on_listener_event(gk_interface& interface, serial* listener, event& e) {
    if (auto* setup = e.as<sig_event_setup>())
        accept_setup(*context_, interface, listener, *setup);
    else if (auto* request = e.as<sig_event_register>())
        accept_register(*context_, interface, listener, *request);
    else if (const auto* link = e.as<sig_event_link_info>())
        gatekeeper_->interfaces.link_info(interface, *link);
    else if (const auto* outside = e.as<sig_event_cei_facility>())
        for (const packet& facility : outside->facilities)
            completions_.on_cei_facility(*context_, interface, facility);
    else if (e.is<sig_event_listen_cancel_complete>())
        gatekeeper_->interfaces.listener_closed(interface, listener);
}

void relay::serial_timeout(context_t timer) {
    if (timer == completion_table::timer_context)
        completions_.on_timer();
    else if (relay_entity* call = calls_.find(timer))
        on_call_timer(*call);
}

void relay::serial_timeoutx(p_timer& timer, context_t number) {
    if (relay_entity* call = calls_.find(number))
        on_deadline(*call, timer);
}

} // namespace tarv_os
