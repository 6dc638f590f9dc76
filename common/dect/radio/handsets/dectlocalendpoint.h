// The record of a handset in a radio's copy of the user database.
#pragma once

#include "common/dect/dectendpoint_if.h"

namespace tarv_os {

class dectlocalendpoint final : public dectendpoint_if {
public:
    MEM_CLASS(dectlocalendpoint, "dectlocalendpoint")

    // `reference` is the record's number, by which the air side knows the handset.
    dectlocalendpoint(context_t reference, std::string ipei) : reference(reference) {
        this->ipei = std::move(ipei);
    }

    // Takes what the master tells of it, and notes what is different. An anonymous handset has the
    // authentication code of the system.
    void take(const handset_entry& told, context_t registration, std::string_view system_ac);
    void set_code(std::string_view code);

    dectuser_if* get_user() const override { return nullptr; } // the master knows him
    bool is_anonymous() const override { return anonymous_; }
    bool is_unknown() const override { return anonymous_ && !time_stamp_; }
    bool is_user_assigned() const override { return user_assigned_; }
    text get_mcid() const override { return mcid_; }
    text get_number() const override { return number_; }
    context_t get_reg_ref() const override { return registration_; }
    void set_reg_ref(context_t registration) override { registration_ = registration; }
    uint8_t get_lang() const override { return language_; }
    void set_lang(uint8_t language) override { language_ = language; }
    uint8_t get_char_coding() const override { return char_coding_; }
    void set_char_coding(uint8_t coding) override { char_coding_ = coding; }
    text get_product_id() const override { return product_id_; }
    void set_product_id(text id) override { product_id_ = std::move(id); }
    text get_sw_version() const override { return sw_version_; }
    void set_sw_version(text version) override { sw_version_ = std::move(version); }
    text get_oem() const override { return oem_; }
    void set_oem(text oem) override { oem_ = std::move(oem); }

    std::string xml() const; // the element "ep", for the administration

    // ---- Kept by the database
    enum class state : uint8_t { unreported, known_again, changed, known, deleted = 6 };
    const context_t reference;
    state told = state::unreported; // to the observers
    uint16_t changes = 0;           // of handset_change, since the last report
    unsigned holders = 0;           // those who still need the deleted record

    uint8_t shown_mwi = 0; // the last state of waiting messages that the air side has; the radio's

private:
    context_t registration_ = 0;
    bool anonymous_ = false;
    bool user_assigned_ = false;
    uint64_t time_stamp_ = 0; // of an anonymous subscription
    uint8_t language_ = dect_unknown;
    uint8_t char_coding_ = dect_unknown;
    text mcid_, number_, product_id_, sw_version_, oem_;
};

} // namespace tarv_os
