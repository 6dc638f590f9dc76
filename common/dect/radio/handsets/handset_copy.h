// A radio's copy of the handsets that its masters have told it of, in the order of their IPEIs.
//
// The air side works with a handset until it has confirmed its deletion. So a deleted record stays,
// and can be found, as long as an observer holds it; when its master tells of it again it counts as
// new.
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
    virtual void system_arguments_changed() {} // the settings

    virtual void handset_added(dectlocalendpoint&) {}
    virtual void handset_changed(dectlocalendpoint&, uint16_t /*handset_change*/) {}
    // True: holds the record until it is released. An announced removal is one that the air side
    // has asked for.
    enum class removal : uint8_t { announced, quiet };
    virtual bool handset_removed(dectlocalendpoint&, removal) { return false; }

    // To the master of that registration, or to the primary one.
    virtual void send_to_master(context_t /*registration*/, const users_message&) {}
    virtual void send_to_primary_master(const users_message&) {}

protected:
    ~local_users_monitor() = default;
};

class handset_copy {
public:
    handset_copy(observer_list<local_users_monitor>& monitors, const trace_switch& trace)
        : monitors_(monitors), trace_(trace) {}

    // What a master has said of its handsets on that registration.
    void take(const users_handsets& told, context_t registration, std::string_view system_ac);
    void set_system_ac(std::string_view code); // which the anonymous handsets have

    dectlocalendpoint* find(std::string_view ipei) const; // null for none, as the next ones
    dectlocalendpoint* find_cki(std::string_view cki) const;
    dectlocalendpoint* find_reference(context_t reference) const;
    dectlocalendpoint* next(std::string_view ipei) const; // the first behind that IPEI
    dectlocalendpoint* next_of(context_t registration, std::string_view ipei) const;
    size_t count() const { return handsets_.size(); }

    void tell_again(dectlocalendpoint& handset); // as one that was added
    void remove(dectlocalendpoint& handset, local_users_monitor::removal how);
    void release(dectlocalendpoint& handset); // by one who held it

private:
    void add_or_update(const handset_entry& told, context_t registration,
                       std::string_view system_ac);
    void take_piece(const users_handsets& told, context_t registration, std::string_view system_ac);
    void update(dectlocalendpoint& handset, const handset_entry& told, context_t registration,
                std::string_view system_ac);
    void remove_between(const std::string& low, const std::string& high, context_t registration);
    void index_cki(dectlocalendpoint& handset);
    void unindex_cki(const dectlocalendpoint& handset);
    void report(dectlocalendpoint& handset);
    void erase(dectlocalendpoint& handset);

    observer_list<local_users_monitor>& monitors_;
    const trace_switch& trace_;
    std::map<std::string, std::unique_ptr<dectlocalendpoint>, std::less<>> handsets_;
    std::map<std::string, dectlocalendpoint*, std::less<>> by_cki_; // of equals only the first
    std::map<context_t, dectlocalendpoint*> by_reference_;
    context_t last_reference_ = 0;

    // A full list comes in pieces, from the highest IPEI down: the last one that each registration
    // has told.
    std::map<context_t, std::string> cursors_;
};

} // namespace tarv_os
