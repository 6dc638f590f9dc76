#include "common/protocol/sip/body/sip_presence.h"

#include "common/os/debug.h"
#include "common/protocol/sip/body/sip_presence_names.h"
#include "common/protocol/sip/body/sip_xml_body.h"

namespace tarv_os {

namespace {

// Finds elements by the namespace prefixes that the root element declares.
struct pidf_reader {
    explicit pidf_reader(xml_body_element root)
        : base(root.prefixes_of({pidf::base})), data_model(root.prefixes_of({pidf::data_model})),
          rpid(root.prefixes_of({pidf::rpid, pidf::draft_rpid})),
          rpid_status(root.prefixes_of({pidf::rpid_status})),
          cipid(root.prefixes_of({pidf::cipid})) {
        base.insert("");
    }

    sip_presence::tuple read_tuple(xml_body_element element) const;
    sip_presence::person read_person(xml_body_element element) const;
    void read_display_name(xml_body_element parent, text& name) const;

    xml_prefixes base, data_model, rpid, rpid_status, cipid;
};

sip_presence::tuple pidf_reader::read_tuple(xml_body_element element) const {
    const xml_body_element status = element.child("status", base);
    const text activity =
        status.child("activities", rpid_status).child("activity", rpid_status).content();
    const bool dnd = status.child("dnd", base).content() == "true";
    return {.contact = element.child("contact", base).content(),
            .status = presence_status_from_name(status.child("basic", base).content().c_str()),
            .activity = dnd ? presence::dnd : presence_activity_from_name(activity.c_str())};
}

// The activity "other" is ignored after another activity, because it only adds details to that
// activity.
void read_rpid_activity(xml_body_element element, sip_presence::person& person) {
    const std::string name(element.local_name());
    if (name == "note") {
        if (!person.note)
            person.note = element.content();
    } else if (name == "other") {
        const bool dnd = element.content() == pidf::do_not_disturb;
        person.dnd |= dnd;
        if (person.activity == presence::none)
            person.activity = dnd ? presence::dnd : presence::other;
    } else {
        person.activity = presence_activity_from_name(name.c_str());
    }
}

sip_presence::person pidf_reader::read_person(xml_body_element element) const {
    sip_presence::person person{.user_input = element.child("user-input", rpid).content()};
    for (const xml_body_element activity : element.child("activities", rpid).children())
        read_rpid_activity(activity, person);
    if (!person.note)
        person.note = element.child("note", data_model).content();
    return person;
}

void pidf_reader::read_display_name(xml_body_element parent, text& name) const {
    if (const text given = parent.child("display-name", cipid).content())
        name = given;
}

text without_sip_scheme(const text& uri) {
    for (const std::string_view scheme : {"sip:", "sips:"})
        if (uri.view().starts_with(scheme))
            return uri.view().substr(scheme.size());
    return uri;
}

void print_rlmi(xml_body_element list) {
    debug::printf("sip_presence::decode() rlmi_version=%s rlmi_fullstate=%u",
                  list.attribute("version").or_null(), list.flag_attribute("fullState"));
    for (const xml_body_element resource : list.children("resource"))
        debug::printf("sip_presence::decode() rlmi_resource: %s, %s, %s",
                      resource.child("name").content().or_null(),
                      resource.attribute("uri").or_null(),
                      resource.child("instance").attribute("cid").or_null());
}

} // namespace

bool sip_presence::decode(str::view body) {
    *this = sip_presence(trace_);
    const xml_body_reader document(body);
    const xml_body_element root = document.root();
    if (root.is("list")) {
        print_rlmi(root);
        return true;
    }
    const pidf_reader reader(root);
    if (!root.is("presence", reader.base))
        return false;

    entity = without_sip_scheme(root.attribute("entity"));
    for (const xml_body_element element : root.children()) {
        if (element.is("tuple", reader.base) && tuples.size() < max_entries)
            tuples.push_back(reader.read_tuple(element));
        if (element.is("person", reader.data_model) && persons.size() < max_entries) {
            persons.push_back(reader.read_person(element));
            reader.read_display_name(element, display_name);
        }
    }
    reader.read_display_name(root, display_name);

    if (trace_)
        debug::printf("sip_presence::decode() entity=%s contact=%s activity=%u dnd=%u",
                      entity.or_null(), first_tuple().contact.or_null(), first_person().activity,
                      first_person().dnd);
    return true;
}

// ---- Resource lists

static fty_event_presence_notify notify_of_resource(const sip_presence& resource) {
    const sip_presence::tuple tuple = resource.first_tuple();
    const sip_presence::person person = resource.first_person();
    return {.status = tuple.status,
            .activity = person.activity,
            .note = person.note,
            .contact = tuple.contact,
            .party = sig_party::from_text(resource.entity),
            .dnd = person.dnd};
}

static std::string_view behind_part_headers(std::string_view part) {
    constexpr std::string_view empty_line = "\r\n\r\n";
    const size_t end = part.find(empty_line);
    return end == part.npos ? "" : part.substr(end + empty_line.size());
}

std::vector<fty_event_presence_notify> sip_presence::decode_list(const packet& body,
                                                                 str::view boundary) const {
    constexpr size_t max_part = 4095; // includes the boundaries before and after the part

    std::vector<fty_event_presence_notify> events;
    const std::string whole = body.str();
    std::string_view rest = whole;
    for (size_t next = boundary.empty() ? rest.npos : rest.find(boundary); next != rest.npos;) {
        rest.remove_prefix(next + boundary.size());
        if (rest.starts_with("--"))
            return events;
        next = rest.find(boundary);
        if (next == rest.npos || next + 2 * boundary.size() > max_part) {
            trace_("sip_presence::decode_list() Skip this chunk (too large)!");
            continue;
        }
        const std::string_view document = behind_part_headers(rest.substr(0, next));
        if (sip_presence resource(trace_); resource.decode(document) && !resource.tuples.empty())
            events.push_back(notify_of_resource(resource));
    }
    debug::printf("sip_presence::decode_list() Missing boundary!");
    return events;
}

} // namespace tarv_os
