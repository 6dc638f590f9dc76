// An application's session at the PBX, and the map of this folder.
//
//   pbx_soap_user.h      a user whose calls a session watches
//   pbx_soap_call.h      one of those calls
//   pbx_soap_makecall.h  a call that the user's phone places
//   soap_items.h         reports of users and calls
//   soap_control.cpp     methods that control calls
//   soap_queries.cpp     methods for queries, presence and messages
#pragma once

#include "common/pbx/pbx_observers.h"
#include "common/pbx/users/pbx_user.h"
#include "common/protocol/soap/soap_appl.h"

#include <deque>
#include <list>

namespace tarv_os {

class pbx_soap_user;
struct pbx_soap_user_report;

void write_soap_version(pbx_api& pbx, soap_writer& answer);

// Reports its own user, until that user is deleted, and those that this user monitors through
// groups.
class pbx_soap_session final : public soap_handle_session, private pbx_user_info {
public:
    MEM_CLASS(pbx_soap_session, "pbx_soap_session")
    static std::unique_ptr<soap_handle_session> create(pbx_api& pbx, soap_reader& request);
    pbx_soap_session(pbx_user& user, text application, uint32_t version);
    ~pbx_soap_session() override;

    const text& application() const { return application_; }
    uint32_t version() const { return version_; }

    void monitor(); // starts reporting users, if not started yet
    int32_t add_user(pbx_user& user, soap_reader& request); // returns the user's handle
    void remove_user(pbx_soap_user& user);
    void queue_call_item(packet item);

    void status(packet& into) const override;

private:
    bool has_events() const override { return !user_items_.empty() || !call_items_.empty(); }
    void write_events(soap_writer& out) override;
    void poll_resumed() override { monitor(); }
    void poll_timeout() override;

    void user_added(pbx_user* user) override;
    void user_changed(pbx_user& user, change what) override;
    void user_removed(pbx_user& user) override;
    void queue_user_item(const pbx_soap_user_report& report);

    const user_ref user_; // null once the user is deleted
    const text application_;
    const uint32_t version_;
    std::deque<packet> user_items_;
    std::deque<packet> call_items_;
    std::list<std::unique_ptr<pbx_soap_user>> users_;
};

} // namespace tarv_os
