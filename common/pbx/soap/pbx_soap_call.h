// A call as SOAP applications see it: a handle, and the items that report the call.
#pragma once

#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/soap/soap_items.h"
#include "common/protocol/soap/soap_appl.h"

namespace tarv_os {

class pbx_soap_user;

// Owned by its pbx_soap_user. A call ordered by an application has no leg at first, and may never
// get one. Ends with the leg.
class pbx_soap_call final : public soap_handle, public std::enable_shared_from_this<pbx_soap_call> {
public:
    MEM_CLASS(pbx_soap_call, "pbx_soap_call")
    // The call that the request names. Null if there is none, or if it belongs to another session.
    static pbx_soap_call* find(soap_request& request, const char* element = "call");
    explicit pbx_soap_call(pbx_soap_user& owner);

    pbx_soap_user& owner() const { return owner_; }
    pbx_connector_api* leg() const { return leg_; }
    bool is_transfer_watch() const { return transfer_watch_; }

    void attach_leg(pbx_connector_api& leg, const char* message = "update");
    void watch_transfer(pbx_connector_api& leg); // the leg of the transferred party
    void clear_when_placed() { clear_requested_ = true; }
    void end(); // reports "del", and deletes the call

    void add_info(pbx_soap_info info);
    void drop_infos() { infos_.clear(); }
    void report(const char* message) { queue_item(message, true); }

private:
    class hook;
    void queue_item(const char* message, bool active);
    void new_state(const char* message);
    void on_facility(const event& facility);
    void on_user_user_data(std::span<const uint8_t> element);

    pbx_soap_user& owner_;
    pbx_connector_api* leg_ = nullptr;
    pbx_intercept* hook_ = nullptr;
    std::vector<pbx_soap_party> parties_; // parties to report in the next item
    std::vector<pbx_soap_info> infos_;
    std::string uui_; // the pieces received so far
    bool transfer_watch_ = false;
    bool conf_reported_ = false;
    bool clear_requested_ = false;
};

// Protocol discriminators of user-user data sent in pieces.
constexpr uint8_t uui_last_piece = 3, uui_more_pieces = 4;

} // namespace tarv_os
