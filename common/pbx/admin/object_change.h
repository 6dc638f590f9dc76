// How forms, clients and special objects change the objects of the PBX.
//
// Each function gives null when the change has gone to the directory; the requester, if there is
// one, then hears how it ended. Otherwise it gives the reason, and nothing has changed.
#pragma once

#include "common/pbx/record/object_update.h"

#include <memory>

namespace tarv_os {

class pbx_api;

struct admin_rights {
    admin_level level = admin_level::none; // none: the system itself, which may do everything
    std::string node;                      // where given, only the objects there
    std::string location;

    static admin_rights of(const user_record& administrator);
};

// Who asks for a change. It may end before the answer.
class object_update_pending {
public:
    explicit object_update_pending(admin_rights rights = {}) : rights_(std::move(rights)) {}
    object_update_pending(const object_update_pending&) = delete;
    virtual ~object_update_pending() = default;

    const admin_rights& rights() const { return rights_; }
    void set_rights(admin_rights rights) { rights_ = std::move(rights); }
    bool is_pending() const { return *under_way_; }

    virtual void update_done(bool /*ok*/) {} // the PBX's objects have followed

    // What the end of a change that begins now is to call; for a requester or for none.
    static std::function<void(bool)> completion(object_update_pending* requester);

private:
    admin_rights rights_;
    const std::shared_ptr<unsigned> under_way_ = std::make_shared<unsigned>(0);
};

bool is_open_for_changes(pbx_api& pbx); // it has its directory, and knows what that holds
constexpr const char* pbx_not_started = "PBX not started";
constexpr const char* pbx_password_not_set = "PBX password not set";

const char* object_modify(pbx_api& pbx, object_update_pending* requester,
                          const pbx_object_update& update);
const char* object_delete(pbx_api& pbx, object_update_pending* requester, const guid& object);

// Writes a <user> of an export, "_ADMIN_" too, in place of the object of its guid or its name.
const char* import_object(pbx_api& pbx, xml_body_element element);

} // namespace tarv_os
