#include "common/dect/radio/handsets/dectlocalendpoint.h"

#include "common/dect/setting_options.h"
#include "common/lib/document/xml_body.h"
#include "common/lib/str.h"

namespace tarv_os {

void dectlocalendpoint::update(const handset_entry& received, context_t registration,
                               std::string_view system_ac) {
    using namespace handset_change;
    const auto adopt = [&](auto& own, const auto& other, uint16_t change) {
        if (own == other)
            return;
        own = other;
        changes_ |= change;
    };
    const auto adopt_text = [&](text& own, const text& other, uint16_t change) {
        if (own.view() != other.view()) // a null text equals an empty one
            adopt(own, other, change);
    };

    adopt(anonymous_, received.anonymous, assignment);
    adopt(user_assigned_, received.user_assigned, assignment);
    adopt(subscription, received.subscription,
          of_subscription(subscription, received.subscription));
    adopt(cki, received.cki.substr(0, 7), handset_change::cki);
    adopt(cipher_key, received.cipher_key, handset_change::cipher_key);
    adopt(display_name, str::copy_utf8(received.display, 96),
          display_name.empty() ? display_set : display_changed);
    set_code(anonymous_ ? system_ac : received.pin);
    adopt_text(number_, received.e164, user_number);
    adopt_text(mcid_, received.mcid, handset_change::mcid);
    adopt_text(fc, received.fc, handset_change::fc);
    adopt(registration_, registration, master_id);
    time_stamp_ = received.time_stamp;

    if (is_deleted())
        report_state_ = state::unreported;
    else if (changes_ && report_state_ == state::known)
        report_state_ = state::changed;
}

void dectlocalendpoint::set_system_code(std::string_view code) {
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

static void update(text& known, const text& received) {
    if (received)
        known = received;
}

void dectlocalendpoint::update_features(const handset_features& received) {
    if (received.language != dect_unknown)
        features_.language = received.language;
    if (received.char_coding != dect_unknown)
        features_.char_coding = received.char_coding;
    tarv_os::update(features_.product_id, received.product_id);
    tarv_os::update(features_.sw_version, received.sw_version);
    tarv_os::update(features_.oem, received.oem);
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
    return is_set ? hidden_password : "";
}

static uint8_t or_nothing(uint8_t value) {
    return value == dect_unknown ? 0 : value;
}

std::string dectlocalendpoint::xml() const {
    xml_io document;
    const xml_body_node ep =
        xml_body_node(document, xml_io::none).add("ep").attribute("ipei", ipei);
    // Shows only the first three bytes of the subscription, because the others contain keys.
    ep.text_if_any("subscription", lib_string("%.3H", byte_view(subscription)))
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
