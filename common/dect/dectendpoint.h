// A handset's record in the user database.
#pragma once

#include "common/dect/dectendpoint_if.h"
#include "common/dect/protocol/handset_entry.h"
#include "common/os/callback_timer.h"

namespace tarv_os {

struct dectuser_if;

// The user database owns the record and may delete it. So keep the handset's IPEI instead of a
// pointer, and look the record up again.
class dectendpoint final : public dectendpoint_if {
public:
    MEM_CLASS(dectendpoint, "dectendpoint")

    // Handset data from the directory, the device's own store or an import. Long values are cut.
    struct source {
        std::string_view ipei;
        std::string_view display_name;
        std::string_view authentication_code;
        octets subscription;
        std::string_view cki;
        octets cipher_key;
        text fc;
        text directory_value; // value of the directory entry that contains the handset
        text master_id;
        text mcid;
        bool user_assigned = false;
    };
    explicit dectendpoint(const source& from);
    dectendpoint(const dectendpoint&) = delete;

    const dectuser_if* get_user() const { return user_; } // null if the handset has no user
    bool is_anonymous() const { return anonymous_; } // the handset has subscribed without a user
    bool is_user_assigned() const { return user_assigned_; }
    // Id of the master to which the handset is bound.
    const text& get_master_id() const { return master_id_; }
    bool is_subscribing() const { return subscribing_ == subscription_state::subscribing; }
    bool is_subscription_confirmed() const { return subscribing_ == subscription_state::confirmed; }
    handset_entry entry() const; // data for radios and other masters

    // ---- For its database

    // Takes over newer data of the same handset. Returns the changes as bits of handset_change.
    uint16_t update_from(dectendpoint& read_again);
    void change_ipei(std::string other_ipei); // also drops the old subscription and keys

    dectuser_if* owner() const { return user_; }
    bool assign_to(dectuser_if& user); // true if the handset was anonymous
    void unassign(std::string shown, std::string code);
    void set_master_id(text id) { master_id_ = std::move(id); }
    const text& directory_value() const { return directory_value_; }

    uint64_t time_stamp() const { return time_stamp_; }       // time of the anonymous subscription
    void subscribed_at(uint64_t time) { time_stamp_ = time; } // in seconds since 1970
    void set_subscribing(bool on);
    void confirm_subscription() { subscribing_ = subscription_state::confirmed; }

    // A handset that has lost its user is deleted when the timer expires, unless it gets a user or
    // subscribes again.
    void set_removal_timer(std::unique_ptr<callback_timer> timer) {
        removal_timer_ = std::move(timer);
    }
    void start_removal(uint32_t ticks);
    void cancel_removal();
    bool is_being_removed() const { return being_removed_; }

    // Registration of the handset's last radio.
    context_t get_reg_ref() const { return last_radio_; }
    void set_reg_ref(context_t radio) { last_radio_ = radio; }

private:
    enum class subscription_state : uint8_t { idle, subscribing, confirmed };

    dectuser_if* user_ = nullptr;
    text directory_value_;
    text master_id_;
    text mcid_;
    bool anonymous_ = false;
    uint64_t time_stamp_ = 0;
    bool user_assigned_ = false;
    subscription_state subscribing_ = subscription_state::idle;
    std::unique_ptr<callback_timer> removal_timer_;
    bool being_removed_ = false; // the removal timer runs
    context_t last_radio_ = 0;
};

} // namespace tarv_os
