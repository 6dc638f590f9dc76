#include "common/dect/protocol/dect_message.h"

#include "common/lib/document/record_io.h"

namespace tarv_os {

// ---- Handsets

static bool cipher_key(record_io& io, const char* name, octets& key) {
    constexpr size_t longest = 16;
    io.unless_default(name, key);
    if (key.size() > longest)
        key = octets(key.data(), longest);
    return true;
}

static bool layout(record_io& io, handset_entry& h) {
    constexpr char set[] = "1"; // value of flags in this element; other messages have "true"
    bool early_encryption = !h.cki.empty();
    return io.always("ipei", h.ipei) && io.always("dsp", h.display) && io.always("pin", h.pin) &&
           io.unless_default("subscription", h.subscription) &&
           io.flag("subscribing", h.subscribing, set) &&
           io.flag("early-encryption", early_encryption, set) && io.unless_default("cki", h.cki) &&
           cipher_key(io, "ciph", h.cipher_key) && io.given("e164", h.e164) &&
           io.given("fc", h.fc) && io.flag("anonymous", h.anonymous, set) &&
           io.unless_default("ts", h.time_stamp) && io.given("master-id", h.master_id) &&
           io.given("mcid", h.mcid) && io.flag("user-assigned", h.user_assigned, set) &&
           io.flag("mihotdesk", h.hot_desk, set);
}

// ---- The user databases

static bool layout(record_io& io, users_subscription& m) {
    return io.element("users", "subscription") && io.needed("ipei", m.ipei) &&
           io.flag("login", m.login) && io.unless_default("subs", m.subscription) &&
           io.unless_default("cki", m.cki) && cipher_key(io, "ciph", m.cipher_key);
}

static bool layout(record_io& io, users_request& m) {
    return io.element("users", "request") && io.flag("all", m.all) &&
           io.flag("sys-config", m.sys_config);
}

static bool layout(record_io& io, users_handsets& m) {
    return io.element("users") &&
           io.word("cmd",
                   {"add-anon", "del-anon", "del-all-anon", "response", "overwrite", "add",
                    "update", "delete"},
                   m.command) &&
           io.flag("first", m.first) && io.flag("last", m.last) && io.list("ep", m.handsets);
}

static bool layout(record_io& io, users_sys_config& m) {
    return io.element("users", "sys-config") && io.source("dect", m.dect);
}

static bool layout(record_io& io, users_text& m) {
    return io.element("users", "message") && io.needed("message", m.message);
}

// ---- Messages from radios

static bool layout(record_io& io, radio_request& m) {
    return io.element("radio", "request") && io.given("ipei", m.ipei) &&
           io.flag("ar-request", m.ar_request) && io.flag("ck-request", m.ck_request) &&
           io.given("id", m.id) && io.flag("startup-config", m.startup_config);
}

static bool layout(record_io& io, radio_sync& s) {
    return io.given("prim", s.primary) && io.given("alt", s.alternate) &&
           io.given("state", s.state) && io.flag("master", s.master);
}

static bool layout(record_io& io, radio_counters& c) {
    return io.always("calls-in", c.calls_in) && io.always("calls-out", c.calls_out) &&
           io.always("ho", c.handovers) && io.always("ho-failed", c.failed_handovers);
}

static bool layout(record_io& io, radio_status& m) {
    const auto region = [&](record_io& info) { return info.given("region-code", m.region_code); };
    return io.element("radio") && io.flag("busy", m.busy) && io.given("info", m.info) &&
           io.given("dect-version", m.dect_version) && io.given("ldap", m.ldap) &&
           io.given("region-code", m.standby_region_code) && io.child("sync", m.sync) &&
           io.child("info", !!m.region_code, region) && io.child("stats", m.stats);
}

static bool layout(record_io& io, handset_location& m) {
    // A message contains neither the default coding nor an unknown one.
    if (!io.reading() && !m.char_coding)
        m.char_coding = dect_unknown;
    return io.element_of({"lu", "lr", "lp"}, m.step) && io.needed("ipei", m.ipei) &&
           io.unless_default("lang", m.language, dect_unknown) &&
           io.unless_default("char-coding", m.char_coding, dect_unknown) &&
           io.unless_default("product-id", m.product_id) &&
           io.unless_default("sw-version", m.sw_version) && io.unless_default("oem", m.oem);
}

static bool layout(record_io& io, location_cancel& m) {
    return io.element("lc") && io.needed("ipei", m.ipei) && io.given("error", m.error);
}

static bool layout(record_io& io, location_cancel_confirm& m) {
    return io.element("lc_cfm") && io.needed("ipei", m.ipei) && io.given("error", m.error);
}

static bool layout(record_io& io, handset_added_ack& m) {
    return io.element("add_ack") && io.needed("ipei", m.ipei) && io.needed("dsp", m.display);
}

static bool layout(record_io& io, mwi_shown& m) {
    return io.element("mwi") && io.needed("ipei", m.ipei) && io.needed("ack", m.ack);
}

static bool layout(record_io&, airsync_message&) { // forwarded without being decoded
    return false;
}

static bool layout(record_io& io, cki_request& m) {
    return io.element("ck") && io.needed("ipei", m.ipei) && io.flag("test-request", m.test_request);
}

static bool layout(record_io& io, cki_cancel& m) {
    return io.element("cc") && io.needed("ipei", m.ipei) && io.needed("cki", m.cki);
}

static bool layout(record_io& io, broadcast_count& m) {
    return io.element("radio-bc") && io.needed("regs", m.registrations);
}

// ---- Messages to radios and standby masters

static bool layout(record_io& io, cki_answer& m) {
    return io.element("ck_ack") && io.needed("ipei", m.ipei) && io.given("index", m.index) &&
           io.given("error", m.error);
}

static bool layout(record_io& io, std::string& ipei) {
    return io.needed("ipei", ipei);
}

static bool layout(record_io& io, handset_reject& m) {
    return io.element("master", "reject") && io.list("ep", m.ipeis);
}

static bool layout(record_io& io, dect_directory_search& s) {
    return io.given("search-server", s.server) && io.given("search-user", s.user) &&
           io.given("search-pwd", s.password) && io.given("search-base", s.base) &&
           io.given("search-name-attrs", s.name_attributes) &&
           io.given("search-num-attrs", s.number_attributes) && io.given("dl-cc", s.cc) &&
           io.given("dl-ac", s.ac) && io.given("dl-ntp", s.ntp) && io.given("dl-itp", s.itp) &&
           io.given("dl-col", s.col) && io.given("dl-subscr", s.subscriber);
}

static bool layout(record_io& io, radio_info& m) {
    text mode = m.mirror ? "mirror" : nullptr;
    const bool is_one = io.element("master", "info") && io.given("id", m.id) &&
                        io.given("region-code", m.region_code) && io.given("mode", mode) &&
                        io.given("pbx-type", m.pbx_type) &&
                        io.always("dev-mm-support", m.dev_mm_support) &&
                        io.given("conf-unit-number", m.conference_unit) &&
                        io.unless_default("record", m.recording) &&
                        io.unless_default("registration-delay", m.registration_delay) &&
                        io.child("dir-search", m.search);
    m.mirror = mode == "mirror";
    return is_one;
}

static bool layout(record_io& io, location_answer& m) {
    return io.element("lu_ack") && io.needed("ipei", m.ipei) && io.flag("roaming", m.roaming) &&
           io.unless_default("lang", m.language, dect_unknown) &&
           io.unless_default("char-coding", m.char_coding, dect_unknown) &&
           io.given("product-id", m.product_id) && io.given("sw-version", m.sw_version) &&
           io.given("oem", m.oem) && io.given("error", m.error);
}

static bool layout(record_io& io, handset_referral& r) {
    return io.given("ref", r.radio) && io.given("ipei", r.ipei) &&
           io.flag("ar-request", r.ar_request) && io.flag("ck-request", r.ck_request) &&
           io.flag("unknown", r.unknown) && io.given("name", r.name) &&
           io.unless_default("key", r.key) && io.unless_default("ip", r.addr) &&
           io.unless_default("alt-ip", r.alternate) && io.given("cki", r.cki) &&
           cipher_key(io, "ciph", r.cipher_key);
}

static bool layout(record_io& io, master_referral& r) {
    return io.given("ref", r.radio) && io.given("id", r.id) && io.given("name", r.name) &&
           io.unless_default("key", r.key) && io.unless_default("ip", r.addr) &&
           io.unless_default("alt-ip", r.alternate);
}

static bool layout(record_io& io, referral_message& m) {
    return io.element("master", "response") && io.list("ep", m.handsets) &&
           io.list("master", m.masters);
}

static bool layout(record_io& io, idle_display_message& m) {
    return io.element("idle_dsp_upd") && io.needed("pun", m.ipei) && io.needed("txt", m.shown);
}

static bool layout(record_io& io, radio_variable& v) {
    return io.needed("module-name", v.module) && io.needed("name", v.name) &&
           io.needed("value", v.value) && io.unless_default("flags", v.flags, 1) &&
           io.unless_default("index", v.index, -1);
}

static bool layout(record_io& io, radio_setup& m) {
    const auto variables = [&](record_io& vars) { return vars.list("var", m.variables); };
    return io.element("config") && io.needed("master-ip", m.master) && io.needed("name", m.name) &&
           io.needed("pwd", m.password) && io.unless_default("device-name", m.device_name) &&
           io.unless_default("alt-master", m.alternate_master) &&
           io.given("radio-id", m.radio_id) && io.unless_default("sync-master", m.sync_master) &&
           io.unless_default("alt-sync-master", m.alternate_sync_master) &&
           io.unless_default("sync-region", m.sync_region) &&
           io.child("vars", !m.variables.empty(), variables);
}

static bool layout(record_io& io, standby_radio& m) {
    return io.element("standby") && io.word("cmd", {"init", "update", "delete"}, m.command) &&
           io.given("name", m.name) && io.given("value", m.value);
}

// ---- Messages to the mobility master

static bool layout(record_io& io, mobility_options& m) {
    return io.element("master", "config") && io.always("pari-active", m.pari_active) &&
           io.always("early-encryption", m.early_encryption);
}

static bool layout(record_io& io, mobility_complete&) {
    bool complete = true;
    return io.element("master") && io.flag("endpoints-complete", complete) && complete;
}

static bool layout(record_io& io, mobility_info& m) {
    return io.element("master", "info") && io.needed("device-name", m.device_name) &&
           io.needed("version", m.version) && io.source("standbys", m.standbys);
}

static bool layout(record_io& io, mobility_handset& h) {
    return io.needed("ipei", h.ipei) && io.unless_default("cki", h.cki) &&
           cipher_key(io, "ciph", h.cipher_key) && io.flag("subs", h.subscribed) &&
           io.flag("anonymous", h.anonymous);
}

static bool layout(record_io& io, mobility_handsets& m) {
    return io.element("master") && io.word("cmd", {"add", "del"}, m.command) &&
           io.list("ep", m.handsets);
}

static bool layout(record_io& io, handset_subscription& s) {
    return io.needed("ipei", s.ipei) && io.flag("complete", s.complete);
}

static bool layout(record_io& io, mobility_subscriptions& m) {
    return io.element("master", "subscribe") && io.list("ep", m.handsets);
}

static bool layout(record_io& io, mobility_identity& m) {
    constexpr char deletes[] = "delete-regs", checks[] = "check-standby-ip";
    text command = m.delete_registrations_of                  ? deletes
                   : !ip_addr_is_unspecified(m.check_standby) ? checks
                                                              : nullptr;
    const auto subject = [&](record_io& master) {
        return master.given("name", m.delete_registrations_of) &&
               master.unless_default("ip", m.check_standby);
    };
    return io.element("master") && io.needed("id", m.id) && io.always("name", m.name) &&
           io.always("key", m.key) && io.always("alt-ip", m.alternate) &&
           io.given("cmd", command) && (!command || command == deletes || command == checks) &&
           io.child("master", !!command, subject);
}

// All requests have the same element and command. Only the child element and its attributes tell
// them apart.
template <class Inside>
static bool request(record_io& io, const char* subject, Inside inside) {
    bool found = false;
    return io.element("master", "request") &&
           io.child(subject, true, [&](record_io& child) { return found = inside(child); }) &&
           found;
}

static bool layout(record_io& io, mobility_handset_request& m) {
    return request(io, "ep", [&](record_io& ep) {
        return ep.needed("ipei", m.ipei) && ep.needed("ref", m.radio) &&
               ep.flag("ar-request", m.ar_request) && ep.flag("ck-request", m.ck_request);
    });
}

static bool layout(record_io& io, mobility_master_request& m) {
    return request(io, "master", [&](record_io& master) {
        return master.needed("id", m.id) && master.needed("ref", m.radio);
    });
}

static bool layout(record_io& io, mobility_cki_request& m) {
    return request(io, "ck", [&](record_io& ck) {
        return ck.needed("ipei", m.ipei) && ck.needed("ref", m.radio);
    });
}

static bool layout(record_io& io, mobility_cki_cancel& m) {
    return request(io, "cc", [&](record_io& cc) {
        return cc.needed("ipei", m.ipei) && cc.needed("cki", m.cki);
    });
}

// ---- Messages from the mobility master

static bool layout(record_io& io, mobmaster_cki& c) {
    return io.given("ref", c.radio) && io.given("ipei", c.ipei) && io.given("cki", c.cki) &&
           io.given("error", c.error);
}

static bool layout(record_io& io, mobmaster_response& m) {
    return io.element("mobmaster", "response") && io.list("ep", m.handsets) &&
           io.list("master", m.masters) && io.list("ck", m.indexes);
}

static bool layout(record_io& io, mobmaster_registration& m) {
    return io.element("mobmaster", "registration") && io.flag("noerror", m.accepted) &&
           io.given("error", m.error);
}

static bool layout(record_io& io, mobmaster_delete& m) {
    return io.element("mobmaster", "delete") && io.list("ep", m.ipeis);
}

static bool layout(record_io& io, mobmaster_subscriptions& m) {
    return io.element("mobmaster", "subscribe") && io.list("ep", m.handsets);
}

static bool layout(record_io& io, ip_addr& standby) {
    return io.needed("ip", standby);
}

static bool layout(record_io& io, mobmaster_delete_standby& m) {
    return io.element("mobmaster", "delete-standby-ip") && io.list("master", m.addresses);
}

// ---- Messages between mirrors

static bool layout(record_io& io, mirror_message& m) {
    const auto command = [&] {
        return io.word("cmd", {"info", "user-data-start", "user-data-complete"}, m.command);
    };
    const auto device = [&] {
        return io.given("device-name", m.device_name) && io.given("version", m.version);
    };
    const bool device_first = m.command == mirror_command::info;
    return io.element("master-mirror") &&
           (device_first ? device() && command() : command() && device()) &&
           io.given("connected-ip", m.connected) &&
           io.word_unless_default("state", {"inactive", "active"}, m.state) &&
           io.given("active-ts", m.active_ts) && io.unless_default("serial-no", m.serial_number);
}

// ---- All messages

// Reads an element as the first message type that matches.
template <class... Kinds>
static bool layout(record_io& io, std::variant<Kinds...>& any) {
    if (!io.reading())
        return std::visit([&](auto& message) { return layout(io, message); }, any);
    const auto reads = [&]<class Kind>(Kind message) {
        if (!layout(io, message))
            return false;
        any = std::move(message);
        return true;
    };
    return (reads(Kinds()) || ...);
}

std::optional<dect_message> read_dect_message(const packet& message) {
    const xml_body_reader body(message, max_dect_message);
    if (body.root("airsync"))
        return airsync_message{message};
    dect_message read;
    record_io io(body.root());
    if (!layout(io, read))
        return std::nullopt;
    return read;
}

packet write_dect_message(dect_message message) {
    if (const auto* airsync = std::get_if<airsync_message>(&message))
        return airsync->whole;
    xml_io document;
    record_io io(xml_body_node(document, xml_io::none));
    layout(io, message);
    return document.encode();
}

xml_io::index write_handset_entry(xml_io& into, xml_io::index parent, handset_entry handset) {
    const xml_io::index element = into.add_tag(parent, "ep");
    record_io io(xml_body_node(into, element));
    layout(io, handset);
    return element;
}

} // namespace tarv_os
