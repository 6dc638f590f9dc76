#include "common/dect/master/peers/standby_masters.h"

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/context/role_change.h"
#include "common/dect/master/peers/anonymous_transfer.h"
#include "common/dect/master/peers/mirror_link.h"
#include "common/dect/master/peers/mobility_link.h"
#include "common/dect/master/radios/radio_gatekeeper.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/lib/str.h"
#include "common/os/kernel.h"
#include "common/os/timer.h"
#include "common/os/vars.h"

#include <algorithm>

namespace tarv_os {

constexpr uint32_t ticks_between_batches = 5;
constexpr uint32_t ticks_until_loaded = 10;

// Sends the anonymous handsets to one standby, and ends after the last of them.
class dectmaster_standby_info_timer final : public serial {
public:
    MEM_CLASS(dectmaster_standby_info_timer, "dectmaster_standby_info_timer")

    dectmaster_standby_info_timer(master_context& master, context_t standby)
        : serial(master.self, "DECTMASTER_STANDBY_INFO_TIMER", 0), standby(standby),
          master_(master) {}

    const context_t standby;

private:
    void serial_timeout(context_t) override {
        const dectmaster_reg* to = master_.standbys.find_handle(standby);
        if (!to)
            return;
        if (!master_.users.loaded())
            return timer_.start(ticks_until_loaded);
        if (!transfer_.begun())
            master_.radios.send(
                *to, users_message(users_handsets{.command = users_command::del_all_anon}));
        users_handsets next = transfer_.next(master_.users);
        if (!next.handsets.empty())
            master_.radios.send(*to, users_message(std::move(next)));
        if (transfer_.complete())
            send(master_.self, serial_event_close{.closing = this});
        else
            timer_.start(ticks_between_batches);
    }

    master_context& master_;
    anonymous_transfer transfer_;
    p_timer timer_{*this, 0, ticks_between_batches};
};

standby_masters::standby_masters(master_context& master) : master_(master) {}

standby_masters::~standby_masters() = default;

// ---- Registered standbys

dectmaster_reg* standby_masters::find(std::string_view name) const {
    const auto found =
        std::ranges::find_if(standbys_, [&](const auto& each) { return each->name() == name; });
    return found == standbys_.end() ? nullptr : found->get();
}

dectmaster_reg* standby_masters::find_handle(context_t handle) const {
    const auto found =
        std::ranges::find_if(standbys_, [&](const auto& each) { return each->handle() == handle; });
    return found == standbys_.end() ? nullptr : found->get();
}

const dectmaster_reg& standby_masters::add(std::unique_ptr<dectmaster_reg> registering,
                                           dectmaster_reg::registration from) {
    dectmaster_reg& standby = *standbys_.emplace_back(std::move(registering));
    const context_t handle = master_.new_handle();
    transfers_.push_back(std::make_unique<dectmaster_standby_info_timer>(master_, handle));
    remember(from.addr);
    standby.begin_registration(handle, master_.gatekeeper.stack(), std::move(from));
    return standby;
}

void standby_masters::confirmed(const dectmaster_reg& standby) {
    for (standby_radio& radio : radio_list())
        master_.radios.send(standby, std::move(radio));
    master_.mobility.send_device_info();
    master_.mobility.send_identity();
    master_.change.notify_state();
}

void standby_masters::leave(dectmaster_reg& standby) {
    const context_t handle = standby.handle();
    std::erase_if(transfers_, [&](const auto& each) { return each->standby == handle; });
    std::erase_if(standbys_, [&](const auto& each) { return each.get() == &standby; });
    master_.mobility.send_identity();
    master_.change.notify_state();
}

void standby_masters::closed(serial* object) {
    std::erase_if(transfers_, [&](const auto& each) { return each.get() == object; });
}

// ---- Address of the last standby, which radios try if this master is gone

void standby_masters::load() {
    if (!the_vars)
        return;
    if (const auto stored = the_vars->read("MASTER", "STANDBY"))
        address_ = str::to_ip(stored->str()).address;
}

void standby_masters::remember(const ip_addr& address) {
    if (std::exchange(address_, address) != address && the_vars)
        the_vars->create("MASTER", "STANDBY", -1, lib_string("%a", address), vars_type::text);
}

void standby_masters::forget_address() {
    address_ = {};
    if (the_vars)
        the_vars->remove("MASTER", "STANDBY");
}

static ip_addr if_reachable(const ip_addr& address) {
    return ip_addr_is_any(address) || ip_addr_is_loopback(address) ? ip_addr() : address;
}

ip_addr standby_masters::alternate_master() const {
    const master_mode mode = master_.role.mode();
    if (mode == master_mode::active)
        return address_;
    if (const ip_addr peer = if_reachable(master_.mirror.peer());
        mode == master_mode::mirror && !ip_addr_is_any(peer))
        return peer;
    return if_reachable(master_.options.pri_ip);
}

// ---- Updates for standbys and the mirror

template <class Message>
void standby_masters::send_to_all(const Message& message) {
    for (const auto& standby : standbys_)
        master_.radios.send(*standby, message);
    master_.mirror.send(message);
}

void standby_masters::radio_changed(const dectmaster_reg& radio, radio_change what) {
    if (master_.role.acting())
        send_to_all(standby_radio{.command = what == radio_change::removal
                                                 ? standby_command::remove
                                                 : standby_command::update,
                                  .name = radio.name(),
                                  .value = radio.id()});
}

void standby_masters::anonymous_handset(const dectendpoint& handset, handset_change what) {
    if (master_.role.acting() && master_.role.mode() != master_mode::standby)
        send_to_all(users_message(users_handsets{.command = what == handset_change::removed
                                                                ? users_command::del_anon
                                                                : users_command::add_anon,
                                                 .handsets = {handset.entry()}}));
}

// ---- The list of radios

std::vector<standby_radio> standby_masters::radio_list() const {
    std::vector<standby_radio> list;
    for (const auto& [name, radio] : master_.radios.all())
        if (radio->kind() == radio_kind::fixed)
            list.push_back({.name = name, .value = radio->id()});
    list.emplace_back(); // end of the list
    return list;
}

// Radios between the last received name and the next one aren't in the acting master's list.
void standby_masters::remove_unlisted(std::string_view before) {
    std::vector<dectmaster_reg*> unlisted;
    const auto& all = master_.radios.all();
    for (auto at = all.upper_bound(last_radio_);
         at != all.end() && (before.empty() || at->first < before); ++at)
        if (!at->second->registered())
            unlisted.push_back(at->second.get());
    for (dectmaster_reg* radio : unlisted)
        master_.radios.remove(*radio);
}

void standby_masters::on_listed_radio(const standby_radio& message) {
    if (master_.role.acting())
        return;
    const std::string name(message.name.view());
    dectmaster_reg* const known = name.empty() ? nullptr : master_.radios.find(name);
    if (message.command == standby_command::remove) {
        if (known && !known->registered())
            master_.radios.remove(*known);
        return;
    }
    const std::string_view id = message.value;
    if (known)
        master_.radios.set_id(*known, id);
    else if (!name.empty() && message.value)
        master_.radios.add(name, radio_kind::fixed, id.substr(0, id.find(',')));
    if (message.command != standby_command::init)
        return;
    if (name <= last_radio_ && !name.empty())
        last_radio_.clear(); // a new list has begun: the previous one was cut off
    remove_unlisted(name);
    last_radio_ = name;
}

// ---- For the mobility master

std::string standby_masters::document() const {
    if (master_.role.mode() == master_mode::mirror)
        return master_.mirror.standbys_document();
    if (master_.role.mode() != master_mode::active)
        return {};
    xml_io xml;
    const xml_io::index list = xml.add_tag(xml_io::none, "standbys");
    for (const auto& standby : standbys_) {
        const xml_io::index element = xml.add_tag(list, "standby");
        xml.add_attrib(element, "name", standby->name());
        xml.add_attrib(element, "device-name", standby->device_name());
        xml.add_attrib(element, "version", standby->last_registration().version);
        xml.add_attrib_ip(element, "reg", standby->last_registration().addr);
        xml.add_attrib_int(element, "uptime", static_cast<int32_t>(standby->uptime()));
    }
    return xml.encode().str();
}

} // namespace tarv_os
