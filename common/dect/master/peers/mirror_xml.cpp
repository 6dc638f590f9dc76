// XML of the mirror, for the configuration page and the mobility master.
#include "common/dect/master/peers/dectmaster_mirror.h"
#include "common/os/kernel.h"
#include "common/os/vars.h"

namespace tarv_os {

static const char* state_name(mirror_directory::copy_state state) {
    switch (state) {
    case mirror_directory::copy_state::disabled:
        return "disabled";
    case mirror_directory::copy_state::active:
        return "active";
    case mirror_directory::copy_state::synchronized:
        return "synchronized";
    }
    return nullptr;
}

void dectmaster_mirror::write_xml(xml_io& xml, xml_io::index info) const {
    const bool active = state_ == mirror_state::active, connected = !ip_addr_is_any(peer_);
    const bool has_copy = !active && the_vars && the_vars->read("MASTER", "MIRROR-SYNC");
    xml.add_flag(info, "mirror-no-connection", !connected);
    xml.add_flag(info, "mirror-initial-synchronized", has_copy);
    xml.add_flag(info, "mirror-activate-link",
                 !active && !has_copy && (!connected || !has_user_data_));

    const xml_io::index mirror = xml.add_tag(info, "master-mirror");
    xml.add_attrib(mirror, "state", active ? "active" : "inactive");
    if (active)
        xml.add_attrib_unsigned(mirror, "active-ts", active_since_);
    if (connected) {
        xml.add_attrib_ip(mirror, "reg", peer_);
    } else if (client_.exists()) {
        xml.add_attrib(mirror, "status", "No connection.");
        if (reason_) {
            xml.add_attrib_hex(mirror, "reason-code", reason_);
            xml.add_attrib(mirror, "reason", dect_reason_text(reason_));
        }
    }
    xml.add_attrib(mirror, "ldap-server", directory_.offered() ? "active" : "inactive");
    xml.add_attrib(mirror, "ldap-replicator", state_name(directory_.copy()));
    xml.add_attrib(mirror, "user-data", has_user_data_ ? "synchronized" : "not-synchronized");
}

std::string dectmaster_mirror::standbys_document() const {
    xml_io xml;
    const xml_io::index list = xml.add_tag(xml_io::none, "standbys");
    for (const auto& peer : peers_) {
        const xml_io::index element = xml.add_tag(list, "standby");
        xml.add_attrib(element, "name", peer->name);
        xml.add_attrib(element, "device-name", peer->device_name);
        xml.add_attrib(element, "version", peer->version);
        if (ip_addr_is_any(peer->addr))
            continue;
        xml.add_attrib_ip(element, "reg", peer->addr);
        xml.add_attrib_unsigned(element, "uptime", kernel::get_uptime() - peer->registered_at);
    }
    return xml.encode().str();
}

} // namespace tarv_os
