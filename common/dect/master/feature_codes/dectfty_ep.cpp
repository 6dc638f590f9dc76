#include "common/dect/master/feature_codes/dectfty_ep.h"

#include "common/dect/dect_text.h"
#include "common/dect/dectuser_if.h"
#include "common/dect/master/feature_codes/dectfty.h"
#include "common/dect/master/feature_codes/dectfty_call.h"
#include "common/lib/crypto/hmac.h"
#include "common/lib/str.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

dectfty_ep::dectfty_ep(dectfty& module, dectmaster_ep& endpoint)
    : dtmffty_ep(module, module.master().trunk_is_sip() ? forwards::locally : forwards::in_network,
                 facility_encoding::convert),
      module_(module), ipei_(endpoint.ipei()), endpoint_(&endpoint) {
    endpoint.add(*this);
}

const dectendpoint* dectfty_ep::handset() const {
    return endpoint_ ? endpoint_->handset() : nullptr;
}

// ---- Notifications from the master

void dectfty_ep::endpoint_changed(dectmaster_ep* replacement) {
    endpoint_ = replacement;
    if (!replacement)
        module_.ended(*this);
}

void dectfty_ep::registration_update(const ras_event_registration_update& update) {
    registration_text(update.info);
}

// ---- Requests from the feature-code engine

dtmffty_call& dectfty_ep::create_call() {
    return *new dectfty_call(*this);
}

bool dectfty_ep::check_pin(std::string_view digits) {
    const dectendpoint* of = handset();
    return of && (of->authentication_code.empty() || same_secret(of->authentication_code, digits));
}

void dectfty_ep::set_pin(std::string_view digits) {
    if (handset())
        module_.master().set_handset_text(*handset(), digits);
}

std::string dectfty_ep::read_state() {
    constexpr size_t max_state = 255;
    return handset() ? std::string(handset()->fc.view().substr(0, max_state)) : "";
}

void dectfty_ep::write_state(std::string_view state) {
    if (handset())
        module_.master().set_handset_fc(*handset(), state);
}

// The master may replace the endpoint before this returns.
bool dectfty_ep::logout() {
    return endpoint_ && module_.master().unassign_endpoint_handset(*endpoint_);
}

void dectfty_ep::forwarding_on() {
    if (endpoint_)
        endpoint_->cf_counter_up();
}

void dectfty_ep::forwarding_off() {
    if (endpoint_)
        endpoint_->cf_counter_down();
}

void dectfty_ep::check_interception() {
    const dectuser_if* user = handset() ? handset()->get_user() : nullptr;
    if (user && user->address.number.digit_count())
        module_.send(module_.interception(),
                     fty_event_interception_check{.e164 = user->address.number.digits()});
}

void dectfty_ep::remote_control(dtmffty_call&, const fty_event_cisco_remotecc_request& request) {
    if (endpoint_)
        module_.master().call_monitor_claims(*endpoint_, request.text1, request.number1,
                                             request.number2);
}

// ---- The idle display

void dectfty_ep::show_interception(std::string_view info) {
    show_text(indication::status, info);
    set_status_shown(true);
}

void dectfty_ep::clear_interception() {
    clear_indication(indication::status);
    set_status_shown(false);
}

void dectfty_ep::show_text(indication where, std::string_view shown) {
    if (endpoint_)
        module_.master().set_idle_display(*endpoint_, static_cast<uint8_t>(where), shown);
}

static const char* indication_text(uint8_t language, indicated what) {
    switch (what) {
    case indicated::number_only:
        break;
    case indicated::voice_mail:
        return dect_text(language, dect_text_id::voice_mail);
    case indicated::hunt_group_off:
        return dect_text(language, dect_text_id::hunt_group_off);
    }
    return nullptr;
}

void dectfty_ep::indicate(indication where, indicated what) {
    constexpr size_t max_text = 50;
    if (!endpoint_)
        return;
    const text shown = indication_text(module_.master().language_of(*endpoint_), what);
    if (where == indication::status || where == indication::do_not_disturb)
        show_text(where, str::copy_utf8(lib_string("%n >\n%s", user().own.number, shown.view()),
                                        max_text));
    else if (shown)
        show_text(where, shown);
}

void dectfty_ep::clear_indication(indication where) {
    if (endpoint_)
        module_.master().clear_idle_display(*endpoint_, static_cast<uint8_t>(where));
}

} // namespace tarv_os
