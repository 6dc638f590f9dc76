#include "common/pbx/client/contacts/client_contact_calls.h"

#include "common/lib/document/xml_body.h"
#include "common/os/debug.h"
#include "common/pbx/client/client_display.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/client/leg_observer.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/record/user_parts.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/routing/visible_parties.h"

namespace tarv_os {

// ---- One call

// Owned by client_contact_calls; deleted before its leg.
class pbx_client_contact_call final : private leg_observer, private pbx_pickup_req_info {
public:
    MEM_CLASS(pbx_client_contact_call, "pbx_client_contact_call")
    pbx_client_contact_call(pbx_client_session& session, uint16_t contact, uint32_t id,
                            const uint32_t& rights)
        : session_(session), contact_(contact), id_(id), rights_(rights) {}
    ~pbx_client_contact_call();

    void show(pbx_connector_api& leg, bool to_endpoint);
    uint32_t id() const { return id_; }
    std::unique_ptr<pbx_pickup_req> pick_up(); // null if the call has ended
    void await(std::unique_ptr<pbx_pickup_req> pickup) { pickup_ = std::move(pickup); }

private:
    xml_body_node name_in(xml_body_writer& update) const;
    void new_state(uint16_t flags) override;
    void leg_ended() override {} // client_contact_calls deletes this object
    void pickup_result(bool ok) override;

    pbx_client_session& session_;
    const uint16_t contact_;
    const uint32_t id_;
    const uint32_t& rights_; // the user's current rights
    std::unique_ptr<pbx_pickup_req> pickup_;
};

pbx_client_contact_call::~pbx_client_contact_call() {
    pickup_ = nullptr;
    xml_body_writer removal(xml_declaration::none, "remove-contact-call");
    name_in(removal);
    session_.queue_notification(removal.to_packet());
    watch("_pbx_client_contact_call");
}

xml_body_node pbx_client_contact_call::name_in(xml_body_writer& update) const {
    return update.root().number_attribute("contact", contact_).number_attribute("id", id_);
}

void pbx_client_contact_call::show(pbx_connector_api& leg, bool to_endpoint) {
    xml_body_writer update(xml_declaration::none, "add-contact-call");
    const xml_body_node call = name_in(update);
    call.attribute("direction", to_endpoint ? "incoming" : "outgoing");
    if (leg.ids().conference != call_identifier{})
        call.attribute("conf", lib_string("%H", leg.ids().conference));
    session_.queue_notification(update.to_packet());
    observe_leg(leg);
}

void pbx_client_contact_call::new_state(uint16_t flags) {
    const call_state state = call_state_in(flags);
    if (state == call_state::idle)
        return;
    xml_body_writer update(xml_declaration::none, "update-contact-call");
    const xml_body_node call = name_in(update).attribute("state", call_state_name(state));
    if (rights_ & pbx_right::ids && shows_remote_party(*leg())) {
        const endpoint_addr remote = remote_seen_by(*leg(), &session_.user());
        call.text_if_any("number", lib_string("%n", remote.number))
            .text_if_any("name", party_name_of(remote));
    }
    call.flag("hold", flags & call_flag::holding).flag("waiting", flags & call_flag::waiting);
    session_.queue_notification(update.to_packet());
}

std::unique_ptr<pbx_pickup_req> pbx_client_contact_call::pick_up() {
    pickup_ = nullptr;
    if (!leg())
        return nullptr;
    pbx_pickup_req_info& observer = *this;
    return std::make_unique<pbx_pickup_req>(session_.user(), observer,
                                            pickup_selector{.call_id = leg()->ids().call});
}

void pbx_client_contact_call::pickup_result(bool ok) {
    pickup_ = nullptr;
    watch(ok ? "PICKUP_OK" : "PICKUP_FAILED");
}

// ---- All calls of a contact

client_contact_calls::client_contact_calls(pbx_client_session& session, uint16_t contact)
    : session_(session), contact_(contact) {}

client_contact_calls::~client_contact_calls() = default;

void client_contact_calls::start(const sig_party& party) {
    monitor_ = monitor_dialog(session_.user(), *this, party);
}

void client_contact_calls::stop() {
    monitor_ = nullptr;
    calls_.clear();
}

void client_contact_calls::monitor_state(const endpoint_addr&, bool up, uint32_t rights) {
    set_flags(up ? rights : 0);
}

void client_contact_calls::set_flags(uint32_t rights) {
    rights_ = rights;
    if (!(rights_ & (pbx_right::dialog | pbx_right::ids)))
        calls_.clear();
}

void client_contact_calls::dialog_added(pbx_connector_api& leg, bool to_endpoint) {
    if (!(rights_ & (pbx_right::dialog | pbx_right::ids)) || leg.ended())
        return;
    std::unique_ptr<pbx_client_contact_call>& added = calls_[leg.id()];
    added = std::make_unique<pbx_client_contact_call>(session_, contact_, next_call_++, rights_);
    added->show(leg, to_endpoint);
}

void client_contact_calls::dialog_deleted(pbx_connector_api& leg) {
    calls_.erase(leg.id());
}

void client_contact_calls::pick_up(uint32_t id) {
    const auto find = [&] {
        return std::ranges::find_if(calls_, [&](auto& each) { return each.second->id() == id; });
    };
    const auto call = find();
    if (call == calls_.end())
        return;
    std::unique_ptr<pbx_pickup_req> pickup = call->second->pick_up();
    if (const auto still = find(); still != calls_.end()) // the pickup may have ended the call
        still->second->await(std::move(pickup));
}

} // namespace tarv_os
