// Objects of the type "loc": a node of the number plan, and the PBX that serves a location.
#pragma once

#include "common/pbx/pbx_observers.h"
#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/users/pbx_address.h"
#include "common/pbx/users/pbx_location.h"

namespace tarv_os {

// Defines a location, whose name is the object's H.323 name. A slave PBX registers at this object.
class pbx_location_user final : public pbx_pseudo_user,
                                pbx_user_config_info,
                                pbx_registration_info {
public:
    pbx_location_user(pbx_user& user, const xml_io& xml, xml_io::index pseudo);
    ~pbx_location_user() override;

    static pbx_location_user* of(const pbx_user& user);        // null for any other object
    pbx_location* location() const { return location_.get(); } // null without a name
    const pbx_address& slave() const { return slave_; }

    bool update_config(const xml_io& xml, xml_io::index pseudo) override;
    void config_xml(xml_io& xml, xml_io::index pseudo) const override;
    bool is_gateway() const override { return true; }
    bool may_watch_any_group() const override { return true; }

private:
    void config_changed() override;
    void reg_added(pbx_registration&) override { follow_slave(); }
    void reg_deleted(pbx_registration&) override { follow_slave(); }
    void reg_changed(pbx_registration&) override { follow_slave(); }

    void leave_location();
    void follow_slave();
    void set_domain(std::string domain);

    pbx_user& user_;
    // Options by name, such as "esc" or "incomplete.e164".
    std::map<std::string, std::string, std::less<>> options_;
    named_ref<pbx_location> location_;
    pbx_address slave_;
    std::string domain_; // the slave's domain; empty if another location had it first
};

} // namespace tarv_os
