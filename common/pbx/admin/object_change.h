// Changes to PBX objects, for forms, clients and special objects.
//
// Each function returns null once the change has been sent to the directory; the requester, if any,
// is then notified of the result. Otherwise it returns an error text, and nothing has changed.
#pragma once

#include "common/pbx/record/object_update.h"

#include <memory>

namespace tarv_os {

class pbx_api;

struct admin_rights {
    admin_level level = admin_level::none; // none: the system itself, which may do everything
    std::string node;                      // if set, only objects of this node may be changed
    std::string location;

    static admin_rights of(const user_record& administrator);
    bool operator==(const admin_rights&) const = default;
};

// The requester of a change. It may be deleted before the change ends.
class object_update_pending {
public:
    explicit object_update_pending(admin_rights rights = {}) : rights_(std::move(rights)) {}
    object_update_pending(const object_update_pending&) = delete;
    virtual ~object_update_pending() = default;

    const admin_rights& rights() const { return rights_; }
    void set_rights(admin_rights rights) { rights_ = std::move(rights); }
    bool is_pending() const { return *under_way_; }

    virtual void update_done(bool /*ok*/) {} // called once the PBX's objects are updated

    // Callback for the end of a change that starts now. The requester may be null.
    static std::function<void(bool)> completion(object_update_pending* requester);

private:
    admin_rights rights_;
    const std::shared_ptr<unsigned> under_way_ = std::make_shared<unsigned>(0);
};

bool is_open_for_changes(pbx_api& pbx); // true once the PBX has a connection to its directory
constexpr const char* pbx_not_started = "PBX not started";
constexpr const char* pbx_password_not_set = "PBX password not set";
constexpr const char* pbx_password_too_long = "Password is too long."; // see pbx_secrets
constexpr const char* pbx_invalid_network = "Invalid IP Filter";

const char* object_modify(pbx_api& pbx, object_update_pending* requester,
                          const pbx_object_update& update);
const char* object_delete(pbx_api& pbx, object_update_pending* requester, const guid& object);

// Creates the object of a <user> element from an export, or replaces the one with the same guid or
// name. The element may also describe the PBX's own entry "_ADMIN_".
const char* import_object(pbx_api& pbx, xml_body_element element);

} // namespace tarv_os
