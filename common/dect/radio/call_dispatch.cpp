#include "common/dect/radio/call_dispatch.h"

#include "common/dect/radio/handsets/air_relay.h"
#include "common/dect/radio/radio_parts.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

constexpr size_t ipei_length = 12;
constexpr char all_handsets[] = "*"; // called number of a broadcast
constexpr uint8_t cause_not_member = 87;

// ---- The calls

template <class Fits>
dectradio_call* call_dispatch::find_call(std::string_view ipei, Fits fits) const {
    const auto [first, last] = by_ipei_.equal_range(ipei);
    const auto found = std::find_if(first, last, [&](const auto& each) {
        return !each.second->has_ended() && fits(*each.second);
    });
    return found == last ? nullptr : found->second;
}

dectradio_call& call_dispatch::add_call(dectradio_reg_if& registration,
                                        dectradio_call::handset who) {
    dectradio_call& made = *calls_.emplace_back(
        std::make_unique<dectradio_call>(parts_.radio, registration, std::move(who)));
    if (made.ipei() != all_handsets)
        by_ipei_.emplace(made.ipei(), &made);
    return made;
}

// Takes an object out of its list before it is destroyed: the destructor notifies others, which may
// use the list.
template <class List>
static auto take_out(List& list, const serial* ended) -> typename List::value_type {
    const auto found =
        std::ranges::find_if(list, [&](const auto& each) { return each.get() == ended; });
    if (found == list.end())
        return {};
    auto taken = std::move(*found);
    list.erase(found);
    return taken;
}

void call_dispatch::closed(const serial* ended) {
    if (const auto call = take_out(calls_, ended)) {
        std::erase_if(by_ipei_, [&](const auto& each) { return each.second == call.get(); });
    } else if (const auto handover = take_out(handovers_, ended)) {
        if (dectradio_call* const waiting = handover->waiting_call)
            waiting->detach_handover_out(*handover);
    } else {
        take_out(facility_calls_, ended);
        take_out(refused_handovers_, ended);
    }
}

void call_dispatch::stop_anonymous_retry(std::string_view ipei) {
    const auto [first, last] = by_ipei_.equal_range(ipei);
    for (auto each = first; each != last; ++each)
        each->second->stop_anonymous_retry();
}

void call_dispatch::refuse(call* listener, uint8_t cause) const {
    parts_.radio.self.send(serial_ref(listener), sig_event_accept{.cause = cause_ie::of(cause)});
}

// ---- From the air side

void call_dispatch::offer_from_air(sig_event_setup setup) {
    radio_context& radio = parts_.radio;
    const dectlocalendpoint* const handset = parts_.users.find_reference(setup.reference);
    if (!handset || !radio.air)
        return refuse(radio.air_listener, cause_not_member);
    dectradio_reg_if* const registration = parts_.air.registration_of(*handset);
    if (!registration)
        return refuse(radio.air_listener, cause_destination_out_of_order);

    const std::string ipei = handset->ipei;
    std::unique_ptr<facility_entity> entity = radio.air->create_facility_entity(
        radio.self, 0, radio.self.level(), "DECT-FTY", radio.self.trace);
    setup.cgpn = party_number(party_number::unknown, ipei);
    setup.reference = 0; // only valid on the air side
    if (!setup.media.channel)
        facility_calls_.push_back(std::make_unique<dectradio_fty_call>(
            radio, *registration, ipei, call_direction::from_handset, std::move(entity),
            std::move(setup)));
    else if (!begin_handover(*registration, ipei, entity, setup))
        add_call(*registration, {.ipei = ipei,
                                 .display = handset->display(),
                                 .dials_anonymously = handset->is_anonymous()})
            .air_setup(std::move(setup), std::move(entity));
    radio.streams.check_limit();
}

// Begins a handover if the handset has moved to this radio in the middle of a call. Otherwise
// returns false.
bool call_dispatch::begin_handover(dectradio_reg_if& registration, std::string_view ipei,
                                   std::unique_ptr<facility_entity>& entity,
                                   sig_event_setup& setup) {
    std::vector<event> facilities = entity->decode_list(setup.facilities);
    const auto request = std::ranges::find_if(
        facilities, [](const event& each) { return each.is<fty_event_tarvelonics_handover>(); });
    if (request == facilities.end())
        return false;
    if (auto leg =
            dectradio_handover_out::create(parts_.radio, registration, ipei, std::move(entity),
                                           std::move(setup), std::move(*request)))
        handovers_.push_back(std::move(leg));
    return true;
}

// ---- From a master

struct call_dispatch::master_offer {
    dectradio_reg_if& registration;
    sig_event_setup setup;
    std::string ipei; // empty if the called number is no IPEI
    const dectlocalendpoint* handset = nullptr;
    std::unique_ptr<facility_entity> entity = {};

    bool is_listed() const { return handset || ipei == all_handsets; }
};

static std::string called_ipei(const sig_event_setup& setup) {
    const std::string_view called = setup.cdpn.digits();
    if (called == all_handsets)
        return all_handsets;
    return std::string(called.size() < ipei_length ? "" : called.substr(0, ipei_length));
}

void call_dispatch::offer_from_master(dectradio_reg_if& registration, sig_event_setup setup) {
    radio_context& radio = parts_.radio;
    const std::string ipei = called_ipei(setup);
    master_offer offer{registration, std::move(setup), ipei};
    offer.handset = parts_.users.find_handset(offer.ipei);
    offer.setup.reference = offer.handset ? offer.handset->reference : 0;
    const bool with_media = offer.setup.media.channel != 0;
    const shared_signaling on = registration.master_signaling();
    if (!on || (!with_media && !offer.is_listed()))
        return refuse(registration.listen_call(), cause_not_member);

    offer.entity =
        on->create_facility_entity(radio.self, 0, radio.self.level(), "MASTER-FTY",
                                   radio.traces(radio_trace::master_leg | radio_trace::transfer));
    if (!with_media) {
        facility_calls_.push_back(std::make_unique<dectradio_fty_call>(
            radio, registration, offer.ipei, call_direction::to_handset, std::move(offer.entity),
            std::move(offer.setup)));
        return;
    }
    for (const event& facility : offer.entity->decode_list(offer.setup.facilities)) {
        if (facility.is<fty_event_tarvelonics_handover>())
            return hand_over(offer, facility);
        if (facility.is<fty_event_ct_setup>() && replace_leg(offer, facility))
            return;
    }
    call_handset(offer);
    radio.streams.check_limit();
}

// A transferred call replaces the leg that has its transfer identity.
bool call_dispatch::replace_leg(master_offer& offer, const event& transfer) {
    const std::string identity = lib_string("%04u", transfer.as<fty_event_ct_setup>()->id);
    for (const auto& each : calls_)
        if (!each->has_ended() && each->has_identity(identity))
            return each->replace(offer.registration, offer.setup, offer.entity, identity);
    return false;
}

// Handles a request from another radio, to which the handset has moved during its call.
void call_dispatch::hand_over(master_offer& offer, const event& request) {
    const auto takes = [&](dectradio_call& call) {
        return call.has_air_leg() &&
               call.handover_request(offer.registration, offer.setup, offer.entity, request);
    };
    if (!find_call(offer.ipei, takes))
        refused_handovers_.push_back(refuse_handover(parts_.radio, offer.registration, offer.ipei,
                                                     std::move(offer.entity),
                                                     std::move(offer.setup)));
}

void call_dispatch::call_handset(master_offer& offer) {
    using turn = dectradio_call::turn;
    const auto give_to = [&](dectradio_call& call, turn when) {
        call.offer(offer.registration, std::move(offer.setup), std::move(offer.entity), when);
    };
    if (dectradio_call* active = find_call(offer.ipei, std::mem_fn(&dectradio_call::has_air_leg)))
        return give_to(*active, turn::now);
    if (dectradio_call* waiting =
            find_call(offer.ipei, std::mem_fn(&dectradio_call::has_postponed_legs)))
        return give_to(*waiting, turn::postponed);
    if (!offer.is_listed())
        return refuse(offer.registration.listen_call(), cause_not_member);

    const auto moving = std::ranges::find_if(
        handovers_, [&](const auto& each) { return each->ipei() == offer.ipei; });
    if (moving == handovers_.end())
        return give_to(add_call_for(offer), turn::now);
    // The handset is moving to this radio in a call, and gets the offer afterwards.
    dectradio_call* waiting = (*moving)->waiting_call;
    if (!waiting || waiting->has_ended()) {
        waiting = &add_call_for(offer);
        if (waiting->attach_handover_out(**moving))
            (*moving)->waiting_call = waiting;
    }
    give_to(*waiting, turn::postponed);
}

// A registration for broadcasts only receives calls. The handset's own calls go over the ordinary
// registration.
dectradio_call& call_dispatch::add_call_for(const master_offer& offer) {
    dectradio_reg_if* const ordinary = parts_.radio.masters.find(offer.registration.reference());
    return add_call(ordinary ? *ordinary : offer.registration,
                    {.ipei = offer.ipei,
                     .display = offer.handset ? offer.handset->display() : displaying_handset()});
}

// ---- For the administration

void call_dispatch::write_xml(xml_body_node info) const {
    if (calls_.empty())
        return;
    const auto text = [](xml_body_node in, const char* content) {
        in.document().add_content(in.index(), content);
    };
    text(info, "  ");
    const xml_body_node calls = info.add("calls");
    text(calls, "\r\n");
    for (const auto& each : calls_) {
        text(calls, "    ");
        each->write_xml(calls);
        text(calls, "\r\n");
    }
    text(calls, "  ");
    text(info, "\r\n");
}

std::string call_dispatch::handovers_xml() const {
    std::string all;
    for (const auto& each : handovers_) {
        xml_io document;
        each->write_xml({document, xml_io::none});
        all += document.encode().str();
    }
    return all;
}

} // namespace tarv_os
