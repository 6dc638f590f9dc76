#include "common/protocol/sip/body/sip_remotecc.h"
#include "test/unit/debug_recorder.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

cisco_remotecc_request request_of(const std::string& inside, const std::string& declaration = "") {
    cisco_remotecc_request read;
    read.decode(declaration + "<x-cisco-remotecc-request>" + inside +
                "</x-cisco-remotecc-request>");
    return read;
}

TEST(sip_remotecc, each_kind_has_its_values) {
    using request = const cisco_remotecc_request&;
    const std::string dialog = "<dialogid><callid>c</callid></dialogid>";
    const struct {
        std::string name, inside;
        uint32_t kind;
        bool (*holds)(request);
    } cases[] = {
        {"PlayToneReq", dialog + "<tonetype>t</tonetype><direction>d</direction>", 1,
         [](request r) {
             return r.dialog.call_id == "c" && r.play_tone.tone_type == "t" &&
                    r.play_tone.direction == "d";
         }},
        {"initiatecallreq",
         dialog + "<dialstring>1</dialstring><globalcallid>g</globalcallid>"
                  "<linenumber>010</linenumber>",
         2,
         [](request r) {
             return !r.dialog.call_id && r.initiate_call.dial_string == "1" &&
                    r.initiate_call.global_call_id == "g" && r.initiate_call.line_number == 10;
         }},
        {"holdretrievereq", "<joindialogid><remotetag>j</remotetag></joindialogid>", 4,
         [](request r) { return r.join_dialog.remote_tag == "j"; }},
        {"holdreversionreq", dialog + "<revertinterval>5</revertinterval>", 5,
         [](request r) { return r.dialog.call_id == "c" && r.revert_interval == 5; }},
        {"datapassthroughreq", "<stationsequence>s</stationsequence><confid>6</confid>", 6,
         [](request r) {
             return r.data_passthrough.station_sequence == "s" &&
                    r.data_passthrough.conference_id == 6;
         }},
        {"statuslineupdatereq",
         dialog + "<action>a</action><displaytimeout>3</displaytimeout><priority>4</priority>", 7,
         [](request r) {
             return r.dialog.call_id == "c" && r.status_line.action == "a" &&
                    !r.status_line.status_text && r.status_line.display_timeout == 3 &&
                    r.status_line.priority == 4;
         }},
        {"optionsind", dialog, 10, [](request r) { return !r.dialog.call_id; }},
        {"cfwdallupdate",
         "<linenumber>2</linenumber><fwdaddress>9</fwdaddress><tovoicemail>on</tovoicemail>", 11,
         [](request r) {
             return r.forward_all.line_number == 2 && r.forward_all.address == "9" &&
                    r.forward_all.to_voicemail;
         }},
        {"privacyreq", "<status>yes</status>", 12, [](request r) { return r.on; }},
        {"dndupdate", "<state>Enable</state><option>o</option>", 13,
         [](request r) { return r.on && r.dnd_option == "o"; }},
        {"hlogupdate", "<status>off</status>", 14, [](request r) { return !r.on; }},
        {"newreq", dialog, 0, [](request r) { return !r.dialog.call_id; }},
    };
    const no_script engine;
    for (const auto& c : cases) {
        const auto read = request_of("<" + c.name + ">" + c.inside + "</" + c.name + ">");
        EXPECT_EQ(read.kind, remotecc_kind{c.kind}) << c.name;
        EXPECT_TRUE(c.holds(read)) << c.name;
    }
    EXPECT_EQ(request_of("<optionsind/><bulkupdate/><newreq/>").kind, remotecc_kind::bulk_update);
    EXPECT_EQ(request_of("<bulkupdate/>" + std::string(4095, ' ')).kind, remotecc_kind::none);
}

TEST(sip_remotecc, a_status_text_arrives_in_utf8_and_truncated) {
    const no_script engine;
    const auto status = [](const std::string& bytes, const std::string& encoding) {
        const auto read = request_of("<statuslineupdatereq><statustext>" + bytes +
                                         "</statustext></statuslineupdatereq>",
                                     "<?xml version=\"1.0\" encoding=\"" + encoding + "\"?>");
        return std::string(read.status_line.status_text);
    };
    EXPECT_EQ(status("\xe9 &amp;", "ISO-8859-1"), "é &");
    EXPECT_EQ(status("é", "UTF-8"), "é");
    EXPECT_EQ(status(std::string(600, '\xe9'), "ISO-8859-1").size(), 510u);
}

TEST(sip_remotecc, a_soft_key_is_written_and_read) {
    cisco_remotecc_request request;
    request.set_dialog("c", "l", "r");
    request.set_consult_dialog("c2", {}, "r2");
    const std::string body =
        request.encode_softkeyevent({"Park", 1, 2, "true", "explicit", "a&b", 3, 4});
    EXPECT_EQ(body, "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n<x-cisco-remotecc-request>"
                    "<softkeyeventmsg><softkeyevent>Park</softkeyevent><dialogid><callid>c</callid>"
                    "<localtag>l</localtag><remotetag>r</remotetag></dialogid>"
                    "<linenumber>1</linenumber><participantnum>2</participantnum><consultdialogid>"
                    "<callid>c2</callid><remotetag>r2</remotetag></consultdialogid>"
                    "<state>true</state><joindialogid/><eventdata><invocationtype>explicit"
                    "</invocationtype></eventdata><userdata>a&amp;b</userdata>"
                    "<softkeyid>3</softkeyid><applicationid>4</applicationid></softkeyeventmsg>"
                    "</x-cisco-remotecc-request>");

    debug_recorder debug;
    cisco_remotecc_request read;
    read.decode(body);
    EXPECT_EQ(read.kind, remotecc_kind::softkey_event);
    EXPECT_TRUE(read.on);
    EXPECT_EQ(read.encode_softkeyevent(read.softkey), body);
    EXPECT_EQ(debug.blocks,
              (std::vector<std::string>{
                  "DEBUG cisco_remotecc_request::decode_dialogs() callid=c localtag=l remotetag=r",
                  "DEBUG cisco_remotecc_request::decode_softkeyeventmsg() softkeyevent=Park "
                  "linenumber=1"}));
}

TEST(sip_remotecc, response_codes) {
    const auto code = [](const std::string& inside) {
        return cisco_remotecc_response_code(
            packet("<x-cisco-remotecc-response>" + inside + "</x-cisco-remotecc-response>"));
    };
    EXPECT_EQ(code("<response><code>202</code></response>"), 202u);
    EXPECT_EQ(code("<response/>"), 0u);
    EXPECT_EQ(cisco_remotecc_response_code(packet()), 0u);
}

} // namespace
} // namespace tarv_os
