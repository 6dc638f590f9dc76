#include "common/dect/radio/handsets/dectlocalendpoint.h"

#include "common/dect/setting_options.h"
#include "common/lib/document/xml_body.h"
#include "common/lib/str.h"

namespace tarv_os {

void dectlocalendpoint::take(const handset_entry& told, context_t registration,
                             std::string_view system_ac) {
    using namespace handset_change;
    const auto take = [&](auto& own, const auto& other, uint16_t change) {
        if (own == other)
            return;
        own = other;
        changes_ |= change;
    };
    const auto take_text = [&](text& own, const text& other, uint16_t change) {
        if (own.view() != other.view()) // a null text equals an empty one
            take(own, other, change);
    };

    take(anonymous_, told.anonymous, assignment);
    take(user_assigned_, told.user_assigned, assignment);
    take(subscription, told.subscription,
         subscription.empty()        ? subscription_added
         : told.subscription.empty() ? subscription_removed
                                     : subscription_changed);
    take(cki, told.cki.substr(0, 7), handset_change::cki);
    take(cipher_key, told.cipher_key, handset_change::cipher_key);
    take(display_name, str::copy_utf8(told.display, 96),
         display_name.empty() ? display_set : display_changed);
    set_code(anonymous_ ? system_ac : told.pin);
    take_text(number_, told.e164, user_number);
    take_text(mcid_, told.mcid, handset_change::mcid);
    take_text(fc, told.fc, handset_change::fc);
    take(registration_, registration, master_id);
    time_stamp_ = told.time_stamp;

    if (is_deleted())
        report_state_ = state::unreported;
    else if (changes_ && report_state_ == state::known)
        report_state_ = state::changed;
}

void dectlocalendpoint::take_system_code(std::string_view code) {
    set_code(code);
    if (changes_)
        report_state_ = state::changed;
}

void dectlocalendpoint::set_code(std::string_view code) {
    code = code.substr(0, 15);
    if (authentication_code == code)
        return;
    changes_ |= authentication_code.empty() ? handset_change::ac_set : handset_change::ac_changed;
    authentication_code = code;
}

void dectlocalendpoint::reported() {
    report_state_ = state::known;
    changes_ = 0;
}

void dectlocalendpoint::release() {
    if (holders_)
        --holders_;
}

static void take(text& known, const text& told) {
    if (told)
        known = told;
}

void dectlocalendpoint::take_features(const handset_features& told) {
    if (told.language != dect_unknown)
        features_.language = told.language;
    if (told.char_coding != dect_unknown)
        features_.char_coding = told.char_coding;
    tarv_os::take(features_.product_id, told.product_id);
    tarv_os::take(features_.sw_version, told.sw_version);
    tarv_os::take(features_.oem, told.oem);
}

void dectlocalendpoint::set_display_size(uint8_t lines, uint8_t columns) {
    lines_ = lines;
    columns_ = columns;
}

displaying_handset dectlocalendpoint::display() const {
    return {.lines = lines_,
            .columns = columns_,
            .language = features_.language,
            .char_coding = features_.char_coding,
            .number = number_};
}

static std::string_view hidden_if_any(bool is_set) {
    return is_set ? hidden_secret : "";
}

static uint8_t or_nothing(uint8_t told) {
    return told == dect_unknown ? 0 : told;
}

std::string dectlocalendpoint::xml() const {
    xml_io document;
    const xml_body_node ep =
        xml_body_node(document, xml_io::none).add("ep").attribute("ipei", ipei);
    ep.text_if_any("subscription", lib_string("%.3H", byte_view(subscription))) // keys follow
        .text_if_any("cki", cki)
        .text_if_any("cipher_key", hidden_if_any(!cipher_key.empty()))
        .text_if_any("mcid", mcid_)
        .text_if_any("e164", number_)
        .text_if_any("pin", hidden_if_any(!authentication_code.empty()))
        .text_if_any("dsp", display_name)
        .text_if_any("fc", fc)
        .number_if_any("lang", or_nothing(features_.language))
        .number_if_any("number-of-lines", lines_)
        .number_if_any("number-of-characters-per-line", columns_)
        .number_if_any("char-coding", or_nothing(features_.char_coding))
        .flag("anonymous", anonymous_)
        .flag("user-assigned", user_assigned_)
        .number_if_any("ts", static_cast<int64_t>(time_stamp_))
        .flag("unknown", anonymous_ && !time_stamp_);
    return document.encode().str();
}

} // namespace tarv_os
