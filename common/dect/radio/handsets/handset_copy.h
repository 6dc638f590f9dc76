// A radio's copy of its masters' handsets, in the order of their IPEIs.
//
// The air side still uses a deleted handset until it confirms the deletion. So the record of a
// deleted handset stays, and can be found, as long as an observer holds it. If the master sends the
// handset again, the handset counts as new.
#pragma once

#include "common/dect/protocol/users_message.h"
#include "common/dect/radio/handsets/dectlocalendpoint.h"
#include "common/lib/observer_list.h"

#include <map>
#include <memory>

namespace tarv_os {

class local_users_monitor : public observer {
public:
    virtual void admin_password_changed() {}
    virtual void system_arguments_changed() {} // the settings of the system have changed

    virtual void handset_added(dectlocalendpoint&) {}
    virtual void handset_changed(dectlocalendpoint&, uint16_t /*handset_change*/) {}
    enum class removal : uint8_t { by_master, by_air_side };
    // Returning true holds the record until release().
    virtual bool handset_removed(dectlocalendpoint&, removal) { return false; }

    // Send the message to the master of that registration, or to the primary master.
    virtual void send_to_master(context_t /*registration*/, const users_message&) {}
    virtual void send_to_primary_master(const users_message&) {}

protected:
    ~local_users_monitor() = default;
};

class handset_copy {
public:
    handset_copy(observer_list<local_users_monitor>& monitors, const trace_switch& trace)
        : monitors_(monitors), trace_(trace) {}

    // Handles a list of handsets from the master of that registration.
    void apply(const users_handsets& received, context_t registration, std::string_view system_ac);
    void set_system_ac(std::string_view code); // sets the authentication code of anonymous handsets

    // Lookups return null if no handset matches.
    dectlocalendpoint* find(std::string_view ipei) const;
    dectlocalendpoint* find_cki(std::string_view cki) const;
    dectlocalendpoint* find_reference(context_t reference) const;
    dectlocalendpoint* next(std::string_view ipei) const; // first handset after that IPEI
    dectlocalendpoint* next_of(context_t registration, std::string_view ipei) const;
    size_t count() const { return handsets_.size(); }

    void report_again(dectlocalendpoint& handset); // reports the handset as if it had been added
    void remove(dectlocalendpoint& handset, local_users_monitor::removal how);
    void release(dectlocalendpoint& handset); // call from an observer that has held the record

private:
    void add_or_update(const handset_entry& received, context_t registration,
                       std::string_view system_ac);
    void apply_part(const users_handsets& received, context_t registration,
                    std::string_view system_ac);
    void update(dectlocalendpoint& handset, const handset_entry& received, context_t registration,
                std::string_view system_ac);
    void remove_between(const std::string& low, const std::string& high, context_t registration);
    void index_cki(dectlocalendpoint& handset);
    void unindex_cki(const dectlocalendpoint& handset);
    void report(dectlocalendpoint& handset);
    void erase(dectlocalendpoint& handset);

    observer_list<local_users_monitor>& monitors_;
    const trace_switch& trace_;
    std::map<std::string, std::unique_ptr<dectlocalendpoint>, std::less<>> handsets_;
    // If several handsets have the same CKI, contains only the first.
    std::map<std::string, dectlocalendpoint*, std::less<>> by_cki_;
    std::map<context_t, dectlocalendpoint*> by_reference_;
    context_t last_reference_ = 0;

    // The last IPEI received on each registration: a full list comes in parts, from the highest
    // IPEI down.
    std::map<context_t, std::string> cursors_;
};

} // namespace tarv_os
