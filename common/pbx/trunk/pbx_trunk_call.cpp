#include "common/pbx/trunk/pbx_trunk_call.h"

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/trunk/name_dialling.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/voip/fty_event.h"

namespace tarv_os {
namespace {

constexpr uint32_t auto_hangup_ticks = 100;

const cause_ie* clearing_cause(const event& e) { // null for an event that clears no call
    if (const auto* disc = e.as<sig_event_disc>())
        return &disc->cause;
    const auto* rel = e.as<sig_event_rel>();
    return rel ? &rel->cause : nullptr;
}

// Changes the numbers of those who have diverted or transferred a call.
void number_other_parties(std::vector<event>& facilities, auto change) {
    for (event& each : facilities) {
        if (auto* diversion = each.as<fty_event_diverting_leg2>()) {
            change(diversion->diverting.number);
            change(diversion->original_called.number);
        } else if (auto* transfer = each.as<fty_event_ct_setup>()) {
            change(transfer->transferring);
        }
    }
}

void number_all_parties(packet_list& facilities, auto number_at_line) {
    std::vector<event> all = fty_packets_to_events(facilities);
    bool changed = false;
    const auto change = [&](party_number& number) {
        const party_number at_line = number.digit_count() ? number_at_line(number) : number;
        changed |= at_line != number;
        number = at_line;
    };
    number_other_parties(all, change);
    for (event& each : all)
        if (auto* transfer = each.as<fty_event_ct_complete>())
            change(transfer->redirection.number);
    if (changed)
        facilities = event_to_packet(std::move(all));
}

bool is_from_remote_private_network(const cause_ie& cause) { // Q.850, section 2.2.3
    return (cause.octets[0] & 0x0f) == 5;
}

} // namespace

pbx_trunk_call::pbx_trunk_call(pbx_trunk_user& trunk, int32_t line, bool outgoing)
    : trunk_(trunk), line_(line), outgoing_(outgoing),
      hangup_timer_(trunk.user().pbx(), [this] { leg()->release(); }) {}

void pbx_trunk_call::leg_ended(pbx_connector_api&) {
    hangup_timer_.stop_receiving();
    trunk_.call_ended(line_);
}

// Releases the call if it can't continue without this intercept.
void pbx_trunk_call::trunk_ends() {
    pbx_connector_api& left = *leg();
    const bool disconnected = hangup_timer_.is_pending();
    remove();
    leg_ended(left);
    if (left.setup().held || connect_faked_ || disconnected)
        left.release();
}

// ---- Towards the line

bool pbx_trunk_call::intercept_xmit(event& e) {
    if (const cause_ie* cause = clearing_cause(e)) {
        const bool diverted = !outgoing_ && divert_failure(*cause);
        return !diverted;
    }
    if (config().fake_conn && !outgoing_ && !connected_ && !fake_connect(e))
        return false;

    if (auto* setup = e.as<sig_event_setup>()) {
        setup->cdpn = config().public_to_line(setup->cdpn, trunk_.access_code());
        const party_number caller = setup->cgpn;
        const bool has_own_number = config().out_cgpn.empty();
        setup->cgpn = has_own_number ? number_at_line(caller) : config().extension_to_line(caller);
        number_all_parties(setup->facilities, [&](const party_number& number) {
            return number == caller ? setup->cgpn : number_at_line(number);
        });
    } else if (const auto* info = e.as<sig_event_info>(); info && retry_) {
        retry_->routed.setup.cdpn.append(info->cdpn);
        retry_->routed.setup.sending_complete |= info->sending_complete;
    } else if (e.is<sig_event_alert>()) {
        alerted_ = true;
    } else if (auto* conn = e.as<sig_event_conn>()) {
        conn->cn = number_at_line(conn->cn);
        alerted_ = connected_ = true;
    } else if (auto* carrier = e.as<sig_event_facility>()) {
        number_all_parties(carrier->facilities,
                           [this](const party_number& number) { return number_at_line(number); });
        if (outgoing_)
            present_new_caller(carrier->facilities);
    }
    return connect_faked_ ? follow_fake_connect(e) : true;
}

// After a transfer, the line gets the new caller as it got the first one, or no caller if the
// trunk withholds numbers.
void pbx_trunk_call::present_new_caller(packet_list& facilities) const {
    const bool hides_name = config().no_name || config().restricted;
    std::vector<event> all = fty_packets_to_events(facilities);
    if (!hides_name && !find_facility<fty_event_ct_complete>(all))
        return;
    if (hides_name)
        erase_facilities<fty_event_name_identification>(all);
    for (event& each : all) {
        auto* transfer = each.as<fty_event_ct_complete>();
        if (!transfer)
            continue;
        fty_party& caller = transfer->redirection;
        if (hides_name)
            transfer->redirection_info = {};
        if (config().restricted)
            caller = {}; // H.450.2 can't send a number as withheld
        else if (const party_number chosen = trunk_.number_for_caller(caller.name);
                 chosen && (caller.number || caller.name))
            caller.number = config().extension_to_line(chosen);
    }
    facilities = event_to_packet(std::move(all));
}

// A party of a public line has its own number there, without the access code of the PBX. Everybody
// else is called through this PBX, also a conference room or a user of another office.
party_number pbx_trunk_call::number_at_line(const party_number& number) const {
    if (config().national_number().empty())
        return number;
    const pbx_user& trunk = trunk_.user();
    const pbx_destination party = trunk.pbx().numbers().find(trunk.node(), number);
    const auto* line =
        party ? dynamic_cast<const pbx_trunk_user*>(party.object->pseudo()) : nullptr;
    if (!line || line->config().national_number().empty() || party.rest.empty())
        return config().extension_to_line(number);
    party_number outside = number;
    outside.strip_digits(number.digit_count() - static_cast<int>(party.rest.size()));
    return outside;
}

// Sends the connect without changing the leg's state: for the PBX the call still rings, and may be
// diverted.
bool pbx_trunk_call::fake_connect(event& e) {
    const auto* progress = e.as<sig_event_progress>();
    const auto* proceeding = e.as<sig_event_call_proc>();
    if (!progress && !proceeding)
        return true;
    call_media& media = *sig_media_of(e);
    if (!(progress ? progress->in_band_info : proceeding->in_band_info)) {
        e = sig_event_alert{.media = std::move(media)};
        return true;
    }
    alerted_ = connected_ = connect_faked_ = true;
    media_answered_ = static_cast<bool>(media.channels);
    leg()->send(sig_event_conn{.cn = config().extension_to_line({}), .media = std::move(media)});
    return false;
}

bool pbx_trunk_call::follow_fake_connect(event& e) {
    if (!e.is<sig_event_setup_ack, sig_event_call_proc, sig_event_progress, sig_event_alert,
              sig_event_conn>())
        return true;
    pbx_connector_api& line = *leg();
    connect_faked_ = !e.is<sig_event_conn>();
    if (call_media& media = *sig_media_of(e);
        media.channels && !std::exchange(media_answered_, true))
        line.send(sig_event_channels{.media = std::move(media)});
    if (const std::optional<call_message> message = message_to_endpoint(e))
        line.state().set_call_state(*message);
    return false;
}

// ---- Calls from the line that fail

bool pbx_trunk_call::divert_failure(const cause_ie& cause) {
    if (!leg()->marks().has_media)
        return false;
    if (!alerted_ && cause.is(cause_unallocated_number))
        return divert_once(for_invalid, config().invalid, diversion_reason::unknown);
    if (!alerted_ && cause.is(cause_invalid_number))
        return divert_once(for_incomplete, config().incomplete, diversion_reason::unknown);
    if (is_from_remote_private_network(cause))
        return false;
    if (cause.is(cause_user_busy)) {
        const bool rejected =
            leg()->state().has_seen(call_message::r_alert) && config().rej.is_set();
        return divert_once(for_busy, rejected ? config().rej : config().busy,
                           diversion_reason::unknown);
    }
    // "Subscriber absent" is the PBX's cause for a user without a registered phone, and "channel
    // unavailable" that of the stacks for a phone that was lost a moment ago.
    const bool unanswered = cause.is(cause_no_user_responding) ||
                            cause.is(cause_subscriber_absent) ||
                            cause.is(cause_channel_unavailable) || cause.is(cause_handset_lost);
    return unanswered && divert_once(for_no_resp, config().no_resp, diversion_reason::unknown);
}

bool pbx_trunk_call::divert_request(divert_reason reason) {
    if (reason == divert_reason::incomplete)
        return divert_once(for_incomplete, config().incomplete, diversion_reason::unconditional);
    return !diverted_ &&
           divert_once(for_no_resp, config().no_resp, diversion_reason::unconditional);
}

bool pbx_trunk_call::divert_once(diversion kind, const endpoint_addr& to, uint16_t reason) {
    if (!to.is_set() || diverted_ & kind)
        return false;
    diverted_ |= kind;
    const endpoint_addr& called = leg()->parties().remote;
    return redirect(
        *leg(), trunk_.user(), party_of(to),
        facility_list(fty_event_diverting_leg2{.counter = reason != diversion_reason::unknown,
                                               .reason = reason,
                                               .original_reason = reason,
                                               .diverting = {called.number, called.h323}}));
}

// ---- From the line

void pbx_trunk_call::accept_from_line(sig_event_setup& setup) {
    pbx_connector_api& line = *leg();
    setup.cgpn = config().public_from_line(setup.cgpn, trunk_.user().calling_number().digits());
    line.parties().own.set_number(setup.cgpn);
    number_other_parties(line.setup().facilities, [this](party_number& number) {
        if (number.digit_count())
            trunk_.adapt_connected_number(number);
    });
    if (config().no_resp.is_set() && line.marks().has_media)
        line.setup().facilities.emplace_back(
            fty_event_tarvelonics_pbx_control{.control = pbx_control::divert_on_no_reply});
    if (config().no_name) {
        line.marks().no_name = true;
        erase_facilities<fty_event_name_identification>(line.setup().facilities);
    }

    sig_party called{config().extension_from_line(setup.cdpn), setup.dest_email};
    looped_back_ = trunk_.loops_back(called);
    if (looped_back_)
        called = party_of(config().loopback);
    bool needs_more_digits = false;
    if (!config().num_name.empty() && !called.name) {
        const std::optional<sig_party> meant = dial_name(
            config(), line.pbx().users(), called.number, setup.sending_complete || looped_back_);
        called = meant.value_or(called);
        needs_more_digits = !meant;
    }
    setup.cdpn = called.number;
    setup.dest_email = called.name;
    line.parties().remote.set_number(setup.cdpn);
    line.parties().remote.h323 = setup.dest_email;
    if (needs_more_digits) {
        collected_ = setup.cdpn;
        line.setup().held = std::make_unique<sig_event_setup>(setup);
    }
}

bool pbx_trunk_call::intercept_recv(event& e) {
    if (e.is<sig_event_setup>())
        return !leg()->setup().held;
    if (auto* info = e.as<sig_event_info>(); info && !outgoing_ && !alerted_)
        return add_digits(*info);
    if (e.is<sig_event_conn>()) {
        connected_ = true;
        retry_.reset();
    }
    if (const auto* disc = e.as<sig_event_disc>();
        disc && disc->in_band_info && connected_ && config().auto_hangup)
        hangup_timer_.start(auto_hangup_ticks);
    const cause_ie* cause = clearing_cause(e);
    return !cause || !try_next_device(*cause);
}

bool pbx_trunk_call::add_digits(sig_event_info& info) {
    endpoint_addr& remote = leg()->parties().remote;
    if (leg()->setup().held) {
        collected_.append(std::exchange(info.cdpn, {}));
        const std::optional<sig_party> named =
            dial_name(config(), leg()->pbx().users(), collected_, info.sending_complete);
        if (!named)
            return false;
        looped_back_ = trunk_.loops_back(*named);
        const sig_party called = looped_back_ ? party_of(config().loopback) : *named;
        remote.set_number(called.number);
        remote.h323 = called.name;
        return true;
    }

    party_number dialled = remote.number;
    dialled.append(info.cdpn);
    if (looped_back_ || !trunk_.loops_back({dialled}))
        return true;
    looped_back_ = redirect(*leg(), trunk_.user(), party_of(config().loopback));
    return false;
}

// The caller isn't notified of a gateway that fails while there is another.
bool pbx_trunk_call::try_next_device(const cause_ie& cause) {
    pbx_connector_api& failed = *leg();
    pbx_connector_api* caller = failed.links().calling_leg();
    if (!retry_ || !caller || !cause_in_failure_set(cause, failure_causes::not_the_number))
        return false;
    failed.links().set_calling_leg(nullptr);
    if (!trunk_.call_next_device(*caller, *std::exchange(retry_, {}))) {
        failed.links().set_calling_leg(caller);
        return false;
    }
    failed.release();
    return true;
}

} // namespace tarv_os
