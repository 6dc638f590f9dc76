#include "common/dect/master/call/master_call_table.h"

#include "common/dect/master/call/dectmaster_call.h"
#include "common/dect/master/call/dectmaster_radio_call.h"
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/dectmaster_ep.h"
#include "common/dect/master/radios/radio_table.h"

namespace tarv_os {

master_call_table::master_call_table(master_context& master) : master_(master) {}

master_call_table::~master_call_table() = default;

// ---- Calls

dectmaster_call& master_call_table::add(const dectmaster_ep& endpoint, const shared_signaling& pbx,
                                        from side, sig_event_setup& setup) {
    const uint64_t number = ++last_call_;
    auto made = std::make_unique<dectmaster_call>(master_, endpoint.ipei(), side, number);
    dectmaster_call& call = *made;
    calls_.emplace(&call, std::move(made));
    by_age_.emplace(number, &call);
    by_ipei_.emplace(endpoint.ipei(), &call);
    call.begin(pbx, setup);
    return call;
}

dectmaster_call_if* master_call_table::add_for_leg(dectmaster_radio_call_if& leg,
                                                   dectmaster_ep& endpoint, sig_event_setup& setup,
                                                   const std::vector<event>& facilities) {
    dectmaster_call& call = add(endpoint, endpoint.pbx().shared(), from::handset, setup);
    setup.facilities = call.fty_encode(facilities);
    call.legs.select(leg);
    return &call;
}

static void erase_value(auto& index, const auto& key, const auto* value) {
    const auto [first, last] = index.equal_range(key);
    const auto found =
        std::find_if(first, last, [&](auto& entry) { return entry.second == value; });
    if (found != last)
        index.erase(found);
}

void master_call_table::closed(serial* object) {
    if (const auto call = calls_.extract(object)) {
        by_age_.erase(call.mapped()->number());
        erase_value(by_ipei_, call.mapped()->ipei(), call.mapped().get());
    } else if (const auto leg = legs_.extract(object)) {
        erase_value(running_, leg.mapped()->selected_ipei(), leg.mapped().get());
    }
}

void master_call_table::release_pbx(const dectmaster_ep& endpoint) {
    const auto [first, last] = by_ipei_.equal_range(endpoint.ipei());
    for (auto at = first; at != last; ++at)
        at->second->pbx().send(sig_event_rel{});
}

bool master_call_table::send_on_trunk(const signaling& trunk, event inquiry) {
    for (const auto& [number, call] : by_age_) {
        if (call->pbx().stack() != &trunk)
            continue;
        call->pbx().send(std::move(inquiry));
        return true;
    }
    return false;
}

// ---- Legs

dectmaster_radio_call* master_call_table::add_leg(const dectmaster_reg_if& radio, bool with_media,
                                                  std::unique_ptr<facility_entity> entity) {
    return add_leg(radio, leg_offer::leg_kind::paged, with_media, std::move(entity));
}

dectmaster_radio_call* master_call_table::add_leg(const dectmaster_reg_if& radio,
                                                  leg_offer::leg_kind kind, bool with_media,
                                                  std::unique_ptr<facility_entity> entity) {
    auto made = std::make_unique<dectmaster_radio_call>(master_, radio, kind, ++last_leg_);
    if (!radio.stack() || !made->open(*radio.stack(), with_media, std::move(entity)))
        return nullptr;
    dectmaster_radio_call* leg = made.get();
    legs_.emplace(leg, std::move(made));
    return leg;
}

// Legs start in batches of ten, so that a broadcast doesn't page all radios at once.
static uint32_t start_delay(size_t nth) {
    return nth / 10 * 4;
}

void master_call_table::offer(dectmaster_call_if& call, context_t radio, leg_offer::leg_kind kind) {
    const dectmaster_reg_if* at = call.legs.setup() ? master_.radios.destination(radio) : nullptr;
    if (!at)
        return;
    const bool with_media = call.legs.setup()->media.channel != 0;
    dectmaster_radio_call* leg = add_leg(*at, kind, with_media, nullptr);
    if (!leg)
        return;
    call.legs.add(*leg);
    leg->start(*call.legs.setup(), call.legs.facilities(), start_delay(call.legs.offered().size()));
}

void master_call_table::add_running(const std::string& ipei, dectmaster_radio_call& leg) {
    erase_value(running_, leg.selected_ipei(), &leg);
    running_.emplace(ipei, &leg);
}

std::vector<dectmaster_radio_call_if*>
master_call_table::running_legs(const dectmaster_ep& endpoint) const {
    std::vector<dectmaster_radio_call_if*> running;
    const auto [first, last] = running_.equal_range(endpoint.ipei());
    for (auto at = first; at != last; ++at)
        if (at->second->call() && at->second->radio())
            running.push_back(at->second);
    return running;
}

// ---- For the administration

void master_call_table::write_xml(xml_io& xml, xml_io::index parent) const {
    for (const auto& [number, call] : by_age_)
        if (call->pbx().get_call())
            call->write_xml({xml, parent});
}

void master_call_table::write_xml(xml_io& xml, xml_io::index parent, uint16_t id) const {
    for (const auto& [number, call] : by_age_)
        if (static_cast<uint16_t>(number) == id)
            call->write_xml({xml, parent});
}

void master_call_table::clear(uint16_t id, const call_identifier& conference) {
    for (const auto& [number, call] : by_age_)
        if (static_cast<uint16_t>(number) == id && call->pbx().get_call() &&
            call->pbx().get_call()->conf_id == conference)
            return call->clear();
}

} // namespace tarv_os
