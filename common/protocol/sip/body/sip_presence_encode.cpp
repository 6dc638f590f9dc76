#include "common/protocol/sip/body/sip_presence.h"

#include "common/protocol/sip/body/sip_presence_names.h"
#include "common/protocol/sip/body/sip_xml_body.h"

namespace tarv_os {

static std::vector<fty_event_presence_notify> notifies_among(std::span<const event> facilities) {
    std::vector<fty_event_presence_notify> notifies;
    for (const event& facility : facilities)
        if (const auto* notify = facility.as<fty_event_presence_notify>())
            notifies.push_back(*notify);
    return notifies;
}

static const char* named_activity(uint32_t activity) { // returns null if the activity has no name
    return activity == presence::none ? nullptr : presence_activity_name(activity);
}

static xml_body_node declare_person_namespaces(xml_body_node root) {
    return root.attribute("xmlns", pidf::base)
        .attribute("xmlns:dm", pidf::data_model)
        .attribute("xmlns:rpid", pidf::rpid);
}

// Adds a tuple, and returns its status element for extensions.
static xml_body_node add_pidf_tuple(xml_body_node root, const char* id, const text& contact,
                                    uint32_t basic) {
    const xml_body_node tuple = root.add("tuple").attribute("id", id);
    if (const text uri = sip_body_uri(contact); !uri.empty())
        tuple.add("contact", uri);
    const xml_body_node status = tuple.add("status");
    status.add_if_given("basic", presence_status_name(basic));
    return status;
}

static void add_status_activity(xml_body_node status, uint32_t activity) {
    if (const char* name = named_activity(activity))
        status.add("ep:activities").add("ep:activity", name);
}

static xml_body_node add_pidf_person(xml_body_node root, uint32_t activity, bool dnd,
                                     const text& note) {
    const xml_body_node person = root.add("dm:person");
    if (activity != presence::none) {
        const xml_body_node activities = person.add("rpid:activities");
        if (const char* name = named_activity(activity); name && activity != presence::dnd)
            activities.add(lib_string("rpid:%s", name));
        if (dnd || activity == presence::dnd)
            activities.add("rpid:other", pidf::do_not_disturb);
    }
    person.add_if_given("dm:note", note);
    return person;
}

std::string sip_presence_encode_simple(const presence_document& document) {
    xml_body_writer body(xml_declaration::utf8, "presence");
    declare_person_namespaces(body.root()).attribute("entity", sip_body_uri(document.entity));
    add_pidf_tuple(body.root(), "1", document.contact, document.status);
    if (document.activity != presence::none || document.note)
        add_pidf_person(body.root(), document.activity, document.dnd, document.note);
    return body.str();
}

std::string sip_presence_encode_full(const text& entity, std::span<const event> facilities,
                                     const text& display_name) {
    xml_body_writer body(xml_declaration::utf8, "presence");
    declare_person_namespaces(body.root())
        .attribute("xmlns:cipid", pidf::cipid)
        .attribute("xmlns:ep", pidf::rpid_status)
        .attribute("xmlns:gp", "urn:ietf:params:xml:ns:pidf:geopriv10")
        .attribute("xmlns:gml", "urn:opengis:specification:gml:schema-xsd:feature:v3.0")
        .attribute("xmlns:cl", "urn:ietf:params:xml:ns:pidf:geopriv10:civicLoc")
        .attribute("entity", sip_body_uri(entity));
    for (const auto& notify : notifies_among(facilities)) {
        const xml_body_node status =
            add_pidf_tuple(body.root(), "1", notify.contact, notify.status);
        add_status_activity(status, notify.activity);
        add_pidf_person(body.root(), notify.activity, notify.dnd, notify.note)
            .add_if_given("cipid:display-name", display_name);
    }
    return body.str();
}

std::string sip_presence_encode_status(const text& entity, std::span<const event> facilities,
                                       const text& display_name) {
    xml_body_writer body(xml_declaration::utf8, "presence");
    body.root()
        .attribute("xmlns", pidf::base)
        .attribute("xmlns:ep", pidf::rpid_status)
        .attribute("xmlns:ci", pidf::cipid)
        .attribute("entity", sip_body_uri(entity));
    const auto notifies = notifies_among(facilities);
    const auto open =
        std::ranges::find(notifies, presence::open, &fty_event_presence_notify::status);
    if (open == notifies.end())
        return body.str();

    const bool dnd = open->activity == presence::dnd;
    const xml_body_node status = add_pidf_tuple(body.root(), "0", {}, presence::open);
    add_status_activity(status, dnd ? uint32_t{presence::busy} : open->activity);
    if (dnd)
        status.add("dnd", "true");
    body.root().add_if_given("ci:display-name", display_name);
    return body.str();
}

// ---- Resource lists

static void append_list_part(packet& body, std::string_view boundary, const char* type,
                             std::string_view document) {
    body.put_tail(lib_string("--%s\r\nContent-Type: %s;charset=\"UTF-8\"\r\n\r\n%s\r\n", boundary,
                             type, document));
}

// Creates the index of a resource list. It names no resource, because each part has its own index.
static std::string empty_rlmi() {
    xml_body_writer list(xml_declaration::utf8, "list");
    list.root()
        .attribute("xmlns", "urn:ietf:params:xml:ns:rlmi")
        .attribute("uri", "")
        .attribute("fullState", "false");
    return list.str();
}

static bool is_offline(const fty_event_presence_notify& notify) {
    return notify.status == presence::closed && notify.activity == presence::none && !notify.note;
}

// Offline contacts are omitted, unless all are offline.
bool sip_presence_encode_list(packet& body, std::span<const event> facilities, str::view boundary,
                              const text& resource) {
    if (body.empty())
        append_list_part(body, boundary, "application/rlmi+xml", empty_rlmi());

    const auto notifies = notifies_among(facilities);
    const bool all_offline = std::ranges::all_of(notifies, is_offline);
    bool last = false;
    for (const auto& notify : notifies) {
        if (is_offline(notify) && !all_offline)
            continue;
        const text entity = notify.party.name ? text(notify.party.name.utf8()) : resource;
        append_list_part(body, boundary, "application/pidf+xml",
                         sip_presence_encode_simple({.entity = entity,
                                                     .contact = notify.contact,
                                                     .status = notify.status,
                                                     .activity = notify.activity,
                                                     .note = notify.note,
                                                     .dnd = notify.dnd}));
        last = !notify.more;
    }
    if (last)
        body.put_tail(lib_string("--%s--", boundary));
    return last;
}

} // namespace tarv_os
