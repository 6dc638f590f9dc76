// The radios that the master knows, by name, by handle and by the part of the name after the first
// "-". Also sends the master's messages to radios.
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

    void load(); // reads the stored radios; call at the first update

    // Lookups return null if no radio matches.
    dectmaster_reg* find(std::string_view name) const;
    // Finds a radio by its serial number: the part after the first "-", which stays when the radio
    // is renamed. If several radios match, returns the registered one. If none is registered,
    // returns the first. Ignores radios without a configuration.
    dectmaster_reg* find_device(std::string_view name) const;
    // A handle belongs to a live registration. Only find_unconfigured() finds radios without a
    // configuration.
    dectmaster_reg* find_handle(context_t handle) const;
    dectmaster_reg* find_unconfigured(context_t handle) const;
    // The oldest unconfigured radio of the host with the most unconfigured radios. Null if no host
    // has more than one.
    const dectmaster_reg* surplus_unconfigured() const;
    // Also finds radios at the broadcast gatekeeper.
    dectmaster_reg_if* destination(context_t handle) const;

    const by_name& all() const { return radios_; }
    // Registered radios, oldest registration first, without the unconfigured radios.
    const std::vector<dectmaster_reg*>& registered() const { return registered_; }
    // Number of fixed radios, including those that aren't registered.
    size_t fixed_count() const { return fixed_count_; }
    size_t unconfigured_count() const { return unconfigured_count_; }

    // ---- Changes: those of fixed radios also go to the observers, the store and other masters

    dectmaster_reg& add(const std::string& name, radio_kind kind, std::string_view id,
                        text product = {});
    // Updates the record of an unregistered radio. Removes any other radio of that name.
    void update(dectmaster_reg& radio, const std::string& name, std::string_view id, text product);
    void set_id(dectmaster_reg& radio, std::string_view id); // a registered radio registers again
    void set_product(dectmaster_reg& radio, text product);
    void remove(dectmaster_reg& radio);
    void remove_unconfigured();

    // admit() gives the radio a handle; leave() ends its calls and removes it from the handsets'
    // locations.
    void admit(dectmaster_reg& radio, dectmaster_reg::registration from);
    void leave(dectmaster_reg& radio);

    void update_region_codes(); // gives all configured radios the master's region code
    void clear_statistics();    // clears the statistics of all registered radios

    // ---- Messages. An unconfigured radio only gets its configuration.

    void send(const dectmaster_reg& to, dect_message message);
    // Sends a message of the user database to a radio or standby master; 0 is the primary master.
    void send(context_t handle, const packet& message);
    void send_to_all(const dect_message& message, const dectmaster_reg* but = nullptr);
    void send_info(const dectmaster_reg& to); // sends the settings to a registered radio
    void send_info();                         // sends the settings to all registered radios
    // The caller fills in the values of the form; this adds the master's address, name and
    // password.
    void configure(dectmaster_reg& radio, radio_setup setup);
    // Notifies the module that synchronises the radios, except for dynamic ones. Fills in name and
    // address.
    void notify_airsync(const dectmaster_reg& radio, sig_event_airsync_data what);

    // ---- Observers, which may also take calls

    void add(dectmaster_radios_monitor& monitor); // also notifies the monitor of all radios
    const observer_list<dectmaster_radios_monitor>& monitors() const { return monitors_; }

private:
    dectmaster_reg& insert(std::unique_ptr<dectmaster_reg> radio);
    std::unique_ptr<dectmaster_reg> extract(const dectmaster_reg& radio);
    std::string store() const; // module name of the stored radios
    void forget_name(const dectmaster_reg& radio);
    void changed(const dectmaster_reg& radio);
    void deliver(const dectmaster_reg& to, packet message);

    master_context& master_;
    by_name radios_;
    std::map<std::pair<std::string, std::string>, dectmaster_reg*> by_device_; // by serial, name
    std::map<context_t, dectmaster_reg*> by_handle_;
    std::vector<dectmaster_reg*> registered_;
    size_t fixed_count_ = 0;
    size_t unconfigured_count_ = 0;
    size_t registered_fixed_count_ = 0;
    observer_list<dectmaster_radios_monitor> monitors_;
};

} // namespace tarv_os
