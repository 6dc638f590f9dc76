#include "common/protocol/inet/ip4/ethernet/vlan_settings.h"

#include <cstring>

namespace tarv_os {

constexpr int vlan_priority_shift = 13;
constexpr uint32_t highest_vlan_priority = 7;

vlan_settings::vlan_settings(ethernet_if& port, const ethif_config& config)
    : port_(port), configured_id_(config.vlan_id), configured_priorities_(priorities_of(config)) {
    set_id(configured_id_);
    set_priorities(configured_priorities_);
}

vlan_settings::priorities vlan_settings::priorities_of(const ethif_config& config) {
    const auto value = [&](uint32_t own) {
        return static_cast<uint16_t>(std::min(own ? own : config.vlan_prio, highest_vlan_priority));
    };
    if (!config.vlan_prio)
        return {};
    return {0, value(config.vlan_prio), value(config.vlan_prio2), value(config.vlan_prio3)};
}

bool vlan_settings::matches(const ethif_config& config) const {
    return config.vlan_id == configured_id_ && priorities_of(config) == configured_priorities_;
}

void vlan_settings::set_id(uint32_t id) {
    port_.set_vlan_id(id_ = id & 0xfff);
}

void vlan_settings::set_priorities(const priorities& values) {
    priorities_ = values;
    for (size_t i = 0; i < values.size(); ++i)
        port_.set_vlan_prio(i, values[i] << vlan_priority_shift);
}

uint16_t vlan_settings::tag_for(uint8_t priority) const {
    return id_ | priorities_[priority % priorities_.size()] << vlan_priority_shift;
}

void vlan_settings::publish(const char* interface, serial& watcher) const {
    if (!the_vars)
        return;
    the_vars->publish(interface, "VLAN-ID", -1, {&id_, sizeof id_});
    the_vars->publish(interface, "VLAN-PRIO", -1, {priorities_.data(), sizeof priorities_});
    the_vars->watch(interface, "VLAN-ID", -1, watcher, id_context);
    the_vars->watch(interface, "VLAN-PRIO", -1, watcher, priority_context);
}

void vlan_settings::on_change(const vars_notify& e) {
    uint16_t value;
    if (!e.record || e.record->value.size() != sizeof value)
        return;
    std::memcpy(&value, e.record->value.data(), sizeof value);
    if (e.context == id_context)
        return set_id(value);
    value = std::min<uint16_t>(value, highest_vlan_priority);
    set_priorities({0, value, value, value});
}

void vlan_settings::add_attributes(xml_io& xml, xml_io::index element) const {
    for (const auto& [name, value] :
         {std::pair("vlan-id", id_), std::pair("vlan-prio", priorities_[1]),
          std::pair("vlan-prio2", priorities_[2]), std::pair("vlan-prio3", priorities_[3])})
        if (value)
            xml.add_attrib_unsigned(element, name, value);
}

} // namespace tarv_os
