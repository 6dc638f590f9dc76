// The VLAN of a port and the priorities of its frames (IEEE 802.1Q). Other modules read them as the
// variables "VLAN-ID" and "VLAN-PRIO" of the interface, and may change them there.
#pragma once

#include "common/os/vars.h"
#include "common/protocol/inet/core/ethernet.h"
#include "common/protocol/inet/ip4/admin/ip_config.h"

namespace tarv_os {

class vlan_settings {
public:
    enum : context_t { id_context = 1, priority_context };

    vlan_settings(ethernet_if& port, const ethif_config& config);

    void publish(const char* interface, serial& watcher) const;
    void on_change(const vars_notify& e);
    bool matches(const ethif_config& config) const;

    uint16_t tag_for(uint8_t priority) const; // VLAN tag for frames of that priority; 0: no tag
    void add_attributes(xml_io& xml, xml_io::index element) const;

private:
    // VLAN priority (0 to 7) for each of the stack's four classes.
    using priorities = std::array<uint16_t, 4>;
    static priorities priorities_of(const ethif_config& config);
    void set_id(uint32_t id);
    void set_priorities(const priorities& values);

    ethernet_if& port_;
    const uint32_t configured_id_;
    const priorities configured_priorities_;
    uint16_t id_ = 0;
    priorities priorities_{};
};

} // namespace tarv_os
