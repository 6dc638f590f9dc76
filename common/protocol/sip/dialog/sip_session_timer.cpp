#include "common/protocol/sip/dialog/sip_session_timer.h"

#include "common/protocol/sip/message/sip_headers_dialog.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/provider/sip_settings.h"

namespace tarv_os {

constexpr uint32_t least_session_interval = 30;

static uint32_t counting_interval(uint32_t asked) {
    return asked ? std::clamp(asked, least_session_interval, sip_max_interval) : 0;
}

static uint32_t minimum_interval(const SIPMessage& message) { // 0 if the peer names none
    return sip_parse_number(message.header(sip_header::min_se)).value_or(0);
}

sip_session_timer::sip_session_timer(serial& owner, context_t context, uint32_t interval)
    : timer_(owner, context), interval_(std::min(interval, sip_max_interval)) {}

// Determines the session interval of a received call (RFC 4028, section 9). If the peer asks for no
// interval, ours applies, but not below the peer's minimum: the peer would refuse each refresh.
void sip_session_timer::read_invite(const SIPMessage& invite, bool peer_can_refresh) {
    const SIP_Session_Expires asked(invite);
    if (asked.interval)
        interval_ = counting_interval(asked.interval);
    else if (interval_)
        interval_ = std::clamp(minimum_interval(invite), interval_, sip_max_interval);
    refreshes_here_ = asked.refresher.empty() ? !asked.interval || !peer_can_refresh
                                              : str::equal_nocase(asked.refresher, "uas");
}

void sip_session_timer::read_replacing_invite(const SIPMessage& invite) {
    interval_ = counting_interval(SIP_Session_Expires(invite).interval);
}

// A peer that names no interval doesn't refresh the session, and expects no refresh (RFC 4028,
// section 7.2).
void sip_session_timer::read_connect(const SIPMessage& ok) {
    const SIP_Session_Expires expires(ok);
    if (expires.interval < least_session_interval) {
        interval_ = 0;
        return;
    }
    refreshes_here_ = str::equal_nocase(expires.refresher, "uac");
    const bool refreshed = refreshes_here_ || str::equal_nocase(expires.refresher, "uas");
    interval_ = refreshed ? counting_interval(expires.interval) : 0;
    start();
}

void sip_session_timer::read_modification(const SIPMessage& request) {
    if (!timer_.running())
        return;
    if (const SIP_Session_Expires asked(request); asked.interval >= least_session_interval)
        interval_ = counting_interval(asked.interval);
    start();
}

bool sip_session_timer::read_refusal(const SIPMessage& response) {
    constexpr unsigned most_intervals = 5; // some peers accept no interval
    const uint32_t least = minimum_interval(response);
    if (!least || least > sip_max_interval || refused_intervals_ == most_intervals)
        return false;
    ++refused_intervals_;
    interval_ = least;
    return true;
}

void sip_session_timer::take_over() {
    if (interval_ && !std::exchange(refreshes_here_, true))
        start();
}

void sip_session_timer::expire_soon() {
    constexpr uint32_t ticks = 4 * ticks_per_second; // time for the sender of a BYE to authenticate
    if (!std::exchange(expires_early_, true))
        timer_.start(ticks);
}

void sip_session_timer::restart() {
    if (interval_)
        start();
}

void sip_session_timer::start() {
    constexpr uint32_t grace_ticks = 2 * ticks_per_second;
    expires_early_ = false;
    if (!interval_)
        return timer_.stop();
    const uint32_t ticks = interval_ * ticks_per_second;
    timer_.start(refreshes_here_ ? ticks / 2 : ticks + grace_ticks);
}

} // namespace tarv_os
