// The registrations of a radio: at the configured master, at additional ones, and at those to which
// a master has referred it. A radio without a configured master looks for one.
#pragma once

#include "common/dect/radio/registration/dectradio_reg.h"
#include "common/dect/radio/registration/master_discovery.h"

#include <list>
#include <set>

namespace tarv_os {

struct extra_master;

class master_table final : public radio_masters {
public:
    explicit master_table(radio_parts& parts) : parts_(parts) {}

    // Starts the configured registrations, or the search for a master. A radio without a password
    // of its own uses that of the system in its device.
    void start(std::span<const extra_master> extra_masters, const text& own_password);
    void system_password_changed();
    void closed(const serial* ended); // does nothing if the object isn't a registration

    dectradio_reg* primary() const override { return primary_.get(); }
    dectradio_reg* find(context_t reference) const override;
    void send(context_t registration, dect_message message) override;
    choice select_master(std::string_view id, std::string_view ipei) override;
    text recording_address() const override;

    template <class Message>
    void send_to_primary(Message message) { // a dect_message, or an encoded one
        if (primary_)
            primary_->link().send(std::move(message));
    }
    void send_to_others(const packet& message); // sends to all masters except the primary one

    // For a master to which the radio was referred: find_at() returns its registration, unless that
    // is ending, and learn() creates one.
    dectradio_reg* find_at(const ip_addr& addr, const ip_addr& alternate) const;
    dectradio_reg& learn(const dect_registration_target& master);

    void find_conflicts(); // finds masters with the same id
    bool id_conflict(const dectradio_reg& of) const { return conflicts_.contains(of.reference()); }
    bool any_id_conflict() const;
    bool any_registered() const;
    bool all_users_complete() const;

    const std::list<std::unique_ptr<dectradio_reg>>& others() const { return others_; }
    const std::list<std::unique_ptr<dectradio_reg>>& tests() const { return tests_; }
    master_discovery& discovery() { return discovery_; }

private:
    void start_tests(const dect_registration_target& master);
    uint16_t free_port() const;

    radio_parts& parts_;
    bool has_own_password_ = false;
    std::unique_ptr<dectradio_reg> primary_;
    std::list<std::unique_ptr<dectradio_reg>> others_;
    std::list<std::unique_ptr<dectradio_reg>> tests_;
    std::set<context_t> conflicts_; // registrations at masters whose id another master also has
    master_discovery discovery_{parts_};
};

} // namespace tarv_os
