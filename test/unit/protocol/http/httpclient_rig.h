// The HTTP client with a server that the test plays, and with our own server.
#pragma once

#include "common/protocol/httpclient/httpclient.h"
#include "common/protocol/inet/dns_event.h"
#include "test/unit/protocol/http/web_rig.h"

#include <gtest/gtest.h>

namespace tarv_os::web_test {

struct web_resolver final : serial, module_entity {
    explicit web_resolver(arguments args) : serial("DNS"), module_entity(args[0]) {}
    serial* get_serial() override { return this; }
    void serial_event(serial* sender, event& e) override {
        const bool known = e.as<dns_event_gethostbyname>()->name.view().ends_with(".example");
        send(serial_ref(sender), dns_event_gethostbyname_result{known ? box_addr : ip_addr{}});
    }
};
inline module_of<web_resolver> web_resolver_kind("test_web_resolver");

// The user of a session. Reads everything that arrives, and records it as "200:body.". A "~"
// instead of the colon means that another header follows.
struct fetcher final : serial {
    fetcher() : serial("USER") {}
    ~fetcher() override {
        the_httpclient_provider->delete_httpclient_session(session);
        serial_queue_run();
    }
    std::string ask(event e) {
        send(*session, std::move(e));
        return received();
    }
    std::string get(const char* url) { return ask(httpclient_event_request{.url = url}); }
    std::string received() {
        serial_queue_run();
        return std::exchange(received_, "");
    }
    void serial_event(serial*, event& e) override {
        if (const auto* status = e.as<httpclient_event_status>())
            received_ += lib_string("%i%c", status->status, status->header_complete ? ':' : '~');
        if (const auto* result = e.as<httpclient_event_recv_result>()) {
            received_ += result->data ? result->data.str() : ".";
            ends += !result->data;
            if (result->data && !is_busy)
                send(*session, httpclient_event_recv{});
        }
    }

    serial* const session = the_httpclient_provider->create_httpclient_session(*this, "SESSION");
    std::string received_;
    int ends = 0;
    bool is_busy = false; // if set, the user asks for no more data
};

struct http_client : testing::Test, web_rig {
    http_client() : web_rig("/tftp") {
        start_client();
        played.listen(81);
    }
    ~http_client() override {
        client.reset();
        played.reset();
        run_for(600);
        EXPECT_EQ(living({"httpclient_i", "http_get", "tftp_get", "file_get", "tftp_request",
                          "httpclient_session", "webdav_file", "webdav_directory",
                          "webdav_dir_entry", "webdav_backend", "http_request"}),
                  "");
    }
    void start_client(const std::string& arguments = "PC PC DNS") {
        client.reset();
        client = start_module<module_entity>("httpclient_cfg", "CLIENT", "0 " + arguments);
    }
    std::string command(const std::string& line) {
        event_recorder<> admin;
        admin.partner = client->get_serial();
        admin.send(module_event_cmd{packet(line)});
        for (int i = 0; i < 4; ++i)
            admin.send(module_event_config_result{});
        return admin.last<module_event_cmd_result>().data.str();
    }
    std::string serve(const std::string& response) { // returns the client's next request
        played.write(response);
        return played.read();
    }

    const std::unique_ptr<web_resolver> dns =
        start_module<web_resolver>("test_web_resolver", "DNS");
    std::unique_ptr<module_entity> client;
    memory_peer played{box};
};

inline const std::string ok_empty = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";

} // namespace tarv_os::web_test
