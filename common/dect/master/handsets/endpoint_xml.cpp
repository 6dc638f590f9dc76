#include "common/dect/master/handsets/endpoint_xml.h"

#include "common/dect/dectuser_if.h"
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/dectmaster_ep.h"
#include "common/dect/master/handsets/handset_locations.h"
#include "common/dect/master/radios/radio_table.h"

namespace tarv_os {

static void write_features(const master_context& master, const dectmaster_ep& endpoint, xml_io& xml,
                           xml_io::index ep) {
    const handset_features& features = master.locations.features_of(endpoint.ipei());
    xml.add_attrib(ep, "product-id", features.product_id);
    xml.add_attrib(ep, "sw-version", features.sw_version);
    xml.add_attrib(ep, "oem", features.oem);
}

static void write_locations(const master_context& master, const dectmaster_ep& endpoint,
                            xml_io& xml, xml_io::index parent) {
    for (const context_t handle : master.locations.radios_of(endpoint.ipei())) {
        const dectmaster_reg* radio = master.radios.find_handle(handle);
        const char* name = radio ? radio->name() : "Unknown";
        const xml_io::index loc = xml.add_tag(parent, "loc");
        xml.add_attrib(loc, "name", name);
        xml.add_content_escaped(loc, name);
    }
}

void write_status_xml(const master_context& master, const dectmaster_ep& endpoint, xml_io& xml,
                      xml_io::index handset) {
    if (endpoint.is_reg_failed())
        xml.add_attrib(handset, "reg-failed", "1");
    write_locations(master, endpoint, xml, handset);
    write_features(master, endpoint, xml, xml.add_tag(handset, "ep"));
}

std::string write_ep_xml(const master_context& master, const dectmaster_ep& endpoint) {
    const dectendpoint* handset = endpoint.handset();
    xml_io xml;
    const xml_io::index ep = xml.add_tag(xml_io::none, "ep");
    xml.add_attrib(ep, "ipei", endpoint.ipei());
    write_features(master, endpoint, xml, ep);
    write_locations(master, endpoint, xml, ep);
    if (const dectuser_if* user = endpoint.user())
        xml.add_attrib(ep, "num", std::string(user->address.number.digits()));
    if (handset && handset->is_user_assigned())
        xml.add_attrib(ep, "user-assigned", "1");
    if (handset && handset->is_anonymous())
        xml.add_attrib(ep, "anonymous", "1");
    return xml.encode().str() + "\r\n";
}

} // namespace tarv_os
