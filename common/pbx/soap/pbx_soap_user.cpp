#include "common/pbx/soap/pbx_soap_user.h"

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/soap/pbx_soap_makecall.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_table.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

pbx_api& soap_pbx(const soap_request& request) {
    return *pbx_api_from_soap_appl(&request.session.appl());
}

pbx_user* soap_named_user(soap_request& request, const char* element) {
    return soap_pbx(request).users().find_user_by_cn(request.get_string(element).view());
}

sig_party soap_party(soap_request& request, const char* e164, const char* h323) {
    endpoint_addr address;
    address.set_e164(request.get_string(e164).view());
    if (const text name = request.get_string(h323))
        address.h323 = ucs2_text(str::utf8_to_ucs2(name));
    return party_of(address);
}

pbx_soap_user* pbx_soap_user::find(soap_request& request) {
    auto* user = request.session.appl().find_handle<pbx_soap_user>(request.get_int("user"));
    return user && request.session.attach(user->session_) ? user : nullptr;
}

pbx_soap_user::pbx_soap_user(pbx_soap_session& session, pbx_user& user, soap_reader& request)
    : soap_handle(session.appl()), session_(session), user_(user), hw_(request.get_string("hw")),
      shows_transfers_(request.get_bool("xfer")), wants_disconnects_(request.get_bool("disc")) {}

void pbx_soap_user::start() {
    user_.add_holder(*this);
    user_.calls().add_connector_info(*this);
    if (shows_transfers_)
        user_.calls().add_transfering_info(*this);
}

void pbx_soap_user::stop() {
    pbx_connector_info::stop_observing();
    pbx_transfering_info::stop_observing();
    while (!makecalls_.empty())
        makecalls_.front()->cancel();
    while (!calls_.empty())
        calls_.front()->end();
}

// ---- Calls

pbx_soap_call& pbx_soap_user::add_call() {
    return *calls_.emplace_back(new pbx_soap_call(*this));
}

void pbx_soap_user::remove_call(const pbx_soap_call& call) {
    calls_.remove_if([&](const auto& each) { return each.get() == &call; });
}

pbx_soap_call* pbx_soap_user::call_of(const pbx_connector_api& leg) const {
    const auto found = std::ranges::find(calls_, &leg, &pbx_soap_call::leg);
    return found == calls_.end() ? nullptr : found->get();
}

void pbx_soap_user::mark(pbx_connector_api& leg) const {
    leg.marks().api_disconnect |= wants_disconnects_;
}

void pbx_soap_user::drop_infos() {
    for (const auto& call : calls_)
        call->drop_infos();
}

// Returns the call that has been waiting for this leg, or null.
pbx_soap_call* pbx_soap_user::awaiting_call(const pbx_connector_api& leg, const leg_start& start) {
    if (pickup_call_ && start.to_endpoint)
        return std::exchange(pickup_call_, nullptr);
    if (!start.setup || start.to_endpoint || makecalls_.empty())
        return nullptr;
    const auto order = std::ranges::find(makecalls_, click_to_dial_call::find_order(leg, start));
    return order == makecalls_.end() ? nullptr : (*order)->hand_over(start);
}

void pbx_soap_user::connector_added(pbx_connector_api& leg, const leg_start& start) {
    const std::string& device = leg.parties().device;
    const bool at_other_device =
        hw_ && !device.empty() && str::utf8_casecmp(device, hw_.view()) != 0;
    if (at_other_device)
        return;
    pbx_soap_call* call = awaiting_call(leg, start);
    if (!call && !leg.marks().is_ordinary)
        return;
    mark(leg);
    (call ? *call : add_call()).attach_leg(leg);
}

void pbx_soap_user::transfer_added(pbx_connector_api& leg) {
    add_call().watch_transfer(leg);
}

void pbx_soap_user::transfer_removed(pbx_connector_api& leg) {
    for (const auto& call : calls_)
        if (call->is_transfer_watch() && call->leg() == &leg)
            return call->end();
}

int32_t pbx_soap_user::pick_up(pbx_connector_api& caller) {
    const std::shared_ptr<pbx_soap_call> call = add_call().shared_from_this();
    const endpoint_addr& party = caller.parties().own;
    pickup_call_ = call.get(); // awaiting_call() gives it to the phone's new leg
    move_to_phones(caller, user_,
                   facility_list(fty_event_cp_pick_exe{.call_id = caller.ids().call},
                                 fty_event_ct_setup{UINT32_MAX, party.number, party.h323}));
    if (!std::exchange(pickup_call_, nullptr))
        return call->handle();
    call->end();
    return 0;
}

} // namespace tarv_os
