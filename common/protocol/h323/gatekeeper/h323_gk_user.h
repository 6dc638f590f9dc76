// The call layer's handle for its role as a gatekeeper. The call layer is notified of each
// discovery and registration, and decides.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/h323/gatekeeper/h323_ras_client.h"
#include "common/protocol/h323/gatekeeper/user_questions.h"

namespace tarv_os {

// Deleted once it is stopped and has answered all requests. Its clients outlive it.
class h323_gk_user final : public serial, public list_element {
public:
    MEM_CLASS(h323_gk_user, "h323_gk_user")

    h323_gk_user(h323& provider, const char* id, const char* second_id);

    const ucs2_text& id() const { return id_; }
    bool is_started() const { return started_; }
    // Accepts "id" and "anything@id" for each of our identifiers.
    bool serves(std::u16string_view wanted) const;
    list<h323_ras_client>& clients() { return clients_; }

    // `refusal` combines the answers of the users that have already refused.
    void offer_discovery(h323_ras_client& client, uint16_t number, client_refusal refusal = {});
    void offer_registration(h323_ras_client& client, uint16_t number, client_refusal refusal = {});
    void report_unregistration(const h323_ras_client& client, context_t reference);

private:
    using question = user_questions::question;
    using kind = user_questions::kind;
    std::optional<question> take_question(kind of, context_t handle);
    bool drop_if_released(h323_ras_client& client);
    void serial_event(serial* sender, event& e) override;
    void on_start(ras_event_start&);
    void on_stop(ras_event_stop&);
    void on_set_id(ras_event_set_gk_id& e);
    void on_discovery_confirm(ras_event_discovery_confirm& e);
    void on_discovery_reject(ras_event_discovery_reject& e);
    void on_registration_confirm(ras_event_registration_confirm& e);
    void on_registration_reject(ras_event_registration_reject& e);
    void on_verify(ras_event_registration_verify& e);
    void on_command(ras_event_non_standard_info& e);
    void on_vendor_data(ras_event_tarvelonics_data& e);

    void adopt_client(h323_ras_client& client, const ras_event_registration_confirm& confirm);
    void verify(h323_ras_client& client, const ras_event_registration_verify& how);
    h323_ras& gatekeeper() const; // exists once a gatekeeper user has started

    h323& provider_;
    ucs2_text id_;
    const ucs2_text second_id_;
    bool started_ = false;
    bool closing_ = false;
    uint64_t place_ = 0;            // position among the gatekeeper's users
    list<h323_ras_client> clients_; // confirmed by this user
};

} // namespace tarv_os
