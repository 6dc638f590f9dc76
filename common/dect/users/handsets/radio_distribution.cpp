#include "common/dect/users/handsets/radio_distribution.h"

#include "common/dect/location_provider.h"
#include "common/dect/users/handsets/handset_table.h"
#include "common/dect/users/system_object.h"
#include "common/dect/users/users_context.h"

namespace tarv_os {

constexpr uint32_t pause = 5;
constexpr int sends_at_a_time = 20;

radio_distribution::radio_distribution(users_context& database)
    : database_(database), timer_(database.self, [this] { distribute(); }) {}

void radio_distribution::wake() {
    if (!timer_.running())
        timer_.start(pause);
}

void radio_distribution::deliver(context_t radio, const packet& message) {
    database_.monitors.notify(&dectusers_monitor::send_to_radio, radio, message);
}

void radio_distribution::send(context_t radio, const dect_message& message) {
    deliver(radio, write_dect_message(message));
}

// ---- The radios

void radio_distribution::radio_registered(context_t radio, kind as) {
    database_.self.trace("DECTUSERS: radio registration, ref = 0x%x", radio);
    auto agent = std::make_unique<radio_agent>();
    agent->wants_settings = as == kind::configured;
    agents_[radio] = std::move(agent);
    if (current_)
        current_->due.push_back(radio);
}

void radio_distribution::radio_unregistered(context_t radio) {
    if (agents_.erase(radio))
        database_.self.trace("DECTUSERS: radio unregistration, ref = 0x%x", radio);
}

// ---- Changes for all radios

void radio_distribution::queue_change(users_command command, const dectendpoint& handset) {
    database_.self.trace("DECTUSERS: queue radios update info: command = %s, ep ref = 0x%x",
                         command == users_command::add      ? "add"
                         : command == users_command::update ? "update"
                                                            : "delete",
                         mem_stamp(&handset));
    const users_handsets change{.command = command, .handsets = {handset.entry()}};
    if (database_.start.radios_know_all_handsets()) {
        changes_.push_back(write_dect_message(users_message(change)));
        return wake();
    }
    if (!database_.device.master)
        return;
    const packet message = write_dect_message(users_message(change));
    const context_t last_seen = handset.get_reg_ref();
    const bool is_registered = agents_.contains(last_seen);
    if (is_registered)
        deliver(last_seen, message);
    for (const context_t radio : database_.device.master->radios_of(handset.ipei))
        if (!is_registered || radio != last_seen) // once for each radio
            deliver(radio, message);
}

static packet system_config_message(const system_settings& settings) {
    xml_io dect;
    settings.write_xml({dect, xml_io::none});
    return write_dect_message(users_message(users_sys_config{dect.encode()}));
}

void radio_distribution::send_system_config() {
    system_config_ = system_config_message(database_.system.settings_for_radios());
    wake();
}

void radio_distribution::send_system_config_to(context_t radio) {
    deliver(radio, system_config_message(database_.system.settings_for_radios()));
}

bool radio_distribution::next_news() {
    if (system_config_) {
        current_ = news{.message = std::exchange(system_config_, {}), .only_settings = true};
    } else if (!changes_.empty()) {
        current_ = news{.message = std::move(changes_.front())};
        changes_.pop_front();
    } else {
        return false;
    }
    database_.self.trace("DECTUSERS: next packet found, ref = %x", ++last_packet_);
    for (const bool synchronising : {false, true})
        for (const auto& [radio, agent] : agents_)
            if (agent->synchronising == synchronising)
                current_->due.push_back(radio);
    return true;
}

// Sends the next change to a radio. Returns false if there is nothing to send.
bool radio_distribution::send_next_news() {
    while (current_ || next_news()) {
        if (current_->due.empty()) {
            current_.reset();
            continue;
        }
        const context_t radio = current_->due.front();
        current_->due.pop_front();
        database_.self.trace("DECTUSERS: next radio to inform: %x", radio);
        database_.self.trace("DECTUSERS: send info pckt to a radio.");
        const auto agent = agents_.find(radio);
        if (agent == agents_.end() || (current_->only_settings && !agent->second->wants_settings))
            continue;
        const packet message = current_->message;
        deliver(radio, message);
        return true;
    }
    return false;
}

void radio_distribution::distribute() {
    for (int sent = 0; sent < sends_at_a_time; ++sent)
        if (!send_next_news() && !send_next_handsets()) {
            timer_.stop();
            return;
        }
    timer_.start(pause);
}

// ---- The full list

void radio_distribution::send_all_handsets_to(context_t radio) {
    const auto found = agents_.find(radio);
    if (found == agents_.end())
        return;
    found->second->synchronising = true;
    found->second->cursor.clear();
    wake();
}

// Sends the next part of the list to the next radio that needs it. False if there is none.
bool radio_distribution::send_next_handsets() {
    constexpr size_t most = 3;
    const auto is_next = [](const auto& each) { return each.second->synchronising; };
    auto next = std::find_if(agents_.upper_bound(last_synchronised_), agents_.end(), is_next);
    if (next == agents_.end())
        next = std::ranges::find_if(agents_, is_next);
    if (next == agents_.end())
        return false;

    radio_agent& agent = *next->second;
    const context_t radio = last_synchronised_ = next->first;
    users_batch batch(users_command::overwrite, most);
    const dectendpoint* handset = database_.handsets.before(agent.cursor);
    while (handset && batch.add(handset->entry())) {
        agent.cursor = handset->ipei;
        handset = database_.handsets.before(agent.cursor);
    }
    users_handsets part = batch.take();
    part.first = !std::exchange(agent.first_sent, true);
    part.last = !handset;
    if (part.last)
        agent.synchronising = false;
    send(radio, users_message(std::move(part)));
    return true;
}

// ---- Locations of handsets

void radio_distribution::location_update(std::string_view ipei, context_t radio) {
    dectendpoint* const handset = database_.handsets.find(ipei);
    if (!handset)
        return;
    const context_t before = handset->get_reg_ref();
    handset->set_reg_ref(radio);
    if (before != radio && !database_.start.radios_know_all_handsets() && agents_.contains(before))
        send(before, location_cancel{.ipei = std::string(ipei)});
}

} // namespace tarv_os
