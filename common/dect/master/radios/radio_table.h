// The radios that the master knows, by name, by handle and by what follows the first "-" in their
// names, and the messages that go to them.
#pragma once

#include "common/dect/master/interface/dectmaster_if.h"
#include "common/dect/master/radios/dectmaster_reg.h"
#include "common/dect/protocol/dect_message.h"

#include <map>
#include <memory>

namespace tarv_os {

struct master_context;

class radio_table {
public:
    using by_name = std::map<std::string, std::unique_ptr<dectmaster_reg>, std::less<>>;

    explicit radio_table(master_context& master) : master_(master) {}

    void load(); // the stored radios, at the first update

    // Each is null for none.
    dectmaster_reg* find(std::string_view name) const;
    // A radio keeps the serial number behind the first "-" when it is renamed. Of several the one
    // that is registered, else the first; those without a configuration don't count.
    dectmaster_reg* find_device(std::string_view name) const;
    // A handle is that of a live registration. Those without a configuration have no say here.
    dectmaster_reg* find_handle(context_t handle) const;
    dectmaster_reg* find_unconfigured(context_t handle) const;
    // The oldest one at the host that has the most of them, or null when each has only one.
    const dectmaster_reg* surplus_unconfigured() const;
    dectmaster_reg_if* destination(context_t handle) const; // also at the broadcast gatekeeper

    const by_name& all() const { return radios_; }
    // The oldest first, without those that wait for a configuration.
    const std::vector<dectmaster_reg*>& registered() const { return registered_; }
    size_t fixed_count() const { return fixed_count_; } // with and without a registration
    size_t unconfigured_count() const { return unconfigured_count_; }

    // ---- Changes. The observers, the store, the standbys and the mirror hear of those of fixed
    // radios.

    dectmaster_reg& add(const std::string& name, radio_kind kind, std::string_view id,
                        text product = {});
    // What an unregistered one says of itself now. Another of that name goes.
    void update(dectmaster_reg& radio, const std::string& name, std::string_view id, text product);
    void set_id(dectmaster_reg& radio, std::string_view id); // a registered one registers again
    void set_product(dectmaster_reg& radio, text product);
    void remove(dectmaster_reg& radio);
    void remove_unconfigured();

    // It gets a handle. The handsets' locations and the calls of one that leaves go with it.
    void admit(dectmaster_reg& radio, dectmaster_reg::registration from);
    void leave(dectmaster_reg& radio);

    void take_region_code(); // all but the unconfigured ones get the master's
    void clear_statistics(); // of those that are registered

    // ---- Messages. One without a configuration gets nothing but that.

    void send(const dectmaster_reg& to, dect_message message);
    void send(context_t handle, const packet& message); // of the user database; also to a standby
    void send_to_all(const dect_message& message, const dectmaster_reg* but = nullptr);
    void send_info(const dectmaster_reg& to); // what a registered radio has to know
    void send_info();                         // to all
    // The caller fills in what the form has; address, name and password are the master's.
    void configure(dectmaster_reg& radio, radio_setup setup);
    // To who synchronises the radios, but for dynamic ones. Name and address are filled in.
    void tell_airsync(const dectmaster_reg& radio, sig_event_airsync_data what);

    // ---- Observers, who may also take calls

    void add(dectmaster_radios_monitor& monitor); // and tells it of all radios
    const observer_list<dectmaster_radios_monitor>& monitors() const { return monitors_; }

private:
    dectmaster_reg& insert(std::unique_ptr<dectmaster_reg> radio);
    std::unique_ptr<dectmaster_reg> extract(const dectmaster_reg& radio);
    std::string store() const; // the module of the stored radios
    void forget_name(const dectmaster_reg& radio);
    void changed(const dectmaster_reg& radio);
    void deliver(const dectmaster_reg& to, packet message);

    master_context& master_;
    by_name radios_;
    std::map<std::pair<std::string, std::string>, dectmaster_reg*> by_device_; // then by name
    std::map<context_t, dectmaster_reg*> by_handle_;
    std::vector<dectmaster_reg*> registered_;
    size_t fixed_count_ = 0;
    size_t unconfigured_count_ = 0;
    size_t registered_fixed_count_ = 0;
    observer_list<dectmaster_radios_monitor> monitors_;
};

} // namespace tarv_os
