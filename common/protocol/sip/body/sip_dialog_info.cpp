#include "common/protocol/sip/body/sip_dialog_info.h"

#include "common/lib/enum_words.h"
#include "common/protocol/sip/body/sip_dialog_ids.h"
#include "common/protocol/sip/body/sip_xml_body.h"

namespace tarv_os {

constexpr enum_words<dialog_info_state> dialog_states{"trying",    "proceeding", "early",
                                                      "confirmed", "terminated", nullptr};

// ---- Reading

dialog_info::~dialog_info() {
    if (state == dialog_info_state::terminated)
        dialog_id_remove(subscription_, dialog_id);
}

static text attribute_unless_empty(xml_body_element element, const char* name) {
    const text value = element.attribute(name);
    return value.empty() ? text() : value;
}

bool dialog_info::decode(str::view body) {
    const xml_body_reader document(body);
    const xml_body_element root = document.root("dialog-info");
    full = root.attribute("state") == "full";
    const xml_body_element dialog = root.child("dialog");
    if (!dialog)
        return false;

    is_only = root.children("dialog").size() == 1;
    id = attribute_unless_empty(dialog, "id");
    call_id = attribute_unless_empty(dialog, "call-id");
    local_tag = attribute_unless_empty(dialog, "local-tag");
    remote_tag = attribute_unless_empty(dialog, "remote-tag");
    recipient = !str::casecmp(dialog.attribute("direction"), "recipient");
    if (!str::hex_to_bytes(dialog.attribute("h450-call-id"), dialog_id))
        dialog_id = dialog_id_lookup(subscription_, {call_id, local_tag, remote_tag});
    h450 = {.call_type = dialog.number_attribute("h450-call-type", -1),
            .call_state = dialog.number_attribute("h450-call-state", -1),
            .park_position = dialog.number_attribute("h450-park-position", -1)};
    state = dialog_states.value_of_nocase(dialog.child("state").content())
                .value_or(dialog_info_state::none);

    const xml_body_element local = dialog.child("local").first_child();
    local_identity = local.content();
    local_display = local.attribute("display");
    const xml_body_element remote = dialog.child("remote").first_child();
    remote_identity = remote.content();
    remote_display = remote.attribute("display");
    return true;
}

// ---- Writing

static void add_h450_attribute(xml_body_node dialog, const char* name, int32_t value) {
    if (value >= 0)
        dialog.number_attribute(name, value);
}

static void add_participant(xml_body_node dialog, const char* side, const text& identity) {
    const xml_body_node participant = dialog.add(side);
    participant.add("identity", identity);
    participant.add("target").attribute("uri", identity);
}

std::string dialog_info_encode(const dialog_info_document& document) {
    xml_body_writer body(xml_declaration::plain, "dialog-info");
    body.root()
        .attribute("xmlns", "urn:ietf:params:xml:ns:dialog-info")
        .attribute("state", "partial")
        .number_attribute("version", document.version)
        .attribute("entity", document.entity);

    const text id_digits = document.dialog_id ? lib_string("%H", *document.dialog_id) : text();
    const xml_body_node dialog = body.root().add("dialog");
    dialog.number_attribute("id", document.id)
        .attribute("direction", document.recipient ? "recipient" : "initiator")
        .attribute("call-id", id_digits)
        .attribute("local-tag", document.local_tag)
        .attribute("remote-tag", document.remote_tag)
        .attribute("h450-call-id", id_digits);
    add_h450_attribute(dialog, "h450-call-type", document.h450.call_type);
    add_h450_attribute(dialog, "h450-call-state", document.h450.call_state);
    add_h450_attribute(dialog, "h450-park-position", document.h450.park_position);

    dialog.add_if_given("state", dialog_states[document.state]);
    add_participant(dialog, "local", document.local_identity);
    add_participant(dialog, "remote", document.remote_identity);
    return body.str(sip_max_xml_body);
}

} // namespace tarv_os
