// The handset record of the database in the PBX's directory.
#pragma once

#include "common/dect/dectendpoint_if.h"
#include "common/os/part_timer.h"

namespace tarv_os {

class dectendpoint final : public dectendpoint_if {
public:
    MEM_CLASS(dectendpoint, "dectendpoint")

    // What a directory, a store or an import tells of a handset. Long values are cut.
    struct source {
        std::string_view ipei;
        std::string_view display_name;
        std::string_view authentication_code;
        octets subscription;
        std::string_view cki;
        octets cipher_key;
        text fc;
        text directory_value; // the value of the entry that it was read from
        text master_id;
        text mcid;
    };
    explicit dectendpoint(const source& from);

    // Takes what another reading of the same handset says, and tells by the bits of handset_change
    // what was different.
    uint16_t update_from(dectendpoint& read_again);

    dectuser_if* get_user() const override { return user; }
    bool is_anonymous() const override { return anonymous; }
    bool is_user_assigned() const override { return user_assigned; }
    text get_master_id() const override { return master_id; }
    text get_mcid() const override { return mcid; }
    context_t get_reg_ref() const override { return last_radio_; }
    void set_reg_ref(context_t radio) override { last_radio_ = radio; }
    handset_entry entry() const override;
    void set_subscribing(bool on) override;
    bool is_subscription_confirmed() const override {
        return subscribing == subscription_state::confirmed;
    }

    void write_export_line(packet& into) const; // of the anonymous handsets

    enum class subscription_state : uint8_t { idle, subscribing, confirmed };

    // Kept by the database.
    dectuser_if* user = nullptr;
    text directory_value;
    text master_id; // of the master that it is bound to
    text mcid;
    bool anonymous = false;
    uint64_t time_stamp = 0; // of the anonymous subscription, in seconds since 1970
    bool user_assigned = false;
    subscription_state subscribing = subscription_state::idle;
    std::unique_ptr<part_timer> departure; // runs when it has lost its user, and ends it

private:
    context_t last_radio_ = 0;
};

} // namespace tarv_os
