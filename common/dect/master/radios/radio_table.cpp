#include "common/dect/master/radios/radio_table.h"

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/handset_locations.h"
#include "common/dect/master/peers/standby_masters.h"
#include "common/dect/master/radios/broadcast_gatekeeper.h"
#include "common/dect/master/radios/radio_gatekeeper.h"
#include "common/dect/master/radios/radio_supervision.h"
#include "common/lib/str.h"
#include "common/os/kernel.h"
#include "common/os/vars.h"

namespace tarv_os {

static std::string cut_id(std::string_view id) {
    constexpr size_t longest = 31;
    return str::copy_utf8(id, longest);
}

// The part of a radio's name that identifies the device: "-1234" for "lobby-1234". The whole name
// if it has no such part.
static std::string device_in(std::string_view name) {
    const size_t dash = name.find('-');
    return str::to_lower(dash < name.size() - 1 ? name.substr(dash) : name);
}

template <class Key, class Found>
static Found* value_at(const std::map<Key, Found*>& map, const Key& key) {
    const auto found = map.find(key);
    return found == map.end() ? nullptr : found->second;
}

// ---- Lookup

dectmaster_reg* radio_table::find(std::string_view name) const {
    const auto found = radios_.find(name);
    return found == radios_.end() ? nullptr : found->second.get();
}

dectmaster_reg* radio_table::find_device(std::string_view name) const {
    const std::string device = device_in(name);
    dectmaster_reg* first = nullptr;
    for (auto at = by_device_.lower_bound({device, {}});
         at != by_device_.end() && at->first.first == device; ++at) {
        dectmaster_reg* const radio = at->second;
        if (radio->registered() && radio->kind() != radio_kind::unconfigured)
            return radio;
        if (!first && !radio->registered())
            first = radio;
    }
    return first;
}

dectmaster_reg* radio_table::find_handle(context_t handle) const {
    dectmaster_reg* const found = value_at(by_handle_, handle);
    return found && found->kind() != radio_kind::unconfigured ? found : nullptr;
}

dectmaster_reg* radio_table::find_unconfigured(context_t handle) const {
    dectmaster_reg* const found = value_at(by_handle_, handle);
    return found && found->kind() == radio_kind::unconfigured ? found : nullptr;
}

const dectmaster_reg* radio_table::surplus_unconfigured() const {
    struct host {
        size_t count = 0;
        const dectmaster_reg* oldest = nullptr;
    };
    std::map<ip_addr, host> hosts;
    host most{.count = 1};
    for (const auto& [handle, radio] : by_handle_) {
        if (radio->kind() != radio_kind::unconfigured)
            continue;
        host& at = hosts[radio->last_registration().addr];
        at.oldest = at.count++ ? at.oldest : radio;
        if (at.count > most.count)
            most = at;
    }
    return most.oldest;
}

dectmaster_reg_if* radio_table::destination(context_t handle) const {
    if (dectmaster_reg* found = find_handle(handle))
        return found;
    return master_.broadcast.find(handle);
}

// ---- The store: one variable per radio, "id,product"

std::string radio_table::store() const {
    return std::string(master_.name) + "/RADIOS";
}

void radio_table::load() {
    const std::string module = store(), prefix = module + "/";
    if (!the_vars)
        return;
    auto record = the_vars->read_next_left(module.c_str(), nullptr);
    while (record && record->name.view().starts_with(prefix)) {
        const std::string name(record->name.view().substr(prefix.size()));
        std::string_view product = record->str();
        const std::string_view id = str::take_until(product, ",");
        insert(std::make_unique<dectmaster_reg>(name, radio_kind::fixed, cut_id(id), product));
        record = the_vars->read_next_left(module.c_str(), name.c_str());
    }
}

// ---- Changes

dectmaster_reg& radio_table::insert(std::unique_ptr<dectmaster_reg> radio) {
    dectmaster_reg& added = *radio;
    by_device_[{device_in(added.name()), added.name()}] = &added;
    fixed_count_ += added.kind() == radio_kind::fixed;
    unconfigured_count_ += added.kind() == radio_kind::unconfigured;
    radios_[added.name()] = std::move(radio);
    master_.missing_radios.changed(added);
    return added;
}

std::unique_ptr<dectmaster_reg> radio_table::extract(const dectmaster_reg& radio) {
    by_device_.erase({device_in(radio.name()), radio.name()});
    fixed_count_ -= radio.kind() == radio_kind::fixed;
    unconfigured_count_ -= radio.kind() == radio_kind::unconfigured;
    return std::move(radios_.extract(radio.name()).mapped());
}

// Removes the name from the store and from the other masters.
void radio_table::forget_name(const dectmaster_reg& radio) {
    if (the_vars)
        the_vars->remove(store().c_str(), radio.name());
    master_.standbys.radio_changed(radio, standby_masters::radio_change::removal);
}

void radio_table::changed(const dectmaster_reg& radio) {
    if (radio.kind() != radio_kind::fixed)
        return;
    if (the_vars)
        the_vars->create(store().c_str(), radio.name(), -1,
                         lib_string("%s,%s", radio.id(), radio.product().view()), vars_type::text);
    monitors_.notify(&dectmaster_radios_monitor::radio_added, radio);
    master_.standbys.radio_changed(radio, standby_masters::radio_change::update);
}

dectmaster_reg& radio_table::add(const std::string& name, radio_kind kind, std::string_view id,
                                 text product) {
    dectmaster_reg& added =
        insert(std::make_unique<dectmaster_reg>(name, kind, cut_id(id), std::move(product)));
    changed(added);
    return added;
}

void radio_table::update(dectmaster_reg& radio, const std::string& name, std::string_view id,
                         text product) {
    const std::string new_id = cut_id(id);
    const bool renamed = name != radio.name();
    if (!renamed && new_id == radio.id() && product.view() == radio.product().view())
        return;
    std::unique_ptr<dectmaster_reg> moved;
    if (renamed) {
        if (dectmaster_reg* other = find(name))
            remove(*other);
        master_.missing_radios.forget(radio);
        if (radio.kind() == radio_kind::fixed)
            forget_name(radio);
        moved = extract(radio);
    }
    radio.describe(name, new_id, std::move(product));
    if (moved)
        insert(std::move(moved));
    changed(radio);
}

void radio_table::set_id(dectmaster_reg& radio, std::string_view id) {
    update(radio, radio.name(), id, radio.product());
    if (radio.kind() != radio_kind::unconfigured)
        master_.gatekeeper.verify(radio);
}

void radio_table::set_product(dectmaster_reg& radio, text product) {
    update(radio, radio.name(), radio.id(), std::move(product));
}

void radio_table::remove(dectmaster_reg& radio) {
    const std::unique_ptr<dectmaster_reg> removed = extract(radio);
    master_.missing_radios.forget(radio);
    if (radio.kind() != radio_kind::fixed)
        return;
    monitors_.notify(&dectmaster_radios_monitor::radio_removed, radio);
    forget_name(radio);
}

void radio_table::remove_unconfigured() {
    std::vector<dectmaster_reg*> waiting;
    for (const auto& [handle, radio] : by_handle_)
        if (radio->kind() == radio_kind::unconfigured)
            waiting.push_back(radio);
    for (dectmaster_reg* radio : waiting)
        leave(*radio);
}

// ---- Registrations

void radio_table::admit(dectmaster_reg& radio, dectmaster_reg::registration from) {
    const context_t handle = master_.new_handle();
    radio.begin_registration(handle, master_.gatekeeper.stack(), std::move(from));
    by_handle_[handle] = &radio;
    if (radio.kind() == radio_kind::unconfigured)
        return;
    registered_.push_back(&radio);
    registered_fixed_count_ += radio.kind() == radio_kind::fixed;
    master_.missing_radios.changed(radio);
}

void radio_table::leave(dectmaster_reg& radio) {
    const context_t handle = radio.handle();
    if (radio.kind() != radio_kind::unconfigured) {
        master_.locations.radio_gone(handle);
        master_.users.radios().radio_unregistered(handle);
        std::erase(registered_, &radio);
    }
    by_handle_.erase(handle);
    radio.end_registration();
    if (radio.kind() != radio_kind::fixed)
        return remove(radio);

    --registered_fixed_count_;
    master_.missing_radios.changed(radio);
    master_.missing_radios.check_later();
    notify_airsync(radio, {.data = packet("<airsync><down/></airsync>")});
}

void radio_table::update_region_codes() {
    for (const auto& [name, radio] : radios_)
        if (radio->kind() != radio_kind::unconfigured)
            radio->set_region_code(master_.options.region_code);
    for (const auto& standby : master_.standbys.all())
        standby->set_region_code(master_.options.region_code);
}

void radio_table::clear_statistics() {
    for (dectmaster_reg* radio : registered_)
        radio->clear_statistics();
}

// ---- Observers

void radio_table::add(dectmaster_radios_monitor& monitor) {
    for (const auto& [name, radio] : radios_)
        monitor.radio_added(*radio);
    monitors_.add(monitor);
}

} // namespace tarv_os
