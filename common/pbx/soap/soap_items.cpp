#include "common/pbx/soap/soap_items.h"

#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_object.h"
#include "common/pbx/users/user_presence.h"
#include "common/pbx/users/user_registrations.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

std::optional<uint32_t> marked_soap_version(soap_reader& request) {
    if (const uint32_t version = request.get_vx_version())
        return version;
    for (const auto& [marker, version] : {std::pair{"v800", 800u}, {"v700", 700u}, {"v501", 501u}})
        if (request.enter_struct(marker))
            return version;
    return std::nullopt;
}

soap_writer soap_item_list(soap_writer parent, uint32_t version, const char* name,
                           const char* item_type) {
    return version <= 1000 ? parent.begin_array(name, item_type) : parent;
}

static std::string soap_id_text(const std::array<uint8_t, 16>& id) {
    return lib_string("%.*H", static_cast<int>(id.size()), id.data());
}

std::optional<pbx_soap_info> soap_conference_info(const pbx_connector_api& leg) {
    if (leg.ids().conference == call_identifier{})
        return std::nullopt;
    return pbx_soap_info{"conf", 0, soap_id_text(leg.ids().conference)};
}

static void write_infos(soap_writer& item, uint32_t version,
                        const std::vector<pbx_soap_info>& infos) {
    soap_writer list = soap_item_list(item, version, "info", "i:Info");
    for (const pbx_soap_info& info : infos)
        list.begin_struct("info")
            .put_string("type", info.type)
            .put_int("vali", info.vali)
            .put_string("vals", info.vals);
}

// ---- Users

static void write_no_user(soap_writer& item, uint32_t version) {
    item.put_bool("active", false);
    for (const char* name : {"cn", "dn", "type", "e164", "h323"})
        item.put_string(name, "");
    item.put_int("state", 0).put_int("channel", 0).put_int("alert", 0).put_string("guid", "");
    if (version > 500)
        soap_item_list(item, version, "groups", "i:Group");
    if (version >= 700)
        item.put_bool("cfg", false);
    write_infos(item, version, {});
}

static void write_groups(soap_writer& item, uint32_t version, const pbx_user& user) {
    soap_writer list = soap_item_list(item, version, "groups", "i:Group");
    for (const membership_record& group : user.record().groups)
        if (group.dyn != membership_record::dynamic::out)
            list.begin_struct("groups")
                .put_string("group", group.name)
                .put_bool("active", group.active);
}

// The status of a special object, which may be available without any registration.
static presence::status object_status(const pbx_user& object) {
    for (const fty_event_presence_notify& entry : object.presence().current())
        if (entry.contact == user_presence::phones)
            return static_cast<presence::status>(entry.status);
    return presence::closed;
}

static bool is_reachable(const pbx_user& user) {
    return user.pseudo() ? object_status(user) == presence::open : !user.registrations().empty();
}

static void write_presence(soap_writer& item, uint32_t version, const pbx_user& user) {
    soap_writer element = item.begin_struct("presence");
    if (user.pseudo())
        element.put_string("status", presence_status_name(object_status(user)));
    for (const fty_event_presence_notify& entry : user.presence().current()) {
        if (!entry.activity && !entry.note)
            continue;
        const bool is_too_new = version < 1000 && entry.activity >= presence::dnd;
        if (entry.activity)
            element.put_string(
                "activity", presence_activity_name(is_too_new ? presence::busy : entry.activity));
        if (entry.note)
            element.put_string("note", entry.note);
        return;
    }
}

static void write_emails(soap_writer& item, uint32_t version, const pbx_user& user) {
    const pbx_settings& settings = user.pbx().settings();
    if (settings.has_domain)
        item.put_string("domain", settings.system_name);
    item.put_bool("h323email", user.record().h323_email);
    soap_writer list = soap_item_list(item, version, "email", "xsd:string");
    for (const std::string& address : user.record().emails)
        list.put_string("email", address);
}

// Values that are in <info> elements up to some version, and later have elements of their own.
static std::vector<pbx_soap_info> user_infos(uint32_t version, const pbx_soap_user_report& report) {
    const pbx_user& user = *report.user;
    std::vector<pbx_soap_info> infos;
    if (version < 700) {
        if (const pbx_pseudo_handler* type = user.object().handler())
            infos.push_back({"object", 0, type->type()});
        infos.push_back({"cfg", report.configuration});
        const bool is_master = user.cn() == "_MASTER_" && user.record().loc.empty();
        infos.push_back({"loc", 0, is_master ? user.cn() : user.location().name()});
        const party_number number = user.pbx().numbers().from_root(user);
        if (version > 500 && number.digit_count())
            infos.push_back({"num", 0, std::string(number.digits())});
    }
    if (version < 1100 && !user.record().fake.empty())
        infos.push_back({"fake", 0, user.record().fake});
    return infos;
}

static void write_user(soap_writer& item, uint32_t version, const pbx_soap_user_report& report) {
    const pbx_user& user = *report.user;
    item.put_bool("active", !report.removed);
    user.address().write_soap(item);
    item.put_int("state", is_reachable(user))
        .put_int("channel", static_cast<int32_t>(user.calls().busy()))
        .put_int("alert", static_cast<int32_t>(user.calls().alerting()))
        .put_string("guid", soap_id_text(user.record().guid));
    if (version > 500)
        write_groups(item, version, user);
    if (version >= 700) {
        item.put_string("loc", user.location().name()).put_string("node", user.node().name());
        if (const pbx_pseudo_handler* type = user.object().handler())
            item.put_string("object", type->type());
        const auto node_number = user.pbx().numbers().way_from_root(user.node());
        if (node_number && !node_number->empty())
            item.put_string("nodenum", *node_number);
        item.put_bool("cfg", report.configuration);
    }
    if (version >= 800)
        write_presence(item, version, user);
    if (version >= 1000)
        write_emails(item, version, user);
    if (version >= 1100 && !user.record().fake.empty())
        item.put_string("fake", user.record().fake);
    write_infos(item, version, user_infos(version, report));
}

packet pbx_soap_user_item(uint32_t version, const pbx_soap_user_report& report) {
    xml_io document;
    soap_writer item = soap_writer(document).begin_struct("user");
    report.user ? write_user(item, version, report) : write_no_user(item, version);
    return document.encode();
}

// ---- Calls

static endpoint_addr far_party(const pbx_connector_api& leg) {
    const endpoint_addr& remote = leg.parties().remote;
    return is_withheld(leg.pbx(), remote.number) ? endpoint_addr() : remote;
}

// The other leg's party, with its number as dialled in the root node.
static endpoint_addr normalised_party(const pbx_connector_api& leg,
                                      const pbx_connector_api& other) {
    const party_number& number = other.parties().own.number;
    if (is_withheld(leg.pbx(), number) || is_withheld(leg.pbx(), leg.parties().remote.number))
        return {};
    return {.number = address_seen_by(other, nullptr).number};
}

static void write_party(soap_writer& list, const char* type, const endpoint_addr& address) {
    list.begin_struct("No")
        .put_string("type", type)
        .put_string("cn", address.cn)
        .put_string("dn", address.dn)
        .put_string("e164", address.number.digits())
        .put_wstring("h323", address.h323.view());
}

static void write_parties(soap_writer& item, uint32_t version, const pbx_soap_call_report& report) {
    soap_writer list = soap_item_list(item, version, "No", "i:No");
    if (!report.leg)
        return;
    write_party(list, "peer", far_party(*report.leg));
    write_party(list, "this", report.leg->parties().own);
    for (const auto& [type, address] : report.parties)
        write_party(list, type,
                    is_withheld(report.leg->pbx(), address.number) ? endpoint_addr() : address);
    if (const pbx_connector_api* other = report.leg->links().peer_or_caller())
        write_party(list, "norm", normalised_party(*report.leg, *other));
}

packet pbx_soap_call_item(uint32_t version, const pbx_soap_call_report& report) {
    xml_io document;
    soap_writer item = soap_writer(document).begin_struct("call");
    item.put_int("user", report.user)
        .put_int("call", report.call)
        .put_int("reg", 0)
        .put_bool("active", report.active)
        .put_int("state", report.leg ? report.leg->state().call_flags() : 0);
    if (version > 500)
        write_parties(item, version, report);
    else
        (report.leg ? far_party(*report.leg) : endpoint_addr()).write_soap(item);
    item.put_string("msg", report.message);
    write_infos(item, version, report.infos);
    return document.encode();
}

} // namespace tarv_os
