#include "common/protocol/sip/body/sip_remotecc.h"

#include "common/os/debug.h"
#include "common/protocol/sip/body/sip_xml_body.h"

namespace tarv_os {

// ---- Reading

static remotecc_kind remotecc_kind_of(xml_body_element request) {
    static constexpr std::pair<const char*, remotecc_kind> kinds[] = {
        {"playtonereq", remotecc_kind::play_tone},
        {"initiatecallreq", remotecc_kind::initiate_call},
        {"softkeyeventmsg", remotecc_kind::softkey_event},
        {"holdretrievereq", remotecc_kind::hold_retrieve},
        {"holdreversionreq", remotecc_kind::hold_reversion},
        {"datapassthroughreq", remotecc_kind::data_passthrough},
        {"statuslineupdatereq", remotecc_kind::status_line_update},
        {"bulkregisterreq", remotecc_kind::bulk_register},
        {"bulkupdate", remotecc_kind::bulk_update},
        {"optionsind", remotecc_kind::options_indication},
        {"cfwdallupdate", remotecc_kind::cfwd_all_update},
        {"privacyreq", remotecc_kind::privacy},
        {"dndupdate", remotecc_kind::dnd_update},
        {"hlogupdate", remotecc_kind::hlog_update},
    };
    for (const auto& [name, kind] : kinds)
        if (!str::utf8_casecmp(request.name(), name))
            return kind;
    return remotecc_kind::none;
}

static bool remotecc_flag(xml_body_element element) {
    const text value = element.content();
    return std::ranges::any_of(std::array{"on", "yes", "true", "enable"},
                               [&](const char* word) { return !str::utf8_casecmp(value, word); });
}

static text remotecc_display_text(xml_body_element element) {
    constexpr size_t max_text = 511;
    const text whole = element.content_as_utf8();
    return whole ? str::copy_utf8(whole, max_text) : whole;
}

static remotecc_dialog read_remotecc_dialog(xml_body_element element) {
    return {.call_id = element.child("callid").content(),
            .local_tag = element.child("localtag").content(),
            .remote_tag = element.child("remotetag").content()};
}

void cisco_remotecc_request::decode(str::view body) {
    *this = {};
    const xml_body_reader document(body, sip_max_xml_body);
    for (const xml_body_element request : document.root("x-cisco-remotecc-request").children()) {
        const remotecc_kind found = remotecc_kind_of(request);
        if (found == remotecc_kind::none)
            continue;
        kind = found;
        decode_values(request);
    }
}

void cisco_remotecc_request::decode_values(xml_body_element request) {
    switch (kind) {
    case remotecc_kind::play_tone:
        decode_dialogs(request);
        play_tone = {.tone_type = request.child("tonetype").content(),
                     .direction = request.child("direction").content()};
        break;
    case remotecc_kind::initiate_call:
        initiate_call = {.dial_string = request.child("dialstring").content(),
                         .global_call_id = request.child("globalcallid").content(),
                         .line_number = request.child("linenumber").number()};
        break;
    case remotecc_kind::softkey_event:
        decode_softkeyeventmsg(request);
        break;
    case remotecc_kind::hold_retrieve:
        decode_dialogs(request);
        break;
    case remotecc_kind::hold_reversion:
        revert_interval = request.child("revertinterval").number();
        decode_dialogs(request);
        break;
    case remotecc_kind::data_passthrough:
        data_passthrough = {.request = request.child("datapassthroughreq").number(),
                            .transaction_id = request.child("transactionid").number(),
                            .station_sequence = request.child("stationsequence").content(),
                            .display_priority = request.child("displaypriority").number(),
                            .app_instance = request.child("appinstance").number(),
                            .routing_id = request.child("routingid").number(),
                            .conference_id = request.child("confid").number()};
        break;
    case remotecc_kind::status_line_update:
        decode_dialogs(request);
        status_line = {.action = request.child("action").content(),
                       .status_text = remotecc_display_text(request.child("statustext")),
                       .display_timeout = request.child("displaytimeout").number(),
                       .priority = request.child("priority").number()};
        break;
    case remotecc_kind::cfwd_all_update:
        forward_all = {.line_number = request.child("linenumber").number(),
                       .address = request.child("fwdaddress").content(),
                       .to_voicemail = remotecc_flag(request.child("tovoicemail"))};
        break;
    case remotecc_kind::privacy:
    case remotecc_kind::hlog_update:
        on = remotecc_flag(request.child("status"));
        break;
    case remotecc_kind::dnd_update:
        on = remotecc_flag(request.child("state"));
        dnd_option = request.child("option").content();
        break;
    case remotecc_kind::bulk_register:
    case remotecc_kind::bulk_update:
    case remotecc_kind::options_indication:
    case remotecc_kind::none:
        break;
    }
}

void cisco_remotecc_request::decode_dialogs(xml_body_element request) {
    dialog = read_remotecc_dialog(request.child("dialogid"));
    join_dialog = read_remotecc_dialog(request.child("joindialogid"));
    consult_dialog = read_remotecc_dialog(request.child("consultdialogid"));
    debug::printf(
        "DEBUG cisco_remotecc_request::decode_dialogs() callid=%s localtag=%s remotetag=%s",
        dialog.call_id.or_null(), dialog.local_tag.or_null(), dialog.remote_tag.or_null());
}

void cisco_remotecc_request::decode_softkeyeventmsg(xml_body_element request) {
    decode_dialogs(request);
    softkey = {.event = request.child("softkeyevent").content(),
               .line_number = request.child("linenumber").number(),
               .participant_number = request.child("participantnum").number(),
               .state = request.child("state").content(),
               .invocation_type = request.child("eventdata").child("invocationtype").content(),
               .user_data = request.child("userdata").content(),
               .softkey_id = request.child("softkeyid").number(),
               .application_id = request.child("applicationid").number()};
    on = remotecc_flag(request.child("state"));
    debug::printf(
        "DEBUG cisco_remotecc_request::decode_softkeyeventmsg() softkeyevent=%s linenumber=%u",
        softkey.event.or_null(), softkey.line_number);
}

uint32_t cisco_remotecc_response_code(const packet& body) {
    const xml_body_reader document(body, sip_max_xml_body);
    return document.root("x-cisco-remotecc-response").child("response").child("code").number();
}

// ---- Writing

void cisco_remotecc_request::set_dialog(text call_id, text local_tag, text remote_tag) {
    dialog = {std::move(call_id), std::move(local_tag), std::move(remote_tag)};
}

void cisco_remotecc_request::set_consult_dialog(text call_id, text local_tag, text remote_tag) {
    consult_dialog = {std::move(call_id), std::move(local_tag), std::move(remote_tag)};
}

static void write_remotecc_dialog(xml_body_node element, const remotecc_dialog& dialog) {
    element.add_if_given("callid", dialog.call_id);
    element.add_if_given("localtag", dialog.local_tag);
    element.add_if_given("remotetag", dialog.remote_tag);
}

std::string cisco_remotecc_request::encode_softkeyevent(const remotecc_softkey& key) const {
    xml_body_writer body(xml_declaration::utf8, "x-cisco-remotecc-request");
    const xml_body_node message = body.root().add("softkeyeventmsg");
    message.add_if_given("softkeyevent", key.event);
    write_remotecc_dialog(message.add("dialogid"), dialog);
    message.add_number("linenumber", key.line_number);
    message.add_number("participantnum", key.participant_number);
    write_remotecc_dialog(message.add("consultdialogid"), consult_dialog);
    message.add_if_given("state", key.state);
    write_remotecc_dialog(message.add("joindialogid"), join_dialog);
    message.add("eventdata").add_if_given("invocationtype", key.invocation_type);
    message.add_if_given("userdata", key.user_data);
    message.add_number("softkeyid", key.softkey_id);
    message.add_number("applicationid", key.application_id);
    return body.str(sip_max_xml_body);
}

} // namespace tarv_os
