// Observers of users, calls, presence and chats, for special objects and user interfaces.
//
// An observer leaves its list when it is deleted. Most are notified of the present state before the
// call that adds them returns. Each of their operations may end the observer itself, a leg or
// another observer.
#pragma once

#include "common/lib/observer_list.h"
#include "common/voip/cause.h"
#include "common/voip/endpoint_addr.h"
#include "common/voip/fty/fty_presence.h"

#include <vector>

namespace tarv_os {

class pbx_connector_api;
class pbx_im_session;
class pbx_registration;
class pbx_user;
struct sig_event_setup;

// ---- Users

// For objects that keep a pointer to a user. Added by pbx_user::add_holder.
class pbx_user_holder : public observer {
public:
    // The user is still complete; drop the pointer to it.
    virtual void user_ends(pbx_user& user) = 0;
    // The user has a new password, or has moved to another PBX. Clients must log in again.
    virtual void login_changed(pbx_user& /*user*/) {}

protected:
    ~pbx_user_holder() = default;
};

// Observes a user, and others whom the user watches through groups. Added by
// group_peers::add_user_info.
class pbx_user_info : public observer {
public:
    enum class change : uint8_t { state, configuration }; // state: registrations, calls, presence

    // Reports the users that exist already, then null, and later each new user.
    virtual void user_added(pbx_user* user) = 0;
    virtual void user_changed(pbx_user& user, change what) = 0;
    virtual void user_removed(pbx_user& user) = 0;

protected:
    ~pbx_user_info() = default;
};

// Observes the configuration of a user. Added by pbx_user::add_config_info.
class pbx_user_config_info : public observer {
public:
    virtual void config_changed() = 0; // the record of the user or of a template has changed
    // Called when the list of users who try to watch this user without any rights has changed.
    virtual void unallowed_changed() {}

protected:
    ~pbx_user_config_info() = default;
};

// Observes the profiles and contacts of a user. Added by user_profiles::add_info. The numbers are
// ids of profiles and contacts.
class pbx_user_profile_info : public observer {
public:
    virtual void profile_added(uint16_t /*profile*/) {}
    virtual void profile_changed(uint16_t /*profile*/) {}
    virtual void profile_removed(uint16_t /*profile*/) {}
    virtual void contact_added(uint16_t /*profile*/, uint16_t /*contact*/) {}
    virtual void contact_changed(uint16_t /*profile*/, uint16_t /*contact*/) {}
    virtual void contact_removed(uint16_t /*profile*/, uint16_t /*contact*/) {}
    virtual void contacts_full(bool /*full*/) {}

protected:
    ~pbx_user_profile_info() = default;
};

// Observes the registrations of a user. Added by user_registrations::add_info.
class pbx_registration_info : public observer {
public:
    virtual void reg_added(pbx_registration& registration) = 0;
    virtual void reg_deleted(pbx_registration& registration) = 0;
    virtual void reg_changed(pbx_registration&) {} // the endpoint's product text has changed

protected:
    ~pbx_registration_info() = default;
};

// Observes the line of a device without a protocol. Added by registrar::register_sig.
class pbx_sig_info : public observer {
public:
    // Events for ringing, tones and media.
    virtual void recv(pbx_registration& registration, event& e) = 0;
    virtual void registration_gone() = 0; // the PBX has removed the line's registration

protected:
    ~pbx_sig_info() = default;
};

// ---- Calls

// How a leg begins. An observer may change setup and facilities; both are null if the leg began
// before the observer was added.
struct leg_start {
    sig_event_setup* setup = nullptr;
    std::vector<event>* facilities = nullptr;
    bool to_endpoint = false; // true: the PBX calls the endpoint; false: the endpoint calls
};

// Observes the legs of one user. Added by user_calls::add_connector_info.
class pbx_connector_info : public observer {
public:
    virtual void connector_added(pbx_connector_api& leg, const leg_start& start) = 0;
    virtual void connector_deleted(pbx_connector_api&) {} // the leg's intercepts end after this

protected:
    ~pbx_connector_info() = default;
};

// Observes the legs of a user, and of others whom the user watches through groups. Added by
// group_peers::add_group_connector_info.
class pbx_group_connector_info : public observer {
public:
    virtual void group_connector_added(pbx_connector_api& leg, const leg_start& start) = 0;
    // The leg has ended, or the observer may no longer see it.
    virtual void group_connector_deleted(pbx_connector_api&) {}

protected:
    ~pbx_group_connector_info() = default;
};

// Observes the legs that a user is transferring. Added by user_calls::add_transfering_info.
class pbx_transfering_info : public observer {
public:
    virtual void transfer_added(pbx_connector_api& leg) = 0;
    virtual void transfer_removed(pbx_connector_api& leg) = 0;

protected:
    ~pbx_transfering_info() = default;
};

class pbx_pickup_req_info {
public:
    virtual void pickup_result(bool ok) = 0;

protected:
    ~pbx_pickup_req_info() = default;
};

// ---- Monitors (watch/monitors.h). Rights are the bits of an allow entry.

class pbx_presence_info {
public:
    virtual void monitor_state(const endpoint_addr& target, bool up, uint32_t rights) = 0;
    virtual void presence_flags(uint32_t /*rights*/) {}
    // `entries` may have more than the rights allow to show.
    virtual void presence_update(const std::vector<fty_event_presence_notify>& entries) = 0;

protected:
    ~pbx_presence_info() = default;
};

class pbx_dialog_info {
public:
    virtual void monitor_state(const endpoint_addr& target, bool up, uint32_t rights) = 0;
    virtual void set_flags(uint32_t /*rights*/) {}
    // Whether the observer wants notifications of a group's calls. After a change, call
    // pbx_monitor::members_wanted_changed().
    virtual bool wants_calls() const { return true; }
    // Reports all legs, regardless of rights: the observer must show only what the rights allow.
    virtual void dialog_added(pbx_connector_api& leg, bool to_endpoint) = 0;
    virtual void dialog_deleted(pbx_connector_api& leg) = 0;

protected:
    ~pbx_dialog_info() = default;
};

// Receives the display that a special object offers to a client.
class pbx_gui_info {
public:
    virtual void state(const endpoint_addr& target, bool up) = 0;
    virtual void content(const packet&) {}
    virtual void command(std::string_view) {}

protected:
    ~pbx_gui_info() = default;
};

// ---- Instant messages (watch/pbx_im_session.h)

enum class im_state : uint8_t { down, alerting, connected };

// An endpoint of a chat session on the user's side.
class pbx_im_session_ep : public observer {
public:
    // The last state is `down`.
    virtual void im_state_changed(pbx_im_session& session, im_state state) = 0;
    virtual void im_recv(const fty_event_im_message& message) = 0;

protected:
    ~pbx_im_session_ep() = default;
};

// Observes the chats that others open to a user. Added by user_im::add_info.
class pbx_im_session_info : public observer {
public:
    virtual void im_session_added(pbx_im_session& session) = 0;
    virtual void im_session_deleted(pbx_im_session&) {}

protected:
    ~pbx_im_session_info() = default;
};

} // namespace tarv_os
