// Websockets, and SOAP and JSON over them.
#include "test/unit/protocol/http/web_rig.h"

#include <gtest/gtest.h>

namespace tarv_os::web_test {
namespace {

using namespace std::string_literals;

const soap_ws_method soap_double(site::soap_methods, "Double", [](soap_ws_request& request) {
    request.answer().put_int("n", 2 * request.get_int("n"));
});

const json_ws_method json_double(site::json_methods, "Double", "Doubled", [](json_ws_request& r) {
    r.answer.add_int(r.results, "n", 2 * r.document.get_int(r.message, "n"));
});

struct soap_question final : soap_ws_call {
    explicit soap_question(std::string& answers) : soap_ws_call("*", "Ask"), answers(answers) {}
    void write(soap_writer& out) override { out.put_int("n", 1); }
    void response(soap_message& answer) override { answers += answer.get_string("a").view(); }
    void closed() override { answers += "closed"; }
    std::string& answers;
};

struct json_question final : json_ws_call {
    explicit json_question(std::string& answers) : json_ws_call("Ask"), answers(answers) {}
    void write(json_io& out, json_io::index message) override { out.add_int(message, "n", 1); }
    void response(const json_io& answer, json_io::index message, const char*) override {
        answers += answer.get_string(message, "a");
    }
    void closed() override { answers += "closed"; }
    std::string& answers;
};

struct websocket : testing::Test, web_rig {
    std::string open(const std::string& fields = websocket_upgrade +
                                                 "Sec-WebSocket-Version: 13\r\n") {
        connect();
        return ask(request("GET /SITE/websocket.xml", anna + fields));
    }
    std::string ask_masked(const std::string& message) { return ask(masked(0x81, message)); }
    std::string answers;
};

TEST_F(websocket, completes_the_handshake) {
    EXPECT_EQ(open(),
              "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\n"
              "Connection: Upgrade\r\nSec-WebSocket-Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n"
              "\r\n"); // RFC 6455, 1.3
    run_for(20000);
    EXPECT_TRUE(peer->connected());
    EXPECT_EQ(status_of(open("upgrade:WebSocket\r\nconnection:upgrade\r\nsec-websocket-key:a\r\n"
                             "sec-websocket-version:13\r\n")), // some proxies use lower case
              101);
    EXPECT_EQ(status_of(open("")), 501);
    EXPECT_EQ(status_of(open(websocket_upgrade)), 400);
    EXPECT_EQ(open(websocket_upgrade + "Sec-WebSocket-Version: 7\r\n"),
              "HTTP/1.1 400 Bad Request\r\nContent-length: 0\r\nConnection: Close\r\n"
              "Sec-WebSocket-Version: 13, 8\r\n\r\n");
    EXPECT_FALSE(peer->connected());
}

TEST_F(websocket, does_not_queue_endless_answers_to_a_client_that_never_reads) {
    start_server("NET - - CMD /servlet-trace");
    open();
    net.is_jammed = true;
    kernel.debug.clear();
    for (int i = 0; i < 2000; ++i)
        peer->write(masked(0x89, std::string(100, 'x')));
    size_t answered = 0;
    for (size_t at = 0; (at = kernel.debug.find("recv ping", at)) != std::string::npos; ++at)
        ++answered;
    EXPECT_TRUE(answered > 900 && answered < 1100) << answered;
}

TEST_F(websocket, reads_frames_split_at_any_byte) {
    module->speaks_json = true;
    const std::string id(200, 'i');
    const struct {
        std::string frames, answer;
        bool stays = false;
    } cases[] = {
        {"\x89\x85\x37\xfa\x21\x3d\x7f\x9f\x4d\x51\x58", "\x8a\x05Hello", true}, // RFC 6455, 5.7
        {masked(0x01, "{\"id\":\"" + id) + masked(0x89, "") + masked(0x00, "\",") +
             masked(0x80, "\"type\":\"?\"}"),
         frame(0x8a, "") + frame(0x81, "{\"relatesTo\":\"" + id + "\"}"), true},
        {masked(0x88, "\x03\xe8") + masked(0x89, "late"), "\x88\x00"s},
        {frame(0x81, "not masked"), ""},
        {masked(0xc1, "reserved bit"), ""},
        {masked(0x82, "binary"), ""},
        {masked(0x80, "continues nothing"), ""},
        {masked(0x01, "a") + masked(0x81, "b"), ""},
        {"\x81\xff", ""},
        {masked(0x01, std::string(65535, 'x')) + masked(0x00, "x"), ""},
    };
    for (const int piece : {1, 8192}) {
        net.largest_piece = piece;
        for (const auto& c : cases) {
            open();
            EXPECT_EQ(ask(c.frames), c.answer) << &c - cases;
            EXPECT_EQ(peer->connected(), c.stays) << &c - cases;
        }
    }
}

TEST_F(websocket, answers_many_pings) {
    open();
    std::string pings;
    for (int i = 0; i < 20000; ++i)
        pings += masked(0x89, std::string(125, 'x'));
    EXPECT_EQ(ask(pings).size(), 20000u * 127);
}

TEST_F(websocket, disconnects_a_client_that_never_reads) {
    open();
    net.is_jammed = true;
    for (int sent = 0; peer->connected() && sent < 100; ++sent) {
        module->soap_ws_appl::sessions().first()->send_message(packet(std::string(60000, 'x')));
        serial_queue_run();
    }
    EXPECT_FALSE(peer->connected());
    EXPECT_EQ(living({"servlet_websocket", "http_request"}), "");
}

TEST_F(websocket, carries_soap_calls_both_ways) {
    const auto envelope = [](const std::string& header, const std::string& body) {
        return "<s:Envelope><s:Header>" + header + "</s:Header><s:Body>" + body +
               "</s:Body></s:Envelope>";
    };
    open();
    const std::string with_id = "<w:MessageID>7</w:MessageID>";
    EXPECT_TRUE(
        ask_masked(envelope(with_id, "<Double><n>21</n></Double>"))
            .ends_with("<soap:Header><wsa:RelatesTo>7</wsa:RelatesTo></soap:Header><soap:Body>"
                       "<DoubleResult><n>42</n></DoubleResult></soap:Body></soap:Envelope>"));
    for (const std::string& ignored :
         {envelope(with_id, "<None/>"), envelope("", "<Double/>"), "<"s})
        EXPECT_EQ(ask_masked(ignored), "");

    soap_ws_session& session = *module->soap_ws_appl::sessions().first();
    const std::string id = session.start(std::make_unique<soap_question>(answers)).id();
    EXPECT_EQ(peer->read(), frame(0x81, "<soap:Envelope><soap:Header><wsa:MessageID>" + id +
                                            "</wsa:MessageID></soap:Header><soap:Body><Ask><n>1</n>"
                                            "</Ask></soap:Body></soap:Envelope>"));
    for (int twice = 0; twice < 2; ++twice)
        ask_masked(envelope("<w:RelatesTo>" + id + "</w:RelatesTo>", "<R><a>yes </a></R>"));
    session.start(std::make_unique<soap_question>(answers));
    peer->reset();
    EXPECT_EQ(answers, "yes closed");
    EXPECT_EQ(living({"servlet_websocket", "http_request"}), "");
}

TEST_F(websocket, carries_json_calls_both_ways) {
    module->speaks_json = true;
    open();
    EXPECT_EQ(ask_masked(R"({"id":"7","type":"Double","message":{"n":21}})"),
              frame(0x81, R"({"relatesTo":"7","type":"Doubled","message":{"n":42}})"));
    const std::string blanks(60000, ' ');
    EXPECT_EQ(ask_masked(R"({"id":"7","type":"Double",)" + blanks + R"("message":{"n":4}})"),
              frame(0x81, R"({"relatesTo":"7","type":"Doubled","message":{"n":8}})"));
    for (const char* ignored : {R"({"id":"7"})", R"({"type":"Double"})", "[]", ""})
        EXPECT_EQ(ask_masked(ignored), "");

    json_ws_session& session = *module->json_ws_appl::sessions().first();
    const std::string id = session.start(std::make_unique<json_question>(answers)).id();
    EXPECT_EQ(peer->read(),
              frame(0x81, R"({"id":")" + id + R"(","type":"Ask","message":{"n":1}})"));
    ask_masked(R"({"relatesTo":")" + id + R"(","type":"R","message":{"a":"yes "}})");
    session.start(std::make_unique<json_question>(answers));
    peer->read();

    const std::string farewell(126, 'f');
    session.send_message(packet(farewell), true);
    EXPECT_EQ(peer->read(), frame(0x81, farewell) + frame(0x88, ""));
    peer->close();
    EXPECT_EQ(answers, "yes closed");
}

} // namespace
} // namespace tarv_os::web_test
