#include "common/dect/master/radios/dectmaster_reg.h"

#include "common/lib/str.h"
#include "common/os/kernel.h"

namespace tarv_os {

dectmaster_reg::dectmaster_reg(std::string name, radio_kind kind, std::string id, text product)
    : name_(std::move(name)), kind_(kind), id_(std::move(id)), product_(std::move(product)) {}

void dectmaster_reg::describe(std::string name, std::string id, text product) {
    name_ = std::move(name);
    id_ = std::move(id);
    product_ = std::move(product);
}

std::string_view dectmaster_reg::device_name() const {
    const std::string_view product = product_;
    const size_t colon = product.find(':');
    return colon == product.npos ? product : product.substr(colon + 1);
}

// ---- Its registration

void dectmaster_reg::begin_registration(context_t handle, signaling* stack, registration from) {
    handle_ = handle;
    stack_ = stack;
    registration_ = std::move(from);
    registered_at_ = kernel::get_uptime();
}

void dectmaster_reg::end_registration() {
    handle_ = 0;
    stack_ = nullptr;
}

uint32_t dectmaster_reg::uptime() const {
    return kernel::get_uptime() - registered_at_;
}

// ---- Its state

static void update_if_given(text& known, const text& received) {
    if (received)
        known = received;
}

static text sync_source(const text& received) {
    constexpr size_t longest = 15;
    return received ? text(str::copy_utf8(received, longest)) : text();
}

bool dectmaster_reg::update_status(const radio_status& received) {
    if (kind_ == radio_kind::standby) {
        status_.ldap = received.ldap;
        update_if_given(status_.region_code, received.standby_region_code);
        return false;
    }
    const bool new_info = received.info && received.info != status_.info;
    busy_count_ += received.busy && !status_.busy;
    status_.busy = received.busy;
    update_if_given(status_.info, received.info);
    update_if_given(status_.dect_version, received.dect_version);
    update_if_given(status_.ldap, received.ldap);
    update_if_given(status_.region_code, received.region_code);
    if (received.sync)
        update_sync(*received.sync);
    if (received.stats)
        status_.stats = received.stats;
    return new_info;
}

void dectmaster_reg::update_sync(const radio_sync& received) {
    if (!status_.sync)
        status_.sync.emplace();
    radio_sync& known = *status_.sync;
    known.master = received.master;
    if (received.state && received.state != known.state) {
        sync_lost_count_ += *received.state == 0;
        sync_alternate_count_ += *received.state == 2;
        known.state = received.state;
    }
    update_if_given(known.primary, sync_source(received.primary));
    update_if_given(known.alternate, sync_source(received.alternate));
}

// ---- XML for the administration

void dectmaster_reg::write_registration(xml_io& xml, xml_io::index element) const {
    xml.add_flag(element, "standby", kind_ == radio_kind::standby);
    xml.add_attrib_ip(element, "addr", registration_.addr);
    xml.add_attrib_unsigned(element, "uptime", uptime());
    xml.add_attrib(element, "info", status_.info);
    xml.add_attrib(element, "version", registration_.version);
    xml.add_attrib(element, "ldap", status_.ldap ? status_.ldap : text("-"));
    xml.add_attrib_bool(element, "busy", status_.busy);
    if (kind_ == radio_kind::standby)
        xml.add_attrib_unsigned(element, "busy-count", busy_count_);
}

void dectmaster_reg::write_sync(xml_io& xml, xml_io::index parent) const {
    const radio_sync sync = status_.sync.value_or(radio_sync());
    const xml_io::index element = xml.add_tag(parent, "sync");
    if (sync.master)
        return xml.add_flag(element, "master", true);
    xml.add_attrib_int(element, "state", sync.state.value_or(0));
    xml.add_attrib(element, "prim", sync.primary ? sync.primary : text(""));
    xml.add_attrib(element, "alt", sync.alternate ? sync.alternate : text(""));
    xml.add_attrib_unsigned(element, "alt-count", sync_alternate_count_);
    xml.add_attrib_unsigned(element, "lost-count", sync_lost_count_);
}

static void write_counters(const radio_counters& counters, xml_io& xml, xml_io::index parent) {
    const xml_io::index element = xml.add_tag(parent, "stats");
    xml.add_attrib_unsigned(element, "calls-in", counters.calls_in);
    xml.add_attrib_unsigned(element, "calls-out", counters.calls_out);
    xml.add_attrib_unsigned(element, "ho", counters.handovers);
    xml.add_attrib_unsigned(element, "ho-failed", counters.failed_handovers);
}

void dectmaster_reg::write_xml(xml_io& xml, xml_io::index parent) const {
    const xml_io::index element = xml.add_tag(parent, "radio");
    xml.add_attrib(element, "name", name_);
    if (!id_.empty())
        xml.add_attrib(element, "id", id_);
    xml.add_flag(element, "static", kind_ == radio_kind::fixed);
    xml.add_flag(element, "dyn", kind_ == radio_kind::dynamic);
    xml.add_flag(element, "uninit", waits_for_configuration());
    if (product_)
        xml.add_attrib(element, "product", device_name());
    if (registered())
        write_registration(xml, element);
    xml.add_attrib(element, "dect-version", status_.dect_version);
    xml.add_attrib(element, "region-code", status_.region_code.c_str());
    if (registered() && kind_ != radio_kind::standby) {
        write_sync(xml, element);
        write_counters(status_.stats.value_or(radio_counters()), xml, element);
    }
}

} // namespace tarv_os
