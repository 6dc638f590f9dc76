#include "common/protocol/sip/interface/sip_interface_calls.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

sip_interface_calls::sip_interface_calls(sip_signaling& sig_app) : sig_app_(sig_app) {}

sip_interface_calls::~sip_interface_calls() = default;

void sip_interface_calls::begin() {
    internal_listener_ =
        std::make_unique<sip_call_user>(sig_app_, 0, "INTERNAL_LISTEN", sig_app_.trace);
}

// Deletes the listeners first, so that no listener gets a call that another one gives up.
void sip_interface_calls::end_users() {
    internal_listener_.reset();
    while (sip_call_user* listener = listeners_.first())
        users_.remove(*listener);
    users_.clear();
}

void sip_interface_calls::end_calls() {
    while (sip_call* left = calls_.first()) {
        if (sip_client* client = left->client())
            client->calls.unbind(*left);
        calls_.remove(*left);
    }
}

sip_call& sip_interface_calls::add(std::unique_ptr<sip_call> call) {
    return calls_.put_tail(std::move(call));
}

void sip_interface_calls::remove(sip_call& ended) {
    calls_.remove(ended);
}

call& sip_interface_calls::create_user(uint32_t call_flags, const char* name, bool traced) {
    return users_.put_tail(std::make_unique<sip_call_user>(sig_app_, call_flags, name, traced));
}

void sip_interface_calls::close_user(serial* closing) {
    if (sip_call_user* user = alive_as<sip_call_user>(closing))
        users_.remove(*user);
}

void sip_interface_calls::listen(sip_call_user& user) {
    listeners_.put_tail(user);
}

// False also for control calls, and for calls without an endpoint.
static bool is_call_elsewhere(const sip_call& call, const std::optional<ip_addr>& addr) {
    return !call.is_control() && call.client() && call.client()->remote().addr != addr;
}

// Begins with the newest call, because there may be thousands of old ones at a server that is down.
bool sip_interface_calls::busy(const std::optional<ip_addr>& except) const {
    const sip_call* call = calls_.last();
    while (call && !is_call_elsewhere(*call, except))
        call = calls_.previous(*call);
    return call;
}

void sip_interface_calls::verify_sessions(const ip_addr& except) {
    for (sip_call& call : calls_)
        if (is_call_elsewhere(call, except))
            call.verify_session();
}

void sip_interface_calls::lookup_ended(str::view host, dns_result result) {
    constexpr uint32_t alarm_dns_not_working = 0x7000b;
    const bool broken = result == dns_result::local_error;
    if (std::exchange(dns_alarm_, broken) == broken)
        return;
    if (!broken)
        return sig_app_.provider.clear_alarm(sig_app_, alarm_dns_not_working);
    sig_app_.provider.raise_alarm(sig_app_, alarm_dns_not_working, "DNS not working",
                                  lib_string("<dns if='%s.%u' name='%s' result='%s' />",
                                             str::xml_escape(sig_app_.name()), sig_app_.level(),
                                             str::xml_escape(host), dns_result_name(result)));
}

} // namespace tarv_os
