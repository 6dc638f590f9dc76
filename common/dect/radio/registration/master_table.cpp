#include "common/dect/radio/registration/master_table.h"

#include "common/dect/radio/context/extra_masters.h"
#include "common/dect/radio/handsets/air_relay.h"
#include "common/dect/radio/radio_parts.h"
#include "common/dect/radio/registration/air_activation.h"
#include "common/os/debug.h"
#include "common/os/vars.h"

namespace tarv_os {

using origin = dectradio_reg::config::origin;

// ---- Configured masters

static uint32_t stored_delay() {
    const auto stored =
        the_vars ? the_vars->read("RADIO", "REGISTRATION-DELAY") : std::optional<vars_record>();
    return stored ? str::to_unsigned(stored->str()) : 0;
}

void master_table::start(std::span<const extra_master> extra_masters, const text& own_password) {
    const radio_options& options = parts_.radio.options;
    const text password = own_password ? own_password : parts_.users.admin_password();
    has_own_password_ = static_cast<bool>(own_password);
    if (ip_addr_is_unspecified(options.master))
        return discovery_.start();

    voip_provider* const provider = parts_.radio.provider;
    const auto target_of = [&](const ip_addr& addr, const ip_addr& alternate, const text& name,
                               const text& secret) {
        return dect_registration_target{.addr = addr,
                                        .alternate = alternate,
                                        .gk_id = name,
                                        .key = provider ? provider->protect_password(secret.c_str())
                                                        : octets()};
    };
    text name =
        options.master_name.given() ? options.master_name.value() : parts_.users.settings().name;
    if (name.empty())
        name = kernel::get_product_short();
    const dect_registration_target master =
        target_of(options.master, options.alt_master, name, password);
    if (options.test_reg)
        return start_tests(master);

    const uint32_t delay = stored_delay();
    primary_ = std::make_unique<dectradio_reg>(
        parts_, dectradio_reg::config{.from = origin::configured,
                                      .master = master,
                                      .port = dect_port::master,
                                      .broadcast_radios_port = dect_port::broadcast_radios,
                                      .broadcast_master_port = dect_port::broadcast_master,
                                      .delay = delay});
    for (const extra_master& each : extra_masters)
        others_.push_back(std::make_unique<dectradio_reg>(
            parts_, dectradio_reg::config{
                        .from = origin::extra,
                        .master = target_of(each.addr, each.alternate, each.name, each.password)}));
}

void master_table::system_password_changed() {
    if (primary_ && parts_.radio.provider && !has_own_password_)
        primary_->change_key(
            parts_.radio.provider->protect_password(parts_.users.admin_password().c_str()));
}

void master_table::start_tests(const dect_registration_target& master) {
    const radio_options& options = parts_.radio.options;
    for (uint32_t i = 1; i <= options.test_reg; ++i)
        tests_.push_back(std::make_unique<dectradio_reg>(
            parts_, dectradio_reg::config{.from = origin::test,
                                          .master = master,
                                          .test_index = options.test_reg_offset + i}));
}

// ---- Learned masters

uint16_t master_table::free_port() const {
    uint16_t port = dect_port::learned_masters;
    while (std::ranges::any_of(others_, [&](const auto& each) { return each->port() == port; }))
        port += 2;
    return port;
}

dectradio_reg* master_table::find_at(const ip_addr& addr, const ip_addr& alternate) const {
    for (const auto& each : others_)
        if (!each->ending() && each->is_at(addr, alternate))
            return each.get();
    return nullptr;
}

dectradio_reg& master_table::learn(const dect_registration_target& master) {
    return *others_.emplace_back(std::make_unique<dectradio_reg>(
        parts_,
        dectradio_reg::config{.from = origin::learned, .master = master, .port = free_port()}));
}

void master_table::closed(const serial* ended) {
    if (others_.remove_if([&](const auto& each) { return each.get() == ended; }))
        parts_.activation.check_complete();
}

// ---- Lookup and sending

dectradio_reg* master_table::find(context_t reference) const {
    if (primary_ && primary_->reference() == reference)
        return primary_.get();
    for (const auto& each : others_)
        if (!each->ending() && each->reference() == reference)
            return each.get();
    return nullptr;
}

void master_table::send(context_t registration, dect_message message) {
    if (dectradio_reg* const to = find(registration))
        to->link().send(std::move(message));
    else if (registration)
        debug::print("DECTRADIO: invalid reference to master registration, packet dropped.");
}

void master_table::send_to_others(const packet& message) {
    for (const auto& each : others_)
        each->link().send(message);
}

text master_table::recording_address() const {
    const text of_master = primary_ ? primary_->settings().record : text();
    return of_master ? of_master : parts_.radio.options.record.value();
}

bool master_table::any_id_conflict() const {
    return std::ranges::any_of(others_, [this](const auto& each) { return id_conflict(*each); });
}

bool master_table::any_registered() const {
    return (primary_ && primary_->link().registered()) ||
           std::ranges::any_of(others_, [](const auto& each) { return each->link().registered(); });
}

bool master_table::all_users_complete() const {
    return (!primary_ || primary_->users_complete()) &&
           std::ranges::all_of(others_, [](const auto& each) { return each->users_complete(); });
}

// ---- Masters that handsets dial

void master_table::find_conflicts() {
    conflicts_.clear();
    for (const auto& each : others_) {
        const std::string& id = each->profile().id();
        if (id == master_profile::unknown_id)
            continue;
        const auto same = [&](const auto& other) {
            return other != each && other->profile().has_id(id);
        };
        if ((primary_ && primary_->profile().has_id(id)) || std::ranges::any_of(others_, same))
            conflicts_.insert(each->reference());
    }
}

radio_masters::choice master_table::select_master(std::string_view id, std::string_view ipei) {
    using outcome = choice::outcome;
    const auto has_id = [&](const auto& each) {
        return !each->ending() && each->profile().has_id(id);
    };
    dectradio_reg* wanted = nullptr;
    if (primary_ && primary_->profile().has_id(id))
        wanted = primary_.get();
    else if (const auto found = std::ranges::find_if(others_, has_id); found != others_.end())
        wanted = found->get();

    if (!wanted) {
        if (parts_.radio.knows_all_handsets())
            return {outcome::unknown};
        send_to_primary(radio_request{.id = id});
        return {outcome::ask_again};
    }
    if (id_conflict(*wanted))
        return {outcome::unknown};

    dectlocalendpoint* const handset = parts_.users.find_handset(ipei);
    if (!wanted->usable() || !handset || handset->is_deleted())
        return {outcome::unusable};
    const dectradio_reg* const before = find(handset->get_reg_ref());
    if (before && !before->usable())
        return {outcome::unusable};
    if (before == wanted)
        return {outcome::use, wanted};
    parts_.air.move_handset(*handset, wanted->reference());
    return {outcome::ask_again};
}

} // namespace tarv_os
