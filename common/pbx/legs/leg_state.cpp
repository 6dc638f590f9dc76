#include "common/pbx/legs/leg_state.h"

#include "common/lib/enum_words.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_owner.h"
#include "common/pbx/legs/pbx_intercept.h"
#include "common/voip/fty/fty_busy.h"
#include "common/voip/signaling.h"

namespace tarv_os {

namespace {

struct message_kind {
    const event_type* type;
    const char* received; // name of the message when the endpoint receives it
    const char* transmitted;
    call_state state;
};

// Indexed by call_message.
constexpr message_kind message_kinds[] = {
    {&sig_event_setup::type, "r-setup", "x-setup", call_state::calling},
    {&sig_event_setup_ack::type, "r-setup-ack", "x-setup-ack", call_state::incomplete},
    {&sig_event_call_proc::type, "r-call-proc", "x-call-proc", call_state::complete},
    {&sig_event_alert::type, "r-alert", "x-alert", call_state::alerting},
    {&sig_event_conn::type, "r-conn", "x-conn", call_state::connected},
    {&sig_event_disc::type, "r-disc", "x-disc", call_state::disconnect_sent},
    {&sig_event_rel::type, "r-rel", "x-rel", call_state::disconnect_sent},
    {&sig_event_info::type, "r-info", "x-info", call_state::idle},
};

bool is_from_endpoint(call_message message) {
    return message >= call_message::x_setup;
}

const message_kind& kind_of(call_message message) {
    return message_kinds[static_cast<size_t>(message) % std::size(message_kinds)];
}

std::optional<call_message> message_of(const event& e, call_message first) {
    const auto kind = std::ranges::find(message_kinds, e.type(), &message_kind::type);
    if (kind == std::end(message_kinds))
        return std::nullopt;
    return static_cast<call_message>(static_cast<int>(first) + (kind - message_kinds));
}

} // namespace

const char* call_message_name(call_message message) {
    return is_from_endpoint(message) ? kind_of(message).transmitted : kind_of(message).received;
}

std::optional<call_message> message_to_endpoint(const event& e) {
    return message_of(e, call_message::r_setup);
}

std::optional<call_message> message_from_endpoint(const event& e) {
    return message_of(e, call_message::x_setup);
}

call_state state_after(call_message message) {
    const call_state state = kind_of(message).state;
    return state == call_state::disconnect_sent && is_from_endpoint(message)
               ? call_state::disconnect_received
               : state;
}

const char* leg_state::name() const {
    static constexpr enum_words<call_state> names{
        "-",         "Calling",       "Incomplete",    "Complete", "Alerting",
        "Connected", "Disconnecting", "Disconnecting", "Parked"};
    return names[code_];
}

uint16_t leg_state::word() const {
    return static_cast<uint16_t>(code_) | (to_endpoint() ? call_flag::to_endpoint : 0);
}

bool leg_state::was_connected() const {
    return has_seen(call_message::r_conn) || has_seen(call_message::x_conn);
}

// For disconnects, applications expect the names of the two directions swapped.
call_message leg_state::message_of_state() const {
    using enum call_message;
    constexpr call_message of_called[] = {r_setup, r_setup, x_setup_ack, x_call_proc, x_alert,
                                          x_conn,  x_disc,  r_disc,      r_conn};
    constexpr call_message of_calling[] = {r_setup, x_setup, r_setup_ack, r_call_proc, r_alert,
                                           r_conn,  x_disc,  r_disc,      r_conn};
    static_assert(std::size(of_called) == enum_size<call_state>());
    static_assert(std::size(of_calling) == enum_size<call_state>());
    return (to_endpoint() ? of_called : of_calling)[static_cast<size_t>(code_)];
}

// ---- Changes

static cause_ie cause_in(const event& e) {
    if (const auto* disc = e.as<sig_event_disc>())
        return disc->cause;
    const auto* rel = e.as<sig_event_rel>();
    return rel ? rel->cause : cause_ie();
}

static bool announces_waiting_call(const event& e) {
    const auto* alert = e.as<sig_event_alert>();
    return alert && find_facility<fty_event_call_waiting>(fty_packets_to_events(alert->facilities));
}

void leg_state::update(const event& e, std::optional<call_message> message) {
    if (cause_.empty())
        cause_ = cause_in(e);
    if (message == call_message::r_alert && announces_waiting_call(e))
        change_flag(call_flag::waiting, true);
    if (message && !e.is<sig_event_info>())
        set_call_state(*message);
}

void leg_state::set_call_state(call_message message) {
    seen_ |= 1u << static_cast<int>(message);
    code_ = state_after(message);
    if (message == call_message::r_conn)
        change_flag(call_flag::waiting, false);
    owner_.count(message);
    report(call_message_name(message));
}

void leg_state::report(const char* text, bool repeat) {
    intercepts_.notify(&pbx_intercept::new_state, call_flags(), text, repeat);
}

void leg_state::report_new_party() {
    note_new_party();
    report("r-ct");
}

void leg_state::repeat() {
    report(call_message_name(message_of_state()), true);
}

void leg_state::set_flag(uint16_t flag, bool on) {
    if (has(flag) == on)
        return;
    change_flag(flag, on);
    report();
}

void leg_state::set_parked() {
    code_ = call_state::parked;
    report();
}

} // namespace tarv_os
