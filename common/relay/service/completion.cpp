#include "common/relay/service/completion.h"

#include "common/relay/call/call_setup.h"
#include "common/relay/call/relay_call_flow.h"
#include "common/relay/service/facilities.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

static relay_cc* first_record(const auto& records, const auto& fits) {
    const auto found = std::ranges::find_if(records, [&](const auto& one) { return fits(*one); });
    return found == records.end() ? nullptr : found->get();
}

static bool begins_with(const party_number& stored, const party_number& of_leg) {
    return stored.digits().starts_with(of_leg.digits());
}

void offer_completion(const relay_connector& caller, packet_list& facilities) {
    if (caller.at.scn && caller.entity.interprets())
        prepend(facilities, caller.encode(fty_event_q950_cc_t_available{}));
}

// ---- The records

void completion_table::add_offer(const relay_connector& caller, uint8_t linkage_id) {
    constexpr uint32_t seconds_to_ask = 15;
    records_.emplace_front(new relay_cc{.called = caller.local,
                                        .calling = caller.remote,
                                        .expiry = kernel::get_uptime() + seconds_to_ask,
                                        .linkage_id = linkage_id});
    timer_.start(ticks_per_second);
}

relay_cc* completion_table::claim_offer(const relay_connector& caller) {
    relay_entity& call = caller.entity;
    if (relay_cc* own = find(call.completion.request)) // a record from a previous attempt
        return own;
    relay_cc* const offer = first_record(records_, [&](const relay_cc& one) {
        return !one.call && begins_with(one.called, caller.local) &&
               begins_with(one.calling, caller.remote);
    });
    if (offer) {
        offer->call = call.link();
        call.completion.request = offer->number;
    }
    return offer;
}

relay_cc* completion_table::find(context_t number) const {
    return number
               ? first_record(records_, [&](const relay_cc& one) { return one.number == number; })
               : nullptr;
}

relay_cc* completion_table::find(const guid& id) const {
    return first_record(records_, [&](const relay_cc& one) { return one.id == id; });
}

void completion_table::remove(context_t number) {
    if (number)
        std::erase_if(records_, [&](const auto& one) { return one->number == number; });
}

void completion_table::accepted(relay_cc& request) {
    relay_entity* const call = request.call;
    if (!call)
        return;
    request.expiry = UINT32_MAX;
    call->progress.connect();
    call->incoming.send(sig_event_conn{
        .facilities = call->incoming.encode_alone(fty_event_cc_request_result{request.no_reply}),
        .media = media_selected()});
}

void completion_table::on_timer() {
    const uint32_t now = kernel::get_uptime();
    std::erase_if(records_, [&](const auto& record) {
        if (record->expiry >= now)
            return false;
        relay_.trace("no response for cc_request");
        if (record->call)
            record->call->incoming.send(sig_event_rel{});
        return true;
    });
    if (!records_.empty())
        timer_.start(ticks_per_second);
}

// ---- Requests to a port

std::optional<bool> completion_table::send_request(relay_entity& call, gk_interface& port,
                                                   uint32_t options, sig_event_setup& setup) {
    constexpr uint32_t seconds_to_accept = 3;
    if (!port.is_port() || !port.is_isdn())
        return std::nullopt;
    relay_cc* const request = find(call.completion.request);
    if (!request)
        return std::nullopt;
    if (request->linkage_id) {
        call.relay.trace("call independent signaling of CCBS/CCNR request ...");
        port.send_cei_facility(
            call.relay.gk,
            fty_event_q950_cc_request{request->no_reply, request->linkage_id, request->number});
    } else {
        call.relay.trace("call independent signaling of CCBS/CCNR (T) request ...");
        if (!make_call(call, port, options, setup))
            return false;
        packet_list asked =
            call.outgoing.encode_alone(fty_event_q950_cc_t_request{.no_reply = request->no_reply,
                                                                   .destination = setup.cdpn,
                                                                   .flag = true,
                                                                   .calling = setup.cgpn,
                                                                   .context = request->number});
        if (asked.empty())
            return false;
        call.outgoing.send(sig_event_register{std::move(asked)});
    }
    request->expiry = kernel::get_uptime() + seconds_to_accept;
    return true;
}

void completion_table::deactivate(const relay_connector& port_leg) {
    const relay_context& relay = port_leg.entity.relay;
    const relay_cc* request = find(port_leg.entity.completion.request);
    const gk_interface* port = port_leg.interface();
    if (request && request->linkage_id && port)
        port->send_cei_facility(relay.gk, fty_event_q950_cc_deactivate{request->cc_reference});
}

// ---- Facilities from a port outside calls

class completion_table::port_service {
public:
    port_service(completion_table& table, relay_context& relay, const gk_interface& port)
        : table_(table), relay_(relay), port_(port) {}

    void on_facility(event& facility) {
        using s = port_service;
        if (!dispatch<&s::on_erase_linkage, &s::on_status_request, &s::on_status, &s::on_user_free,
                      &s::on_request, &s::on_request_result, &s::on_deactivate, &s::on_erase>(
                *this, facility) &&
            !facility.is<fty_event_charge>())
            relay_.trace("relay::sig_cei_facility(%x)", facility.number());
    }

private:
    void answer(const event& facility) const { port_.send_cei_facility(relay_.gk, facility); }
    void trace_reference(const char* name, uint8_t reference) const {
        relay_.trace("relay::sig_cei_facility(%s) cCBSReference=%x", name, reference);
    }

    void on_erase_linkage(fty_event_q950_cc_erase_calllinkageid& e) {
        relay_.trace("relay::sig_cei_facility(FTY_Q950_CC_ERASE_CALLLINKAGEID) callLinkageID=%x",
                     e.linkage_id);
        if (relay_cc* record = first_record(table_.records_, [&](const relay_cc& one) {
                return one.linkage_id == e.linkage_id;
            }))
            record->linkage_id = 0;
    }

    void on_status_request(fty_event_q950_cc_status_request& e) {
        trace_reference("FTY_Q950_CC_STATUS_REQUEST", e.cc_reference);
        answer(fty_event_q950_cc_status_request_result{.id = e.id, .free = true});
    }

    void on_status(fty_event_q950_cc_status_request_result& e) {
        relay_.trace("relay::sig_cei_facility(FTY_Q950_CC_STATUS_REQUEST_RESULT) status=%s",
                     e.free ? "free" : "busy");
        if (table_.pending_reference_ && e.free)
            answer(fty_event_q950_cc_remoteuser_free{
                .value = 1, .cc_reference = std::exchange(table_.pending_reference_, 0)});
    }

    void on_user_free(fty_event_q950_cc_remoteuser_free& e) {
        trace_reference("FTY_Q950_CC_REMOTEUSER_FREE", e.cc_reference);
        for (const auto& record : table_.records_)
            if (record->cc_reference == e.cc_reference && record->call)
                record->call->incoming.send_facility(
                    fty_event_cc_exec_possible{.call_id = record->id, .short_form = true});
    }

    void on_request(fty_event_q950_cc_request& e) {
        relay_.trace("relay::sig_cei_facility(FTY_Q950_CC_REQUEST) type=%s",
                     e.no_reply ? "CCNR" : "CCBS");
        answer(fty_event_q950_cc_request_result{
            .no_reply = e.no_reply, .cc_reference = e.linkage_id, .flag = 1});
        answer(fty_event_q950_cc_status_request{.value = 1, .cc_reference = e.linkage_id});
        table_.pending_reference_ = e.linkage_id;
    }

    void on_request_result(fty_event_q950_cc_request_result& e) {
        relay_.trace("relay::sig_cei_facility(FTY_Q950_CC_REQUEST_RESULT) type=%s",
                     e.no_reply ? "CCNR" : "CCBS");
        if (relay_cc* request = table_.find(e.context)) {
            request->cc_reference = e.cc_reference;
            table_.accepted(*request);
        }
    }

    void on_deactivate(fty_event_q950_cc_deactivate& e) {
        trace_reference("FTY_Q950_CC_DEACTIVATE", e.cc_reference);
    }

    void on_erase(fty_event_q950_cc_erase& e) {
        trace_reference("FTY_Q950_CC_ERASE", e.cc_reference);
        const relay_cc* record = first_record(table_.records_, [&](const relay_cc& one) {
            return one.cc_reference == e.cc_reference;
        });
        if (!record)
            return;
        if (record->call)
            record->call->incoming.send(sig_event_rel{});
        table_.remove(record->number);
    }

    completion_table& table_;
    relay_context& relay_;
    const gk_interface& port_;
};

void completion_table::on_cei_facility(relay_context& relay, const gk_interface& port,
                                       const packet& facility) {
    if (event decoded = port.decode_cei_facility(facility))
        port_service(*this, relay, port).on_facility(decoded);
    else
        debug::printf("DEBUG gk::sig_cei_facility() Decode error");
}

} // namespace tarv_os
