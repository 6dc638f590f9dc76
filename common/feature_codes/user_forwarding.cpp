#include "common/feature_codes/user_forwarding.h"

#include "common/lib/enum_words.h"
#include "common/lib/str.h"
#include "common/voip/fty_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

constexpr enum_words<forwarding> stored_items{"cfu", "cfb", "cfnr"};

bool user_forwarding::marks_dial_tone() const {
    return is_on(forwarding::unconditional) || is_on(forwarding::busy) || group_not_forwarded_;
}

void user_forwarding::change(forwarding when, bool on) {
    if (is_on(when) != on)
        on ? user_.phone.forwarding_on() : user_.phone.forwarding_off();
    on_[static_cast<size_t>(when)] = on;
}

void user_forwarding::show_forwarding(const party_number& target) {
    const auto shown = [](const party_number& number) {
        constexpr uint8_t international_or_e164 = 0x11;
        const bool plus = number.digit_count() && number.octet3() & international_or_e164;
        return lib_string("%s%s", plus ? "+" : "", number.digits());
    };
    user_.phone.show_text(indication::forwarding, shown(user_.own.number) + " >" + shown(target));
}

// ---- By the phone

std::string user_forwarding::target(forwarding when) const {
    return user_.phone.get_feature(stored_items[when]).value_or("");
}

void user_forwarding::sync_forwarding() {
    using enum forwarding;
    if (user_.forwards_locally) {
        const std::optional<std::string> always =
            user_.phone.get_feature(stored_items[unconditional]);
        change(unconditional, always.has_value());
        for (const forwarding when : {busy, no_reply})
            change(when, user_.phone.has_feature(stored_items[when]));
        if (always)
            show_forwarding({party_number::unknown, *always});
    }
    user_.phone.check_interception();
}

bool user_forwarding::set(forwarding when, const std::string& number) {
    constexpr size_t max_number = 31;
    const std::string_view own = user_.own.number.digits();
    const bool to_himself = !own.empty() && (own.starts_with(number) || number.starts_with(own));
    if (to_himself || number.size() > max_number || str::contains(number, ","))
        return false;
    if (!user_.phone.set_feature(stored_items[when], number))
        return false;
    change(when, true);
    if (when == forwarding::unconditional)
        show_forwarding({party_number::unknown, number});
    return true;
}

void user_forwarding::end(forwarding when) {
    user_.phone.remove_feature(stored_items[when]);
    change(when, false);
    if (when == forwarding::unconditional)
        user_.phone.clear_indication(indication::forwarding);
}

void user_forwarding::end_all() {
    for (const forwarding when : all_forwardings)
        change(when, false);
    user_.phone.clear_indication(indication::forwarding);
}

void user_forwarding::write_xml(xml_io& xml, xml_io::index element) const {
    for (const forwarding when : all_forwardings) {
        if (!is_on(when))
            continue;
        const std::string number = user_.forwards_locally ? target(when) : "!";
        if (!number.empty())
            xml.add_attrib(element, stored_items[when], number);
    }
}

// ---- By the network

void user_forwarding::ask_for(dtmffty_call& asking, event change, const party_number& target) {
    user_.phone.create_call().send_request(
        {.label = change.is<fty_event_diversion_activate>() ? "CF-ACTIVATE" : "CF-DEACTIVATE",
         .why = dtmffty_call::purpose::forwarding_change,
         .asking = &asking,
         .setup = user_.own_setup(),
         .facilities = event_list(std::move(change)),
         .on_answer = feature_request::on_results(
             [this, target](dtmffty_call& request, const std::vector<event>& results) {
                 cf_results(request, results, target);
             })});
}

void user_forwarding::cf_activate(dtmffty_call& asking, forwarding when,
                                  const std::string& number) {
    const party_number target(party_number::unknown, number);
    const fty_party own = user_.own_party();
    ask_for(asking, fty_event_diversion_activate{static_cast<uint16_t>(when), target, own, own},
            target);
}

void user_forwarding::cf_deactivate(dtmffty_call& asking, forwarding when) {
    const fty_party own = user_.own_party();
    ask_for(asking, fty_event_diversion_deactivate{static_cast<uint16_t>(when), own, own});
}

void user_forwarding::forward_group(dtmffty_call& asking, bool on) {
    const fty_party own = user_.own_party();
    ask_for(asking,
            on ? event(fty_event_diversion_activate{
                     .diverted_to = own, .served = group(), .activating = own})
               : event(fty_event_diversion_deactivate{.served = group(), .deactivating = own}));
}

void user_forwarding::cf_interrogate() {
    using enum feature;
    if (std::ranges::all_of(std::array{cfu, cfnr, cfb},
                            [this](feature each) { return user_.cfg.code(each) == "."; }))
        return;
    const fty_party own = user_.own_party();
    std::vector<event> questions;
    for (const forwarding when : all_forwardings)
        questions.push_back(fty_event_diversion_interrogate{static_cast<uint16_t>(when), own, own});
    if (user_.settings.group)
        questions.push_back(
            fty_event_diversion_interrogate{.served = group(), .interrogating = own});
    group_not_forwarded_ = false;
    user_.phone.create_call().send_request(
        {.label = "CF-INTERROGATE",
         .setup = user_.own_setup(),
         .facilities = std::move(questions),
         .on_answer = feature_request::on_results(
             [this](dtmffty_call& request, const std::vector<event>& results) {
                 on_ = {}; // the results include all active forwardings
                 group_not_forwarded_ |= static_cast<bool>(user_.settings.group);
                 cf_results(request, results, {});
             })});
}

void user_forwarding::cf_results(dtmffty_call& request, const std::vector<event>& results,
                                 const party_number& target) {
    const auto store = [this](uint16_t procedure, bool on, const party_number& to) {
        if (procedure < on_.size())
            on_[procedure] = on;
        if (procedure == diversion_procedure::unconditional)
            on ? show_forwarding(to) : user_.phone.clear_indication(indication::forwarding);
    };
    for (const event& result : results) {
        if (const auto* on = result.as<fty_event_diversion_activate_result>(); on && !on->error) {
            request.confirm_to_partner();
            store(on->procedure, true, target);
        }
        if (const auto* off = result.as<fty_event_diversion_deactivate_result>();
            off && !off->error) {
            request.confirm_to_partner();
            store(off->procedure, false, {});
        }
        const auto* answer = result.as<fty_event_diversion_interrogate_result>();
        if (answer && !answer->error && !answer->entries.empty()) {
            const auto& entry = answer->entries.front();
            if (answer->procedure == diversion_procedure::unconditional && user_.settings.group &&
                entry.served.name == group().name)
                group_not_forwarded_ = false;
            else
                store(answer->procedure, true, entry.diverted_to.number);
        }
        if (answer && !is_on(forwarding::unconditional))
            user_.phone.clear_indication(indication::forwarding);
    }
}

} // namespace tarv_os
