// Call completion facilities within calls, translated between H.450.9 and ISDN.
#include "common/relay/call/call_setup.h"
#include "common/relay/call/relay_call_flow.h"
#include "common/relay/service/facilities.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

namespace {

class completion_service : facility_service {
public:
    using facility_service::facility_service;

    std::optional<facility_action> on_facility(event& facility) {
        using s = completion_service;
        return handle<&s::on_info_retain, &s::on_available, &s::on_request, &s::on_request_result,
                      &s::on_exec_possible, &s::on_ringout, &s::on_t_request,
                      &s::on_t_request_result, &s::on_t_suspend, &s::on_t_resume,
                      &s::on_t_user_free, &s::on_t_call, &s::on_call>(*this, facility);
    }

private:
    completion_table& table() const { return relay.completions; }
    void trace_request(const char* name) const {
        relay.trace("relay::receive_fty(%s) e->cc_context=%x", name, call.completion.request);
    }

    // ---- Offers from the network

    void on_info_retain(fty_event_q950_cc_callinforetain& e) {
        if (from.is_incoming())
            return;
        relay.trace("relay_cc::receive_fty(FTY_Q950_CC_CALLINFORETAIN) %n->%n (linkage_id=%x)",
                    to.local, to.remote, e.linkage_id);
        table().add_offer(to, e.linkage_id);
    }

    void on_available(fty_event_q950_cc_t_available&) {
        if (from.is_incoming())
            return;
        relay.trace("relay_cc::receive_fty(FTY_Q950_CC_T_AVAILABLE) %n->%n", to.local, to.remote);
        table().add_offer(to, 0);
    }

    // ---- From VoIP

    void on_request(fty_event_cc_request& e) {
        call.request.type = relay_call_type::completion;
        action = known;
        if (!call.interprets())
            return;
        if (to.facilities() && (to.at.scn || from.at.scn)) {
            e.party_a = {map_across(from, number_role::calling, e.party_a.number)};
            e.party_b = {map_across(from, number_role::called, e.party_b.number)};
        }
        if (relay_cc* request = table().claim_offer(from)) {
            request->no_reply = e.no_reply;
            request->id = e.call_id.value_or(guid());
            relay.trace("relay::receive_fty(FTY_CC_REQUEST) linkage_id=%x cc_guid=%.*H",
                        request->linkage_id, request->id.size(), request->id);
        }
    }

    void on_request_result(fty_event_cc_request_result& e) {
        if (!call.interprets())
            return;
        relay.trace("relay::receive_fty(FTY_CC_REQUEST_RESULT) ...");
        if (to.facilities() && to.at.scn && carrier.is<sig_event_conn>())
            to.send(sig_event_call_proc{media_selected()});
        replace_by(fty_event_q950_cc_t_request_result{e.no_reply}, known);
    }

    void on_exec_possible(fty_event_cc_exec_possible&) {
        if (!call.interprets())
            return;
        relay.trace("relay::receive_fty(FTY_CC_EXEC_POSSIBLE) ...");
        replace_by(fty_event_q950_cc_t_remoteuser_free{}, known);
    }

    void on_ringout(fty_event_cc_ringout& e) {
        action = known;
        const relay_cc* request =
            call.interprets() ? table().find(e.call_id.value_or(guid())) : nullptr;
        if (!request)
            return;
        relay.trace("relay::receive_fty(FTY_CC_RINGOUT) cc_reference=%x cc_guid=%.*H",
                    request->cc_reference, request->id.size(), request->id);
        replace_by(request->cc_reference ? event(fty_event_q950_cc_call{request->cc_reference})
                                         : event(fty_event_q950_cc_t_call{}),
                   known);
    }

    // ---- From ISDN

    void on_t_request(fty_event_q950_cc_t_request& e) {
        call.request.type = relay_call_type::completion;
        if (!call.interprets())
            return;
        relay.trace("relay::receive_fty(FTY_Q950_CC_T_REQUEST) dest=%n", e.destination);
        action = unchanged;
        if (!to.facilities())
            return;
        call.completion.inbound = true;
        call.completion.inbound_id = kernel::create_guid();
        replace_by(fty_event_cc_request{e.no_reply, {}, {}, call.completion.inbound_id}, dropped);
    }

    void on_t_request_result(fty_event_q950_cc_t_request_result& e) {
        relay.trace("relay::receive_fty(FTY_Q950_CC_T_REQUEST_RESULT) retentionSupported=%x",
                    e.retention_supported);
        if (relay_cc* request = table().find(e.context))
            table().accepted(*request);
    }

    void on_t_suspend(fty_event_q950_cc_t_suspend&) {
        trace_request("FTY_Q950_CC_T_SUSPEND");
        if (call.completion.inbound)
            replace_by(fty_event_cc_suspend{call.completion.inbound_id}, unknown);
    }

    void on_t_resume(fty_event_q950_cc_t_resume&) {
        trace_request("FTY_Q950_CC_T_RESUME");
        if (call.completion.inbound)
            replace_by(fty_event_cc_resume{{}, {}, call.completion.inbound_id}, unknown);
    }

    void on_t_user_free(fty_event_q950_cc_t_remoteuser_free&) {
        trace_request("FTY_Q950_CC_T_REMOTEUSER_FREE");
        if (const relay_cc* request = table().find(call.completion.request))
            to.send_facility(
                fty_event_cc_exec_possible{.call_id = request->id, .short_form = true});
    }

    // An ISDN caller who has asked for completion in another call now calls the free party.
    void on_t_call(fty_event_q950_cc_t_call&) {
        if (!call.interprets())
            return;
        const std::vector<relay_entity*> all = relay.calls.all();
        const auto asked = std::ranges::find_if(all, [&](const relay_entity* other) {
            return other->completion.inbound &&
                   other->incoming.local.digits().starts_with(from.local.digits());
        });
        relay.trace("relay::receive_fty(FTY_Q950_CC_T_CALL) e->inbound_cc_entity=%x",
                    asked == all.end() ? 0 : (*asked)->id);
        action = asked == all.end() ? dropped : unchanged;
        if (asked == all.end())
            return;
        call.completion.inbound_call = (*asked)->link();
        call.completion.is_recall = true;
        if (to.facilities())
            replace_by(fty_event_cc_ringout{(*asked)->completion.inbound_id}, dropped);
    }

    void on_call(fty_event_q950_cc_call&) { call.completion.is_recall = true; }
};

} // namespace

std::optional<facility_action> on_completion_facility(const received_facility& received,
                                                      event& facility) {
    return completion_service(received).on_facility(facility);
}

} // namespace tarv_os
