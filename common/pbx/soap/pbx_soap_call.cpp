#include "common/pbx/soap/pbx_soap_call.h"

#include "common/pbx/soap/pbx_soap_user.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

class pbx_soap_call::hook final : public pbx_intercept {
public:
    explicit hook(pbx_soap_call& call) : call_(call) {}

private:
    void new_state(uint16_t, const char* message, bool) override { call_.new_state(message); }
    void conf_changed() override { call_.conf_reported_ = false; }
    void fty_notify(const event& facility) override { call_.on_facility(facility); }
    void uui_notify(const octets& data) override { call_.on_user_user_data(data); }
    void add_party(const char* type, const endpoint_addr& address) override {
        call_.parties_.push_back({type, address});
    }
    void leg_ended(pbx_connector_api&) override {
        if (const auto call = alive_.lock()) {
            call->hook_ = nullptr;
            call->end();
        }
    }

    pbx_soap_call& call_; // removes this hook from the leg before it is deleted
    const std::weak_ptr<pbx_soap_call> alive_ = call_.weak_from_this();
};

pbx_soap_call* pbx_soap_call::find(soap_request& request, const char* element) {
    auto* call = request.session.appl().find_handle<pbx_soap_call>(request.get_int(element));
    return call && request.session.attach(call->owner_.session()) ? call : nullptr;
}

pbx_soap_call::pbx_soap_call(pbx_soap_user& owner) : soap_handle(owner.appl()), owner_(owner) {}

void pbx_soap_call::attach_leg(pbx_connector_api& leg, const char* message) {
    if (leg.ended())
        return end();
    leg_ = &leg;
    hook_ = &leg.intercepts().make<hook>(*this);
    if (leg.state().call_flags())
        report(message);
}

void pbx_soap_call::watch_transfer(pbx_connector_api& leg) {
    transfer_watch_ = true;
    parties_.push_back({"xfer", {leg.parties().own.number, leg.parties().own.h323}});
    attach_leg(leg);
}

void pbx_soap_call::end() {
    queue_item("del", false);
    if (hook_ && hook_->leg())
        hook_->remove();
    hook_ = nullptr;
    leg_ = nullptr;
    owner_.remove_call(*this);
}

// ---- Items

void pbx_soap_call::add_info(pbx_soap_info info) {
    if (owner_.session().is_polled())
        infos_.push_back(std::move(info));
}

void pbx_soap_call::queue_item(const char* message, bool active) {
    pbx_soap_session& session = owner_.session();
    if (!session.is_polled())
        return;
    if (leg_ && !conf_reported_)
        if (std::optional<pbx_soap_info> conference = soap_conference_info(*leg_)) {
            add_info(std::move(*conference));
            conf_reported_ = true;
        }
    if (active && leg_ && !leg_->state().cause().empty())
        add_info({"cause", leg_->state().cause().value()});
    session.queue_call_item(pbx_soap_call_item(
        session.version(), {leg_, owner_.handle(), handle(), active, message,
                            std::exchange(infos_, {}), std::exchange(parties_, {})}));
}

void pbx_soap_call::new_state(const char* message) {
    report(message);
    if (std::exchange(clear_requested_, false))
        leg_->release();
}

void pbx_soap_call::on_facility(const event& facility) {
    const auto add = [this](const char* type, const auto& party) {
        parties_.push_back({type, {party.number, party.name}});
    };
    if (const auto* transfer = facility.as<fty_event_ct_setup>())
        add("ct", sig_party{transfer->transferring, transfer->name});
    else if (const auto* leg1 = facility.as<fty_event_diverting_leg1>())
        add("leg1", leg1->redirecting);
    else if (const auto* pickup = facility.as<fty_event_cp_pick_exe>())
        add("picking", pickup->picking_up);
    else if (const auto* leg2 = facility.as<fty_event_diverting_leg2>()) {
        add("leg2", leg2->diverting);
        if (leg2->original_called.number || leg2->original_called.name)
            add("leg2orig", leg2->original_called);
    }
}

void pbx_soap_call::on_user_user_data(std::span<const uint8_t> element) {
    if (element.empty())
        return;
    const bool in_pieces = !uui_.empty() || element[0] == uui_more_pieces;
    uui_.append(element.begin() + 1, element.end());
    if (!in_pieces || element[0] == uui_last_piece)
        add_info({"uui", 0, std::exchange(uui_, {})});
}

} // namespace tarv_os
