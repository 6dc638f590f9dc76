#include "common/dect/master/admin/master_commands.h"
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/peers/mirror_link.h"
#include "common/dect/master/peers/standby_masters.h"
#include "common/dect/master/radios/radio_supervision.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/lib/str.h"

#include <algorithm>
#include <bitset>

namespace tarv_os {

static const char* option_or(arguments words, const char* option, const char* without) {
    const char* value = str::args_value(words, option);
    return value ? value : without;
}

static std::string decoded_option(arguments words, const char* option) {
    return str::url_decode(option_or(words, option, ""));
}

static std::string device_modes() {
    return kernel::get_mode("CPU", "ADMIN").value_or("");
}

// ---- New radios

packet master_commands::show_add_popup(arguments words) {
    const char* name = str::args_value(words, "/radio_add");
    if (!name)
        return packet("?\r\n");
    xml_io xml;
    const xml_io::index popup = xml.add_tag(xml_io::none, "radio_add");
    xml.add_attrib(popup, "name", name);
    xml.add_attrib(popup, "manufacturer_name", kernel::get_manufacturer());
    xml.add_attrib(popup, "modes", device_modes());
    if (const ip_addr other = master_.standbys.alternate_master(); !ip_addr_is_any(other))
        xml.add_attrib_ip(popup, "alt-master", other);
    if (!master_.role.mobility_member() && master_.radios.find(name))
        xml.add_attrib(popup, "radio-id", proposed_id(name));
    xml.add_packet(popup, packet(join_.document(kerberos_join::password::masked)));
    return xml.encode();
}

// The radio's own id. If it has none, the lowest id that no radio uses.
std::string master_commands::proposed_id(const char* radio) const {
    const std::string& own = master_.radios.find(radio)->id();
    if (str::to_unsigned(own.c_str()))
        return own;
    std::bitset<255> used;
    for (const auto& [name, other] : master_.radios.all())
        if (const uint32_t id = str::to_unsigned(other->id().c_str()); id < used.size())
            used.set(id);
    size_t free = 1;
    while (free < used.size() && used[free])
        ++free;
    return std::to_string(free);
}

void master_commands::add_radio(arguments words) {
    dectmaster_reg* radio = master_.radios.find(str::args_value(words, "/add"));
    if (!radio || !radio->waits_for_configuration())
        return;
    radio_setup setup;
    if (!master_.role.mobility_member()) {
        if (const char* id = str::args_value(words, "/radio-id"); id && *id)
            master_.radios.set_id(*radio, id);
        setup.sync_master = option_or(words, "/sync-master", "");
        setup.alternate_sync_master = option_or(words, "/alt-sync-master", "");
    }
    setup.device_name = decoded_option(words, "/device-name");
    setup.alternate_master = str::to_ip(option_or(words, "/alt-master", "")).address;
    setup.sync_region = option_or(words, "/sync-region", "");
    join_.read(words);
    setup.variables.push_back({.module = "CMD0",
                               .name = "KCMD",
                               .value = join_.document(kerberos_join::password::shown)});
    master_.radios.configure(*radio, std::move(setup));
}

// ---- Known radios

static sig_event_airsync_data moved(const dectmaster_reg& radio) {
    return {.data = packet("<airsync><move/></airsync>"), .parameters = radio.id()};
}

// With "/new" another radio replaces the removed one: the two swap their ids.
void master_commands::remove_radio(arguments words) {
    dectmaster_reg* radio = master_.radios.find(str::args_value(words, "/del"));
    if (!radio)
        return;
    const char* name = str::args_value(words, "/new");
    if (dectmaster_reg* other = name ? master_.radios.find(name) : nullptr) {
        const std::string id = radio->id();
        master_.radios.set_id(*radio, other->id());
        master_.radios.set_id(*other, id);
        master_.radios.notify_airsync(*radio, moved(*radio));
        master_.radios.notify_airsync(*other, moved(*other));
    }
    if (!radio->registered()) {
        master_.radios.remove(*radio);
        master_.missing_radios.check_limit();
    }
}

static packet radio_added() {
    xml_io xml;
    const xml_io::index answer = xml.add_tag(xml_io::none, "radio_add");
    xml.add_attrib(answer, "state", "ok");
    xml.add_attrib(answer, "manufacturer_name", kernel::get_manufacturer());
    return xml.encode();
}

// Changes the radios as the options demand, and then lists them. With "/userlevel" the user may
// only read.
packet master_commands::xml_radios(arguments words) {
    const bool may_change = !str::args_value(words, "/userlevel");
    if (may_change && str::args_value(words, "/clear-stats"))
        master_.radios.clear_statistics();
    if (may_change && str::args_value(words, "/add")) {
        if (str::view(str::args_value(words, "/save")) == "OK")
            add_radio(words);
        return radio_added();
    }
    if (may_change && str::args_value(words, "/del"))
        remove_radio(words);

    xml_io xml;
    const xml_io::index radios = xml.add_tag(xml_io::none, "radios");
    xml.add_attrib(radios, "sort1", option_or(words, "/sort1", "name"));
    xml.add_attrib(radios, "sort-order1", option_or(words, "/sort-order1", "ascending"));
    xml.add_attrib(radios, "sort2", option_or(words, "/sort2", "name"));
    xml.add_attrib(radios, "sort-order2", option_or(words, "/sort-order2", "ascending"));
    xml.add_attrib(radios, "userlevel", str::args_value(words, "/userlevel"));
    xml.add_attrib_unsigned(radios, "mode", static_cast<uint32_t>(master_.role.mode()));
    if (master_.mirror.exists())
        xml.add_attrib_bool(radios, "active", master_.role.mirror_active());
    xml.add_attrib(radios, "manufacturer_name", kernel::get_manufacturer());
    xml.add_flag(radios, "max_static_radios", master_.missing_radios.limit_reached());
    xml.add_attrib(radios, "modes", device_modes());
    xml.add_content(radios, ""); // forces an end tag, which the pages need
    if (const char* moved = str::args_value(words, "/move"))
        xml.add_content_escaped(xml.add_tag(radios, "move"), moved);
    for (const auto& standby : master_.standbys.all())
        standby->write_xml(xml, radios);
    for (const auto& [name, radio] : master_.radios.all())
        radio->write_xml(xml, radios);
    return xml.encode();
}

} // namespace tarv_os
