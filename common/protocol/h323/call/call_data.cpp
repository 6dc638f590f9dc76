#include "common/protocol/h323/call/call_data.h"

namespace tarv_os {

constexpr size_t max_collected = 31; // octets of a number, or of keypad digits

void call_data::read_setup(const sig_event_setup& setup) {
    call_id = setup.call_id.value_or(call_id);
    conference_id = setup.conf_id.value_or(conference_id);
    has_media = setup.media.channel != 0;
    calling = setup.cgpn;
    called = setup.cdpn;
    calling_name = setup.source_email;
    called_name = setup.dest_email;
    signal = setup.signal;
}

void call_data::add_called_digits(const party_number& digits) {
    if (!digits.digit_count())
        return;
    called.append(digits);
    if (called.view().size() > max_collected)
        called = party_number(called.view().first(max_collected));
}

void call_data::collect_digits(sig_event_info& info) {
    digits_added |= info.cdpn.digit_count() || !info.keypad.empty();
    add_called_digits(std::exchange(info.cdpn, {}));
    if (const octets keys = std::exchange(info.keypad, {}); !keys.empty())
        keypad.append(keys.data(), std::min(keys.size(), max_collected - keypad.size()));
    if (!info.signal.empty())
        signal = info.signal;
}

void call_data::set_cause(uint8_t value) {
    if (release.cause.empty())
        release.cause = own_cause(value);
}

// Does nothing if the event has another type.
template <class E>
static void read_contents(const event& any, call_contents& to, std::optional<q931_type> qsig) {
    const E* e = any.as<E>();
    if (!e)
        return;
    to.qsig = qsig;
    if constexpr (requires { e->cause; })
        to.cause = e->cause;
    if constexpr (requires { e->facilities; })
        to.facilities = e->facilities;
    if constexpr (requires { e->notify; })
        to.notify = e->notify;
    if constexpr (requires { e->progress; })
        to.progress = e->progress;
    if constexpr (requires { e->in_band_info; })
        to.in_band_info = e->in_band_info;
    if constexpr (requires { e->display; })
        to.display = e->display;
    if constexpr (requires { e->signal; })
        to.signal = e->signal;
    if constexpr (requires { e->extra_ie; })
        to.extra_ie = e->extra_ie;
    if constexpr (requires { e->user_user; })
        to.user_user = e->user_user;
    if constexpr (requires { e->url; })
        to.url = e->url;
    if constexpr (requires { e->conf_id; })
        to.conference_id = e->conf_id;
    if constexpr (requires { e->media; })
        to.media = e->media;
}

call_contents call_contents::of(const event& e) {
    call_contents c;
    read_contents<sig_event_setup>(e, c, q931_type::setup);
    read_contents<sig_event_setup_ack>(e, c, q931_type::setup_acknowledge);
    read_contents<sig_event_call_proc>(e, c, q931_type::call_proceeding);
    read_contents<sig_event_progress>(e, c, q931_type::progress);
    read_contents<sig_event_alert>(e, c, q931_type::alerting);
    read_contents<sig_event_conn>(e, c, q931_type::connect);
    read_contents<sig_event_disc>(e, c, q931_type::disconnect);
    read_contents<sig_event_rel>(e, c, q931_type::release);
    read_contents<sig_event_facility>(e, c, q931_type::facility);
    read_contents<sig_event_info>(e, c, {});
    read_contents<sig_event_user_info>(e, c, {});
    read_contents<sig_event_channels>(e, c, {});
    return c;
}

bool announces_in_band_info(const packet& progress) {
    const std::string pairs = progress.str();
    for (size_t i = 1; i < pairs.size(); i += 2)
        if (pairs[i] == '\x81' || pairs[i] == '\x88')
            return true;
    return false;
}

} // namespace tarv_os
