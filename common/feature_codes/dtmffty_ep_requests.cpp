// Running a code that was dialled, and the requests that the network gets for it.
#include "common/feature_codes/dtmffty_ep.h"
#include "common/lib/str.h"
#include "common/voip/fty_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

constexpr uint32_t no_park_position = UINT32_MAX;

static uint32_t park_position_of(const feature_match& code) {
    const char digit = code.parameter(0)[0];
    return str::is_digit(digit) ? digit - '0' : no_park_position;
}

static party_number number_parameter(const feature_match& code, size_t n) {
    constexpr size_t max_digits = 30;
    return {party_number::unknown, code.parameter(n).substr(0, max_digits)};
}

// The keys 0 to 9, * and # choose the first twelve.
static std::string chosen_entry(const std::string& list, char key) {
    const size_t place = std::string_view("0123456789*#").find(key);
    const size_t index = place == std::string_view::npos ? 0 : place;
    const auto entries = comma_items(list);
    return std::string(index < entries.size() ? entries[index] : "");
}

bool dtmffty_ep::execute(dtmffty_call& call, const party_number& dialled) {
    constexpr size_t max_digits = 63;
    const auto code = cfg_.match(dialled.digits().substr(0, max_digits));
    if (!code || code->incomplete)
        return code.has_value();
    if (has_feature("lock") && code->which != feature::lock && code->which != feature::lock0) {
        call.to_user(sig_event_rel{});
        return false;
    }
    call.to_user(sig_event_setup_ack{.media = {.command = channels_command::select}});
    run(call, *code);
    return code->which != feature::mwi0; // that call goes on to the mailbox
}

void dtmffty_ep::answer(dtmffty_call& call, bool done) {
    call.disconnect_user(cause_ie::of(cause_normal),
                         done ? feature_signal::confirm : feature_signal::reorder);
}

void dtmffty_ep::run(dtmffty_call& call, const feature_match& code) {
    using enum feature;
    using enum forwarding;
    const feature which = code.which;
    switch (which) {
    case cfu:
    case cfu0:
        return change_forwarding(call, code, unconditional, which == cfu);
    case cfb:
    case cfb0:
        return change_forwarding(call, code, busy, which == cfb);
    case cfnr:
    case cfnr0:
        return change_forwarding(call, code, no_reply, which == cfnr);
    case clr:
        if (!local_forwarding_)
            for (const forwarding when : {unconditional, busy, no_reply})
                cf_deactivate(call, when, own_party());
        [[fallthrough]];
        // clang-format off
    case pin: case lock: case lock0: case dnd: case dnd0: case dnd_int: case dnd_int0: case dnd_ext:
    case dnd_ext0: case cw: case cw0: case feature::logout: case clir: case clir0:
        // clang-format on
        return answer(call, local_feature(code));
    case pick_grp:
        return pickup(call, {.name = ucs2_text(u"*")}, no_park_position);
    case pick_dir:
        return pickup(call, {number_parameter(code, 0)}, no_park_position);
    case feature::park:
    case park_to:
        return park_other_call(call, code);
    case park0:
        return pickup(call, own_, park_position_of(code));
    case park_to0:
        return pickup(call, {number_parameter(code, 1)}, park_position_of(code));
    case grp:
    case grp0:
        if (!settings.group)
            return answer(call, false);
        if (which == grp0)
            return cf_deactivate(call, unconditional, group_party());
        return request(call, purpose::forwarding_change,
                       fty_event_diversion_activate{0, own_party(), group_party(), own_party()},
                       "CF-ACTIVATE");
    case cc0:
        return answer(call, cc_cancel());
    case mwi0:
        return count_messages(0);
    case nclir:
    case nclir0:
        hides_next_call_ = which == nclir;
        return answer(call, true);
    case suri:
    case suria:
        return service_uri(call, code);
    case ic:
        return intercept(call, code.parameter(0));
    case ic0:
        return intercept(call, std::nullopt);
    case softkey:
        if (!code.parameters.empty())
            answer(call, softkey_event(code));
        return;
    case cc:
        return;
    }
}

// ---- What all requests share

sig_event_setup dtmffty_ep::own_setup() const {
    return {.cdpn = own_.number, .sending_complete = true, .dest_email = own_.name};
}

fty_party dtmffty_ep::own_party() const {
    return {own_.number, own_.name};
}

fty_party dtmffty_ep::group_party() const {
    return {{}, ucs2_text::from_utf8(settings.group)};
}

void dtmffty_ep::send_request(dtmffty_call& made, purpose why, sig_event_setup setup,
                              const std::vector<event>& facilities, const char* label) {
    made.state_ = why;
    made.network_setup(setup, facilities, label);
    made.to_network(std::move(setup));
}

void dtmffty_ep::request(dtmffty_call& call, purpose why, event facility, const char* label,
                         party_number target) {
    dtmffty_call& made = create_call();
    made.target_ = std::move(target);
    made.link(call);
    send_request(made, why, own_setup(), event_list(std::move(facility)), label);
}

// ---- Forwarding in the network

void dtmffty_ep::change_forwarding(dtmffty_call& call, const feature_match& code, forwarding when,
                                   bool on) {
    if (local_forwarding_)
        return answer(call, local_feature(code));
    if (!on)
        return cf_deactivate(call, when, own_party());
    const party_number target(party_number::unknown, code.parameter(0));
    request(
        call, purpose::forwarding_change,
        fty_event_diversion_activate{static_cast<uint16_t>(when), target, own_party(), own_party()},
        "CF-ACTIVATE", target);
}

void dtmffty_ep::cf_deactivate(dtmffty_call& call, forwarding when, const fty_party& served) {
    request(call, purpose::forwarding_change,
            fty_event_diversion_deactivate{static_cast<uint16_t>(when), served, own_party()},
            "CF-DEACTIVATE");
}

void dtmffty_ep::cf_interrogate() {
    if (cfg_.code(feature::cfu) == "." && cfg_.code(feature::cfnr) == "." &&
        cfg_.code(feature::cfb) == ".")
        return;
    std::vector<event> questions;
    for (uint16_t procedure = 0; procedure < forwarded_.size(); ++procedure)
        questions.push_back(fty_event_diversion_interrogate{procedure, own_party(), own_party()});
    if (settings.group)
        questions.push_back(fty_event_diversion_interrogate{0, group_party(), own_party()});
    group_flag_ = false;
    send_request(create_call(), purpose::forwarding_query, own_setup(), questions,
                 "CF-INTERROGATE");
}

// Only an interrogation tells of all three forwardings.
void dtmffty_ep::cf_results(dtmffty_call& call, const std::vector<event>& results) {
    if (call.state_ == purpose::forwarding_query) {
        forwarded_ = {};
        group_flag_ |= static_cast<bool>(settings.group);
    }
    const auto take = [&](uint16_t procedure, bool on, const party_number& target) {
        if (procedure < forwarded_.size())
            forwarded_[procedure] = on;
        if (procedure == 0)
            on ? show_forwarding(target) : clear_indication(indication::forwarding);
    };
    const auto confirm = [&] {
        if (dtmffty_call* asking = call.partner_) {
            asking->result_told_ = true;
            answer(*asking, true);
        }
    };
    for (const event& result : results) {
        if (const auto* on = result.as<fty_event_diversion_activate_result>(); on && !on->error) {
            confirm();
            take(on->procedure, true, call.target_);
        }
        if (const auto* off = result.as<fty_event_diversion_deactivate_result>();
            off && !off->error) {
            confirm();
            take(off->procedure, false, {});
        }
        const auto* told = result.as<fty_event_diversion_interrogate_result>();
        if (told && !told->error && !told->entries.empty()) {
            const auto& entry = told->entries.front();
            if (told->procedure == 0 && settings.group && entry.served.name == group_party().name)
                group_flag_ = false;
            else
                take(told->procedure, true, entry.diverted_to.number);
        }
        if (told && !forwarded(forwarding::unconditional))
            clear_indication(indication::forwarding);
    }
}

// ---- Waiting messages

void dtmffty_ep::interrogate_mwi() {
    const unsigned mode = cfg_.mwi_mode();
    if (mode < 1 || mode > 4)
        return;
    const party_number centre =
        mode % 2 ? party_number::from_text(cfg_.mwi_interrogate()) : own_.number;
    sig_event_setup setup = own_setup();
    setup.cgpn = own_.number;
    setup.source_email = own_.name;
    setup.cdpn = centre;
    send_request(create_call(), purpose::mwi_query, std::move(setup),
                 event_list(fty_event_mwi_interrogate{own_, {centre}}), "MWI-INTERROGATE");
}

void dtmffty_ep::mwi_results(const std::vector<event>& results) {
    for (const event& result : results) {
        if (const auto* told = result.as<fty_event_mwi_interrogate_result>()) {
            size_t waiting = 0;
            for (const fty_event_mwi_activate& box : told->messages)
                waiting += box.number;
            count_messages(static_cast<uint8_t>(std::min<size_t>(waiting, UINT8_MAX)));
        }
    }
}

// ---- Pickup and park

void dtmffty_ep::pickup(dtmffty_call& call, sig_party at, uint32_t position) {
    request(call, purpose::pickup,
            fty_event_cp_pick_req{
                .picking_up = own_, .retrieve_address = std::move(at), .park_position = position},
            "PICK-REQ");
}

void dtmffty_ep::park_other_call(dtmffty_call& call, const feature_match& code) {
    dtmffty_call* other = calls_.last();
    while (other && (other == &call || other->state_ != purpose::ordinary || other->partner_))
        other = calls_.previous(*other);
    if (!other)
        return;
    event asked = fty_event_cisco_remotecc_request{remotecc_facility::soft_key, "Park"};
    if (!cfg_.remotecc())
        asked = fty_event_cp_park{.parking = own_,
                                  .parked_to = code.which == feature::park_to
                                                   ? sig_party{number_parameter(code, 1)}
                                                   : own_,
                                  .park_position = park_position_of(code)};
    other->link(call);
    other->state_ = purpose::being_parked;
    other->to_network(
        sig_event_facility{other->encode_network_facility(event_list(std::move(asked)))});
}

// ---- Other services

void dtmffty_ep::intercept(dtmffty_call& call, const std::optional<std::string>& argument) {
    dtmffty_call& made = create_call();
    made.state_ = purpose::interception;
    made.link(call);
    const cause_ie refusal = made.interception(own_.number, argument);
    if (refusal.empty())
        return;
    call.disconnect_user(refusal, feature_signal::reorder);
    made.end();
}

void dtmffty_ep::service_uri(dtmffty_call& call, const feature_match& code) {
    constexpr size_t max_name = 128;
    std::string uri =
        code.parameters.empty() ? "" : chosen_entry(cfg_.service_uris(), code.parameter(0)[0]);
    if (uri.empty())
        return;
    if (code.which == feature::suria)
        uri += "-" + code.parameter(1);
    call_media offer = std::exchange(call.offer_, {});
    offer.command = channels_command::proposal;
    offer.channel = -1;
    dtmffty_call& made = create_call();
    send_request(made, purpose::service_uri,
                 {.sending_complete = true,
                  .dest_email = ucs2_text::from_utf8(uri, max_name),
                  .media = std::move(offer)},
                 {}, "SERVICE-URI");
    call.state_ = purpose::service_uri;
    call.to_network(sig_event_rel{});
    if (!made.retired() && !call.retired())
        made.join(call);
}

bool dtmffty_ep::softkey_event(const feature_match& code) {
    const std::string key = chosen_entry(cfg_.softkeys(), code.parameter(0)[0]);
    if (!cfg_.remotecc() || key.empty())
        return false;
    sig_event_setup setup = own_setup();
    setup.dest_email = {};
    send_request(create_call(), purpose::softkey, std::move(setup),
                 event_list(fty_event_cisco_remotecc_request{remotecc_facility::soft_key, key}),
                 "SOFTKEY-EVENT");
    return true;
}

} // namespace tarv_os
