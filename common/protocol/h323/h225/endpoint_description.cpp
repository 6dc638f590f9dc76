#include "common/protocol/h323/h225/endpoint_description.h"

#include "common/lib/format.h"
#include "common/os/kernel.h"
#include "common/os/vars.h"

namespace tarv_os {

static std::string update_marks() {
    if (!the_vars)
        return {};
    bool any = false;
    const auto mark = [&](const char* name) {
        const std::optional<vars_record> record = the_vars->read("UPDATE", name);
        any |= record.has_value();
        return std::string(record && !record->str().empty() ? record->str() : "-");
    };
    const std::string boot = mark("BOOT"), prot = mark("PROT"), check = mark("CHECK");
    return any ? lib_string(" [%s/%s/%s]", boot, prot, check) : "";
}

static std::string own_product() {
    std::string product = kernel::get_product();
    if (const std::string device = kernel::get_device_name(); !device.empty())
        product += ":" + device;
    return product + update_marks();
}

vendor_description vendor_description::own(const char* product) {
    return {own_h221_identity, product ? product : own_product(), kernel::get_version()};
}

} // namespace tarv_os
