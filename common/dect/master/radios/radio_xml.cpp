// The radios as the administration shows them.
#include "common/dect/master/radios/radio_table.h"
#include "common/lib/str.h"
#include "common/os/kernel.h"

namespace tarv_os {

void radio_table::write_xml(xml_io& xml, xml_io::index parent) const {
    for (const auto& [name, radio] : radios_)
        write_xml(*radio, xml, parent);
}

std::string_view behind_colon(std::string_view product) {
    const size_t colon = product.find(':');
    return colon == product.npos ? product : product.substr(colon + 1);
}

static void write_kind(const dectmaster_reg& radio, xml_io& xml, xml_io::index element) {
    switch (radio.kind) {
    case radio_kind::fixed:
        return xml.add_flag(element, "static", true);
    case radio_kind::dynamic:
        return xml.add_flag(element, "dyn", true);
    case radio_kind::unconfigured:
        return xml.add_flag(element, "uninit", !radio.configured);
    case radio_kind::standby:
        return;
    }
}

static void write_registration(const dectmaster_reg& radio, xml_io& xml, xml_io::index element) {
    const radio_status& told = radio.status;
    xml.add_flag(element, "standby", radio.kind == radio_kind::standby);
    xml.add_attrib_ip(element, "addr", radio.addr);
    xml.add_attrib_unsigned(element, "uptime", kernel::get_uptime() - radio.registered_at);
    xml.add_attrib(element, "info", told.info);
    xml.add_attrib(element, "version", radio.version);
    xml.add_attrib(element, "ldap", told.ldap ? told.ldap : text("-"));
    xml.add_attrib_bool(element, "busy", told.busy);
    if (radio.kind == radio_kind::standby)
        xml.add_attrib_unsigned(element, "busy-count", radio.busy_count);
}

static void write_sync(const dectmaster_reg& radio, xml_io& xml, xml_io::index parent) {
    const radio_sync sync = radio.status.sync.value_or(radio_sync());
    const xml_io::index element = xml.add_tag(parent, "sync");
    if (sync.master)
        return xml.add_flag(element, "master", true);
    xml.add_attrib_int(element, "state", sync.state.value_or(0));
    xml.add_attrib(element, "prim", sync.primary);
    xml.add_attrib(element, "alt", sync.alternate);
    xml.add_attrib_unsigned(element, "alt-count", radio.sync_alternate_count);
    xml.add_attrib_unsigned(element, "lost-count", radio.sync_lost_count);
}

static void write_counters(const radio_counters& counters, xml_io& xml, xml_io::index parent) {
    const xml_io::index element = xml.add_tag(parent, "stats");
    xml.add_attrib_unsigned(element, "calls-in", counters.calls_in);
    xml.add_attrib_unsigned(element, "calls-out", counters.calls_out);
    xml.add_attrib_unsigned(element, "ho", counters.handovers);
    xml.add_attrib_unsigned(element, "ho-failed", counters.failed_handovers);
}

void radio_table::write_xml(const dectmaster_reg& radio, xml_io& xml, xml_io::index parent) {
    const xml_io::index element = xml.add_tag(parent, "radio");
    xml.add_attrib(element, "name", radio.name_);
    if (!radio.id_.empty())
        xml.add_attrib(element, "id", radio.id_);
    write_kind(radio, xml, element);
    if (radio.product)
        xml.add_attrib(element, "product", behind_colon(radio.product));
    if (radio.registered())
        write_registration(radio, xml, element);
    xml.add_attrib(element, "dect-version", radio.status.dect_version);
    xml.add_attrib(element, "region-code", radio.region_code.c_str());
    if (radio.registered() && radio.kind != radio_kind::standby) {
        write_sync(radio, xml, element);
        write_counters(radio.status.stats.value_or(radio_counters()), xml, element);
    }
}

} // namespace tarv_os
