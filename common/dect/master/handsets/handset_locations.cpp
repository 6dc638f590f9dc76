#include "common/dect/master/handsets/handset_locations.h"

#include "common/dect/master/call/master_call_table.h"
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/idle_displays.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/lib/str.h"
#include "common/os/callback_timer.h"

namespace tarv_os {

constexpr uint32_t update_guard = 500;

// The move of a handset that has appeared at a new radio while the old radio hasn't released it
// yet.
class dectmaster_location_upd {
public:
    MEM_CLASS(dectmaster_location_upd, "dectmaster_location_upd")
    dectmaster_location_upd(serial& master, context_t radio, std::function<void()> expired)
        : radio(radio), guard_(master, std::move(expired), update_guard) {}

    const context_t radio; // the new radio

private:
    callback_timer guard_;
};

handset_locations::handset_locations(master_context& master) : master_(master) {}

handset_locations::~handset_locations() = default;

// ---- Table of locations

const handset_locations::known_handset& handset_locations::find(std::string_view ipei) const {
    static const known_handset unknown;
    const auto found = handsets_.find(ipei);
    return found == handsets_.end() ? unknown : found->second;
}

const std::vector<context_t>& handset_locations::radios_of(std::string_view ipei) const {
    return find(ipei).radios;
}

const handset_features& handset_locations::features_of(std::string_view ipei) const {
    return find(ipei).features;
}

uint8_t handset_locations::language_of(std::string_view ipei) const {
    const uint8_t own = features_of(ipei).language;
    return own == dect_unknown ? static_cast<uint8_t>(master_.users.settings().default_language())
                               : own;
}

void handset_locations::add(const std::string& ipei, context_t radio, place at) {
    std::vector<context_t>& all = handsets_[ipei].radios;
    all.insert(at == place::first ? all.begin() : all.end(), radio);
    at_radio_[radio].insert(ipei);
}

bool handset_locations::remove(const std::string& ipei, context_t radio) {
    if (const auto there = at_radio_.find(radio); there != at_radio_.end())
        there->second.erase(ipei);
    return std::erase(handsets_[ipei].radios, radio);
}

void handset_locations::forget(const std::string& ipei) {
    for (const context_t radio : radios_of(ipei))
        at_radio_[radio].erase(ipei);
    handsets_.erase(ipei);
    moves_.erase(ipei);
}

void handset_locations::cancel(const std::string& ipei, const char* error) {
    for (const context_t radio : radios_of(ipei))
        if (const dectmaster_reg* there = master_.radios.find_handle(radio))
            master_.radios.send(*there, location_cancel{.ipei = ipei, .error = error});
}

void handset_locations::refresh(dectmaster_ep& endpoint, dectmaster_reg& radio) {
    const bool was_there = remove(endpoint.ipei(), radio.handle());
    add(endpoint.ipei(), radio.handle());
    if (!was_there)
        endpoint.monitors().notify(&dectmaster_ep_monitor::location_changed);
}

void handset_locations::unregister_unless_forwarded(dectmaster_ep& endpoint) {
    if (radios_of(endpoint.ipei()).empty() && !endpoint.cf_counter())
        endpoint.unregister();
}

// ---- Reports from radios

void handset_locations::reported(dectmaster_reg& radio, const handset_location& where) {
    switch (where.step) {
    case location_step::update:
        return update(radio, where, repeated::no);
    case location_step::registration:
        return register_at(radio, where);
    case location_step::complete:
        return complete(radio, where);
    }
}

static void update_if_known(uint8_t& known, uint8_t received) {
    if (received != dect_unknown)
        known = received;
}

static text make_of(const handset_location& where) {
    constexpr size_t longest_product = 31, longest_version = 16;
    if (!where.oem.empty() || where.product_id.empty())
        return where.oem;
    std::string make = str::copy_utf8(where.product_id, longest_product);
    if (!where.sw_version.empty())
        make += " / " + str::copy_utf8(where.sw_version, longest_version);
    return make;
}

void handset_locations::store_features(dectmaster_ep& endpoint, const handset_location& where) {
    handset_features& features = handsets_[endpoint.ipei()].features;
    update_if_known(features.language, where.language);
    update_if_known(features.char_coding, where.char_coding);
    features.product_id = where.product_id;
    features.sw_version = where.sw_version;
    features.oem = make_of(where);

    // When registering over SIP, devices of this maker send the handset's product as SIP User-Agent
    // instead of their own.
    voip_provider* const provider = master_.neighbours.trunks;
    signaling* const stack = endpoint.pbx().stack();
    if (stack && provider && master_.options.uses_sip() &&
        str::view(kernel::get_manufacturer()) == "Surmo")
        provider->set_user_agent(
            *stack, master_.options.ipdect_user_agent ? nullptr : features.oem.or_null());
}

// ---- "lu": the handset has appeared at a radio

void handset_locations::called(dectmaster_reg& radio, const std::string& ipei) {
    const bool repeats = master_.trunk_mode() && master_.options.pbx_kind() == pbx_type::wex;
    const bool was_located = !radios_of(ipei).empty();
    update(radio, {.ipei = ipei}, repeats ? repeated::yes : repeated::no);
    if (!was_located && !radios_of(ipei).empty())
        handsets_[ipei].has_only_called = true;
}

void handset_locations::confirm(const std::string& ipei, const dectmaster_reg& radio, roams how) {
    const handset_features& known = features_of(ipei);
    master_.radios.send(radio, location_answer{.ipei = ipei,
                                               .roaming = how == roams::yes,
                                               .language = language_of(ipei),
                                               .char_coding = known.char_coding,
                                               .product_id = known.product_id,
                                               .sw_version = known.sw_version,
                                               .oem = known.oem});
}

void handset_locations::register_over_trunk(dectmaster_ep& endpoint, repeated again) {
    const text& own_id = master_.options.id.value();
    const dectendpoint* const handset = endpoint.handset();
    if (!master_.trunk_mode() || !handset)
        return;
    if (again == repeated::no && (own_id.empty() || handset->get_master_id() == own_id))
        return;
    endpoint.refresh_registration({.start = true});
    if (master_.options.pbx_kind() == pbx_type::wex)
        master_.users.handsets().store_handset_master_id(handset->ipei, own_id);
}

void handset_locations::update(dectmaster_reg& radio, const handset_location& where,
                               repeated again) {
    const context_t here = radio.handle();
    dectmaster_ep* const endpoint = master_.endpoints.find(where.ipei);
    if (!endpoint) {
        const int language = master_.users.settings().default_language();
        master_.radios.send(radio, location_answer{.ipei = where.ipei,
                                                   .language = static_cast<uint8_t>(language),
                                                   .error = "unknown_endpoint"});
        if (master_.users.handsets().find(where.ipei))
            master_.users.radios().location_update(where.ipei, here);
        return;
    }
    known_handset& known = handsets_[where.ipei];
    update_if_known(known.features.language, where.language);
    update_if_known(known.features.char_coding, where.char_coding);
    if (moves_.contains(where.ipei))
        return master_.radios.send(radio,
                                   location_answer{.ipei = where.ipei, .error = "one_pending"});

    const std::vector<context_t>& at = known.radios;
    if (at.empty()) {
        add(where.ipei, here);
        confirm(where.ipei, radio, roams::no);
        master_.users.radios().location_update(where.ipei, here);
        register_over_trunk(*endpoint, again);
    } else if (std::ranges::all_of(at, [&](context_t each) { return each == here; })) {
        confirm(where.ipei, radio, roams::yes);
        register_over_trunk(*endpoint, again);
        endpoint->monitors().notify(&dectmaster_ep_monitor::location_changed);
    } else {
        moves_[where.ipei] = std::make_unique<dectmaster_location_upd>(
            master_.self, here, [this, ipei = where.ipei] { old_radio_timed_out(ipei); });
        for (const context_t each : at)
            if (const dectmaster_reg* old = master_.radios.find_handle(each); old && each != here)
                master_.radios.send(*old, location_cancel{.ipei = where.ipei});
        if (again == repeated::yes)
            endpoint->refresh_registration({.start = true});
    }
}

// ---- The old radio releases the handset

void handset_locations::cancel_confirmed(dectmaster_reg& radio, const std::string& ipei) {
    dectmaster_ep* const endpoint = master_.endpoints.find(ipei);
    const auto move = moves_.find(ipei);
    const bool was_moving_here = move != moves_.end() && move->second->radio == radio.handle();
    // A late confirmation only ends a location, not the registration and its calls.
    if (endpoint && leave(*endpoint, radio.handle()) && was_moving_here)
        unregister_unless_forwarded(*endpoint);
}

bool handset_locations::leave(dectmaster_ep& endpoint, context_t radio) {
    const bool was_there = remove(endpoint.ipei(), radio);
    const auto move = moves_.find(endpoint.ipei());
    if (move == moves_.end())
        return was_there;
    if (move->second->radio != radio) {
        old_radio_confirmed(endpoint);
        return false;
    }
    moves_.erase(move);
    return true;
}

void handset_locations::old_radio_confirmed(dectmaster_ep& endpoint) {
    const std::string& ipei = endpoint.ipei();
    const std::vector<context_t>& known = radios_of(ipei);
    const context_t new_radio = moves_.find(ipei)->second->radio;
    const auto is_old = [&](context_t each) { return each != new_radio; };
    const dectmaster_reg* const radio = master_.radios.find_handle(new_radio);
    if (!radio || std::ranges::any_of(known, is_old)) // another old radio hasn't confirmed yet
        return;
    if (known.empty())
        add(ipei, new_radio);
    confirm(ipei, *radio, roams::yes);
    moves_.erase(ipei);
    register_over_trunk(endpoint, repeated::no);
    endpoint.monitors().notify(&dectmaster_ep_monitor::location_changed);
    move_calls(endpoint, new_radio);
}

// Calls that the handset hasn't answered yet also ring at the new radio.
void handset_locations::move_calls(dectmaster_ep& endpoint, context_t radio) {
    for (leg_offer& offer : endpoint.offered_calls())
        if (!offer.is_answered() && !offer.has_radio(radio))
            master_.calls.offer(offer.call(), radio, leg_offer::leg_kind::paged);
}

// The old radio may have lost its network or power, which the master notices much later. So calls
// are also offered at the handset's new radio.
void handset_locations::old_radio_timed_out(const std::string& ipei) {
    const context_t there = moves_.extract(ipei).mapped()->radio;
    const std::vector<context_t>& known = radios_of(ipei);
    if (!known.empty() && std::ranges::find(known, there) == known.end())
        add(ipei, there);
    if (dectmaster_ep* endpoint = master_.endpoints.find(ipei))
        unregister_unless_forwarded(*endpoint);
}

void handset_locations::new_radio_gone(const std::string& ipei) {
    moves_.erase(ipei);
    if (dectmaster_ep* endpoint = master_.endpoints.find(ipei))
        unregister_unless_forwarded(*endpoint);
}

void handset_locations::given_up(dectmaster_reg& radio, const std::string& ipei) {
    dectmaster_ep* const endpoint = master_.endpoints.find(ipei);
    if (!endpoint) {
        const dectendpoint* handset = master_.users.handsets().find(ipei);
        if (handset && handset->is_anonymous() && handset->subscription.empty())
            master_.users.subscriptions().update_subscription({.ipei = ipei}, radio.handle());
        return;
    }
    leave(*endpoint, radio.handle());
    known_handset& known = handsets_[ipei];
    if (!known.radios.empty())
        return;
    known.features.language = known.features.char_coding = dect_unknown;
    if (endpoint->cf_counter())
        return;
    endpoint->unregister();
    endpoint->monitors().notify(&dectmaster_ep_monitor::location_changed);
}

void handset_locations::radio_gone(context_t handle) {
    std::vector<std::string> on_the_way;
    for (const auto& [ipei, move] : moves_)
        if (move->radio == handle)
            on_the_way.push_back(ipei);
    for (const std::string& ipei : on_the_way)
        new_radio_gone(ipei);

    const auto there = at_radio_.extract(handle);
    if (!there)
        return;
    for (const std::string& ipei : there.mapped()) {
        dectmaster_ep* const endpoint = master_.endpoints.find(ipei);
        if (endpoint && leave(*endpoint, handle))
            unregister_unless_forwarded(*endpoint);
    }
}

// ---- "lr" and "lp": the radio serves the handset

void handset_locations::register_at(dectmaster_reg& radio, const handset_location& where) {
    const context_t here = radio.handle();
    dectmaster_ep* const endpoint = master_.endpoints.find(where.ipei);
    if (!endpoint) {
        if (!master_.users.handsets().find(where.ipei))
            master_.radios.send(radio, location_cancel{.ipei = where.ipei, .error = "unknown"});
        return;
    }
    if (master_.endpoints.may_register(*endpoint->handset())) {
        const bool is_new_here = !std::ranges::count(radios_of(where.ipei), here);
        if (is_new_here) {
            add(where.ipei, here, place::first);
            store_features(*endpoint, where);
        }
        // A call makes the handset's location known, but doesn't register the handset.
        if (std::exchange(handsets_[where.ipei].has_only_called, false) || is_new_here)
            endpoint->register_handset();
        if (is_new_here && !moves_.contains(where.ipei)) {
            // A radio that returns also reports handsets that have moved in the meantime.
            if (radios_of(where.ipei).size() == 1)
                master_.users.radios().location_update(where.ipei, here);
            endpoint->monitors().notify(&dectmaster_ep_monitor::location_changed);
        }
    }
    const auto move = moves_.find(where.ipei);
    const bool moves_elsewhere = move != moves_.end() && move->second->radio != here;
    if (moves_elsewhere)
        master_.radios.send(radio, location_cancel{.ipei = where.ipei});
}

void handset_locations::complete(dectmaster_reg& radio, const handset_location& where) {
    dectmaster_ep* const endpoint = master_.endpoints.find(where.ipei);
    if (!endpoint)
        return;
    store_features(*endpoint, where);
    endpoint->register_handset();
    master_.displays.transmit(where.ipei, radio.handle());
    endpoint->monitors().notify(&dectmaster_ep_monitor::location_changed);
}

} // namespace tarv_os
