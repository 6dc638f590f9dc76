// The record of a handset in a radio's copy of the user database.
#pragma once

#include "common/dect/dectendpoint_if.h"
#include "common/dect/display/dectdisplay_if.h"
#include "common/dect/protocol/handset_entry.h"

namespace tarv_os {

class dectlocalendpoint final : public dectendpoint_if {
public:
    MEM_CLASS(dectlocalendpoint, "dectlocalendpoint")

    // `reference` is the record's number, by which the air side knows the handset.
    dectlocalendpoint(context_t reference, std::string ipei)
        : dectendpoint_if{.ipei = std::move(ipei)}, reference(reference) {}

    // Takes the master's data and records the changes. An anonymous handset has the system's
    // authentication code.
    void update(const handset_entry& received, context_t registration, std::string_view system_ac);
    void set_system_code(std::string_view code); // for an anonymous handset

    bool is_anonymous() const { return anonymous_; }
    bool is_user_assigned() const { return user_assigned_; }
    const text& get_mcid() const { return mcid_; }
    const text& get_number() const { return number_; } // number of the handset's user

    context_t get_reg_ref() const { return registration_; } // registration at the handset's master
    void set_reg_ref(context_t registration) { registration_ = registration; }

    // Features that the handset has reported. A report without a feature leaves its value
    // unchanged.
    const handset_features& features() const { return features_; }
    void update_features(const handset_features& received);
    void set_display_size(uint8_t lines, uint8_t columns);
    displaying_handset display() const;

    std::string xml() const; // the element "ep", for the administration

    const context_t reference;

    // ---- State of its reports to the database's observers
    enum class state : uint8_t { unreported, known_again, changed, known, deleted = 6 };
    state report_state() const { return report_state_; }
    uint16_t changes() const { return changes_; } // bits of handset_change, since the last report
    void report_again() { report_state_ = state::known_again; }
    void reported();

    bool is_deleted() const { return report_state_ == state::deleted; }
    void remove() { report_state_ = state::deleted; }
    void hold() { ++holders_; } // call from an observer that still needs the deleted record
    void release();
    unsigned holders() const { return holders_; }

    // The last message-waiting state that the air side has shown.
    uint8_t shown_mwi() const { return shown_mwi_; }
    void mwi_shown(uint8_t sequence) { shown_mwi_ = sequence; }

private:
    void set_code(std::string_view code);

    state report_state_ = state::unreported;
    uint16_t changes_ = 0;
    unsigned holders_ = 0;
    uint8_t shown_mwi_ = 0;
    context_t registration_ = 0;
    bool anonymous_ = false;
    bool user_assigned_ = false;
    uint64_t time_stamp_ = 0; // time of an anonymous subscription
    text mcid_, number_;
    handset_features features_;
    uint8_t lines_ = 0; // lines of the handset's display; 0 if unknown
    uint8_t columns_ = 0;
};

} // namespace tarv_os
