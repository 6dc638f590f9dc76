// The HTTP client with a server that the test plays, and with our own server.
#include "common/lib/crypto/digest_auth.h"
#include "common/protocol/httpclient/http_response_head.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/http/httpclient_rig.h"
#include "test/unit/protocol/tls/tls_sides.h"

#include <gtest/gtest.h>

namespace tarv_os::web_test {
namespace {

const std::string agent = " HTTP/1.1\r\nUser-Agent: MANUFACTURER-P-SHORT/BUILD\r\n";

TEST_F(http_client, writes_requests) {
    using enum httpclient_method;
    const struct {
        httpclient_event_request request;
        std::string sent;
    } cases[] = {
        {{.url = "192.0.2.1:81"}, "GET /" + agent + "Host: 192.0.2.1:81\r\n\r\n"},
        {{.url = "HTTP://a.example:81/a b%/?x y\r\n", .file_name = "f"},
         "GET /a%20b%25/f?x y%0D%0A" + agent + "Host: a.example:81\r\n\r\n"},
        {{.method = move,
          .url = "a.example:81/a",
          .header = "Destination: http://b/c d\r\nHost: h\r\n"},
         "MOVE /a" + agent + "Destination: http://b/c%20d\r\nHost: h\r\n\r\n"},
        {{.method = post, .url = "a.example:81/", .body = packet("xy"), .content_length = 2},
         "POST /" + agent + "Host: a.example:81\r\nContent-Length: 2\r\n\r\nxy"},
        {{.method = put, .url = "a.example:81/", .body = packet("xy")},
         "PUT /" + agent + "Host: a.example:81\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nxy\r\n"},
    };
    for (const auto& c : cases) {
        fetcher user;
        user.ask(c.request);
        EXPECT_EQ(played.read(), c.sent);
        played.reset();
        EXPECT_EQ(user.received(), "502:.");
    }
    for (const char* unreachable : {"http://unknown/", "http://192.0.2.1:82/"})
        EXPECT_EQ(fetcher().get(unreachable), "502:.");
}

TEST(http_response_head, supports_bodies_of_more_than_2_gb) {
    const http_response_head head("HTTP/1.1 200 OK\r\nContent-Length: 3000000000\r\n");
    EXPECT_EQ(head.content_length, 3000000000);
}

TEST_F(http_client, reads_responses_split_at_any_byte) {
    const std::string ok = "HTTP/1.1 200 OK\r\n";
    const struct {
        std::string response, received;
        bool closes = false;
    } cases[] = {
        {ok_empty, "200:."},
        {"HTTP/1.1 100 Continue\r\n\r\n" + ok + "content-length: 3\r\n\r\nabc", "100~200:abc."},
        {ok + "Transfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n1\r\n!\r\n0\r\n\r\n", "200:hello!."},
        {ok + "Transfer-Encoding: gzip, Chunked\r\n\r\n1\r\n!\r\n0\r\n\r\n", "200:!."},
        {ok + "Transfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n", "200:hello502:.", true},
        {ok + "Connection: close\r\n\r\nto the end", "200:to the end.", true},
        {ok + "Connection: close\r\nProxy-Connection: keep-alive\r\n\r\nto the end",
         "200:to the end.", true},
        {ok + "Connection: Upgrade, close\r\n\r\nto the end", "200:to the end.", true},
        {"HTTP/1.0 200 OK\r\n\r\nto the end", "200:to the end.", true},
        {"HTTP/1.0 200 OK\r\nContent-Length: 0\r\n\r\n", "200:."},
        {ok + "Content-Type: multipart/x-mixed-replace;boundary=b\r\n\r\n--b\r\nContent-Length: "
              "1\r\n"
              "\r\nx\r\n--b\r\nContent-Length: 1\r\n\r\ny",
         "0~200:x200:y.", true},
        {"HTTP/1.1 302 Found\r\nLocation: tftp://192.0.2.1/a\r\n\r\n", "302:."},
        {"HTTP/1.1 401 No\r\nWWW-Authenticate: Basic\r\n\r\n", "401:."},
        {ok + "X: " + std::string(2000, 'x') + "\r\n\r\n", "502:."},
        {ok + "Transfer-Encoding: chunked\r\n\r\n0000000001\r\n", "200:502:."},
    };
    for (const int piece : {1, 2000}) {
        net.largest_piece = piece;
        for (const auto& c : cases) {
            fetcher user;
            user.get("a.example:81/");
            serve(c.response);
            if (c.closes)
                played.close();
            EXPECT_EQ(user.received(), c.received) << c.response;
            played.reset();
            EXPECT_EQ(user.ask(httpclient_event_recv{}), "");
        }
    }
}

TEST_F(http_client, ends_each_request_once_whatever_the_server_sends) {
    const std::string valid[] = {
        ok_empty,
        "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nab\r\n0\r\n\r\n",
        "HTTP/1.1 401 No\r\nWWW-Authenticate: Digest nonce=\"n\"\r\nContent-Length: 1\r\n\r\nx",
        "HTTP/1.1 401 No\r\nWWW-Authenticate: Basic\r\nConnection: close\r\n\r\n",
        "HTTP/1.1 302 Go\r\nLocation: /b\r\n\r\n",
        "HTTP/1.1 200 OK\r\nContent-Type: multipart/mixed;boundary=b\r\n\r\n--b\r\nA: b\r\n\r\n"};
    std::minstd_rand chance;
    for (int round = 0; round < 2000; ++round) {
        fetcher user;
        user.ask(httpclient_event_request{.method = static_cast<httpclient_method>(1 + round % 4),
                                          .url = "a.example:81/",
                                          .username = "u",
                                          .password = "p"});
        for (int responses = 0; responses < 2 && played.connected(); ++responses)
            serve(damaged(valid[chance() % std::size(valid)], chance));
        do
            played.reset();
        while (played.connected());
        ASSERT_EQ(user.ends, 1) << round;
    }
}

TEST_F(http_client, sends_nothing_more_to_a_server_that_is_closing_the_connection) {
    fetcher user;
    user.get("a.example:81/");
    serve("HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 4\r\n\r\nlast");
    user.get("a.example:81/next");
    EXPECT_EQ(played.read(), "");
}

// The connection to the first server is older than the one to the second, which stays open, too.
TEST_F(http_client, returns_to_the_first_of_two_servers) {
    fetcher user;
    user.get("a.example:81/");
    serve(ok_empty);
    user.get("a.example/r.htm");
    user.ask(httpclient_event_request{.method = httpclient_method::put,
                                      .url = "a.example:81/",
                                      .body = packet("ab"),
                                      .content_length = 4});
    played.read();
    user.ask(httpclient_event_send{packet("cd")});
    EXPECT_EQ(played.read(), "cd");
    for (const char* piece : {"HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nx", "y"})
        serve(piece);
    EXPECT_EQ(user.received(), "200:xy.");
}

TEST_F(http_client, answers_challenges) {
    kernel.random = 0x0a4f113b;
    fetcher user;
    httpclient_event_request page{
        .url = "a.example:81/dir/index.html", .username = "Mufasa", .password = "Circle Of Life"};
    const auto response = [](const char* nc, const char* cnonce) {
        return digest_response({"Mufasa", "testrealm@host.com", "Circle Of Life", "GET",
                                "/dir/index.html", "dcd98b7102dd2f0e8b11d0f600bfb0c093", nc, cnonce,
                                "auth"});
    };
    EXPECT_EQ(response("00000001", "0a4f113b"),
              "6629fae49393a05397450978507c4ef1"); // RFC 2617, 3.5
    const std::string challenge =
        "HTTP/1.1 401 No\r\nWWW-Authenticate: Basic\r\nWWW-Authenticate: Digest qop=auth, "
        "realm=\"testrealm@host.com\",nonce=\"dcd98b7102dd2f0e8b11d0f600bfb0c093\"\r\n";
    user.ask(page);
    played.read();
    EXPECT_EQ(
        serve(challenge + "Content-Length: 2\r\n\r\nno"),
        "GET /dir/index.html" + agent +
            "Host: a.example:81\r\nAuthorization: Digest username=\"Mufasa\","
            "realm=\"testrealm@host.com\",qop=\"auth\",algorithm=\"MD5\","
            "nonce=\"dcd98b7102dd2f0e8b11d0f600bfb0c093\",uri=\"/dir/index.html\",nc=00000001,"
            "cnonce=\"0a4f113b00000000\",response=\"" +
            response("00000001", "0a4f113b00000000") + "\"\r\n\r\n");
    serve(ok_empty);
    EXPECT_EQ(user.ask(page), "200:.");
    EXPECT_HAS(played.read(), response("00000002", "0a4f113b00000000"));

    serve("HTTP/1.1 401 No\r\nWWW-Authenticate: Basic\r\nConnection: close\r\nContent-Length: 1\r\n"
          "\r\nx");
    played.close();
    EXPECT_TRUE(played.read().ends_with(basic("Mufasa:Circle Of Life") + "\r\n"));
    serve(challenge + "\r\n");
    EXPECT_EQ(user.received(), "401:.");
    page.password = "Circle of Life"; // the user has corrected it
    user.ask(page);
    played.read();
    EXPECT_HAS(serve(challenge + "\r\n"), "Authorization");
    EXPECT_LACKS(kernel.debug, "Circle");
}

TEST_F(http_client, selects_the_protection_and_signs_for_a_session) {
    kernel.random = 0x0a4f113b;
    fetcher user;
    user.ask(httpclient_event_request{
        .url = "a.example:81/dir/index.html", .username = "Mufasa", .password = "Circle Of Life"});
    played.read();
    const std::string answer =
        serve("HTTP/1.1 401 No\r\nWWW-Authenticate: Digest realm=\"testrealm@host.com\","
              "qop=\"auth-int, auth\",algorithm=MD5-sess,"
              "nonce=\"dcd98b7102dd2f0e8b11d0f600bfb0c093\"\r\nContent-Length: 0\r\n\r\n");
    EXPECT_HAS(answer, "qop=\"auth\",algorithm=\"MD5-sess\"");
    EXPECT_HAS(answer, "response=\"80ad66ff310083e675e5ee865713c0d3\"");
}

TEST_F(http_client, follows_five_redirections) {
    const httpfile page("r.htm", httpfile_type::static_file, httpfile_flag::is_public, "here");
    const auto through = [](int count) {
        std::string path = "r.htm";
        while (count--)
            path = "r.htm?redirect=" + str::url_encode(path);
        return "http://a.example/d/" + path;
    };
    EXPECT_EQ(fetcher().get(through(5).c_str()), "200:here.");
    EXPECT_EQ(fetcher().get(through(6).c_str()), "302:.");

    start_client("NET - DNS"); // the client fetches a page from its own device
    drive->files["/a"] = "content";
    EXPECT_EQ(fetcher().get("192.0.2.1/r.htm?redirect=/drive/CF0/a").substr(0, 4), "401:");
}

TEST_F(http_client, uses_proxies) {
    box.certificate_name = "a.example";
    start_client("PC PC DNS /proxy p.example /proxy-port 81 /tunnel 192.0.2.1 /tunnel-port 81");
    fetcher user;
    user.get("http://[2001:db8::1]/x");
    EXPECT_EQ(played.read(),
              "GET http://[2001:db8::1]:80/x" + agent + "Host: [2001:db8::1]\r\n\r\n");
    played.reset();
    user.get("https://b.example/x");
    EXPECT_EQ(serve("HTTP/1.1 403 No\r\n\r\n"),
              "CONNECT b.example:443 HTTP/1.1\r\nHost: b.example:443\r\n\r\n");
    played.close();
    EXPECT_EQ(user.received(), "502:.");
    user.get("https://a.example/x");
    played.read();
    EXPECT_EQ(serve("HTTP/1.1 200 Yes\r\n\r\n"), "GET /x" + agent + "Host: a.example\r\n\r\n");
    serve(ok_empty);
    EXPECT_EQ(user.received(), "200:.");
}

TEST_F(http_client, leaves_few_connections_open_at_a_proxy) {
    const httpfile page("p.htm", httpfile_type::static_file, httpfile_flag::is_public, "here");
    start_client("PC PC DNS /proxy p.example /proxy-port 80");
    fetcher user;
    for (int i = 0; i < 50; ++i)
        ASSERT_EQ(user.get("http://a.example/p.htm"), "200:here.");
    EXPECT_LT(pc.socket_count(), 20u);
}

TEST_F(http_client, sends_nothing_to_a_server_with_another_name) {
    box.certificate_name = "a.example";
    box.certificate_dns_name = packet("c.example");
    box.certificate_address = packet("192.0.2.1");
    for (const auto& [options, host, sends] : {std::tuple{"", "a.example", true},
                                               {"", "b.example", false},
                                               {"", "c.example", true},
                                               {"", "192.0.2.1", true},
                                               {"/tls-unchecked", "b.example", true}}) {
        start_client(lib_string("PC PC DNS %s", options));
        fetcher user;
        EXPECT_EQ(user.get(lib_string("https://%s:81/", host).c_str()), sends ? "" : "502:.");
        EXPECT_EQ(played.read().empty(), !sends);
        played.reset();
    }
}

TEST_F(http_client, checks_certificates_again_once_the_setting_asks_for_it) {
    box.certificate_name = "a.example";
    start_client("PC PC DNS /tls-unchecked");
    fetcher user;
    user.get("https://b.example:81/");
    played.read();
    serve(ok_empty);
    EXPECT_EQ(user.received(), "200:.");
    const char* checked[] = {"CLIENT", "0", "PC", "PC", "DNS"};
    module::find("httpclient_cfg")->update(checked, *client);
    EXPECT_EQ(user.get("https://b.example:81/"), "502:.");
}

TEST_F(http_client, sends_credentials_only_to_their_servers) {
    start_client("PC PC DNS /proxy p.example /proxy-port 81");
    command("form /url x /user u /pass 0 /next 1 /url http://a.example/d/ /user u /pass 2 /next 1 "
            "/url http://a.example /user u /pass 1 /next 0 /noproxy-name lan /noproxy-domain-end "
            "/noproxy-addr 10.0.0.0 /noproxy-mask 255.0.0.0 /noproxy-network-next 0");
    const std::string shown = command(
        "form /url /user /pass ******** /next 1 /url http://a.example/d/ /user u /pass ******** "
        "/next 1 /url http://a.example /user u /pass ******** /next 0");
    EXPECT_TRUE(shown.ends_with("<auth url=\"http://a.example/d/\" user=\"u\" pass=\"********\"/>"
                                "<auth url=\"http://a.example\" user=\"u\" pass=\"********\"/>"
                                "<noproxy-network addr=\"10.0.0.0\" "
                                "mask=\"255.0.0.0\"/><noproxy-domain name=\"lan\"/></info>"))
        << shown;

    const auto ask_for = [&](httpclient_event_get_config question) {
        return played.ask(*the_httpclient_provider, std::move(question));
    };
    for (const auto& [url, password] : {std::pair{"HTTP://A.example:8/x", "1"},
                                        {"http://a.example/d/x", "2"},
                                        {"http://a.example.b.example/", ""}})
        EXPECT_STREQ(ask_for({.url = url}).password.c_str(), password) << url;
    EXPECT_EQ(ask_for({.domain = "a.example"}).proxy_name, "p.example");
    EXPECT_FALSE(ask_for({.https = true, .domain = "a.example"}).use_proxy);
    EXPECT_FALSE(ask_for({.domain = "host.wlan"}).use_proxy);
    EXPECT_FALSE(ask_for({.addr = ip_addr::v4(10, 1, 2, 3)}).use_proxy);

    start_client();
    fetcher user;
    // The same password would open the page on the other server.
    user.ask(
        httpclient_event_request{.url = "a.example:81/", .username = "anna", .password = "secret"});
    serve("HTTP/1.1 302 Found\r\nLocation: http://b.example/static.txt\r\n\r\n");
    EXPECT_TRUE(user.received().starts_with("401:"));
}

TEST_F(http_client, an_old_page_gives_no_account_the_password_of_another) {
    start_client();
    const std::string a = "/url http://a.example /user anna ",
                      b = "/url http://b.example /user ben ";
    command("form " + a + "/pass 1 /next 1 " + b + "/pass 2 /next 0");
    command("form /url /user /pass ******** /next 1 " + b + "/pass ******** /next 0");
    command("form " + a + "/pass ******** /next 1 " + b + "/pass ******** /next 0");
    const auto password_for = [&](const char* url) {
        return played.ask(*the_httpclient_provider, httpclient_event_get_config{.url = url})
            .password;
    };
    EXPECT_EQ(password_for("http://a.example/").view(), "");
    EXPECT_EQ(password_for("http://b.example/").view(), "2");
}

TEST_F(http_client, keeps_the_accounts_that_a_form_lacks) {
    start_client();
    const auto row = [](int n) {
        return lib_string("/url http://a.example/%i/ /user u /pass p /next ", n);
    };
    command("form " + row(1) + "1 " + row(2) + "1 " + row(3) + "0");
    const std::string shown = command("form " + row(4) + "1 /next 0"); // the second row is empty
    for (const auto& [n, stays] : {std::pair{1, false}, {2, false}, {3, true}, {4, true}})
        EXPECT_EQ(str::contains(shown, lib_string("a.example/%i/", n)), stays) << n;
    // Row 3 closes the gap that row 2 has left.
    const std::string closed = command("form " + row(4) + "1 " + row(3) + "0");
    EXPECT_EQ(closed.find("a.example/3/"), closed.rfind("a.example/3/")) << closed;
}

TEST_F(http_client, keeps_an_account_unchanged) {
    const std::string user = "M\xc3\xbcller & %41+1";
    for (const std::string url :
         {"http://a.example/ring%20tones/", "http://a.example/a+b/", "http://a.example/?a=1%26"}) {
        start_client("PC PC DNS");
        command(lib_string("form /url %E /user %E /pass %E /next 0", url, user, user));
        start_client("PC PC DNS");
        const std::string shown = command("xml-info");
        EXPECT_HAS(shown, lib_string("url=\"%s\" user=\"%s\"", url, str::xml_escape(user)));
        const auto account =
            played.ask(*the_httpclient_provider, httpclient_event_get_config{.url = url + "x"});
        EXPECT_EQ(account.password.view(), user) << url;
    }
}

TEST_F(http_client, ends_an_upload_too_large_to_keep) {
    fetcher user;
    user.send(*user.session, httpclient_event_request{.method = httpclient_method::put,
                                                      .url = "a.example:81/",
                                                      .content_length = 600000});
    EXPECT_EQ(user.ask(httpclient_event_send{packet(std::string(600000, 'x'))}), "502:.");
}

TEST_F(http_client, reads_and_writes_local_drives) {
    start_client("NET");
    const std::string content = numbered_bytes(2500);
    fetcher user;
    const httpclient_event_request put{.method = httpclient_method::put,
                                       .url = "192.0.2.1/drive/cf0/a"};
    EXPECT_EQ(user.ask(put), "100:");
    user.ask(httpclient_event_send{packet(content)});
    EXPECT_EQ(user.ask(httpclient_event_send{}), "201:.");
    EXPECT_EQ(user.ask(httpclient_event_request{.url = put.url, .header = "Range: bytes=100-\r\n"}),
              "200:" + content.substr(100) + ".");
    EXPECT_EQ(fetcher().get("192.0.2.1/drive/CF0/none"), "404:.");

    drive->largest_file = 10;
    user.ask(put);
    EXPECT_EQ(user.ask(httpclient_event_send{packet(content)}), "401:");
    EXPECT_EQ(user.ask(httpclient_event_send{}), ".");
    EXPECT_EQ(drive->handle_count(), 0u);
}

TEST_F(http_client, fetches_by_tftp_from_our_server) {
    size_t datagrams = 0;
    net.fate = [&](memory_datagram&) { return ++datagrams, datagram_fate::arrives; };
    for (const size_t size : {0, 100, 512, 1000, 5000}) {
        const std::string content = numbered_bytes(size);
        const httpfile file("t.bin", httpfile_type::static_file, httpfile_flag::tftp, content);
        datagrams = 0;
        EXPECT_EQ(fetcher().get("tftp://192.0.2.1/t.bin"), "200:" + content + ".");
        EXPECT_EQ(datagrams, 1 + 2 * (size / 512 + 1)) << size;
        EXPECT_EQ(living({"tftp_request"}), "");
    }
    EXPECT_EQ(fetcher().get("tftp://192.0.2.1/static.txt"), "503:.");

    fetcher user;
    datagrams = 0;
    user.get("tftp://192.0.2.1:70/t.bin");
    run_for(250);
    EXPECT_EQ(user.received(), "501:.");
    EXPECT_EQ(datagrams, 5u);
}

TEST_F(http_client, fetches_by_tftp_although_each_block_is_lost_once) {
    const std::string content = numbered_bytes(5000);
    const httpfile file("t.bin", httpfile_type::static_file, httpfile_flag::tftp, content);
    size_t datagrams = 0;
    net.fate = [&](memory_datagram&) {
        return ++datagrams % 4 ? datagram_fate::arrives : datagram_fate::lost;
    };
    fetcher user;
    const std::string beginning = user.get("tftp://192.0.2.1/t.bin");
    run_for(600);
    EXPECT_EQ(beginning + user.received(), "200:" + content + ".");
}

TEST_F(http_client, fetches_by_tftp_during_a_flood_of_requests) {
    using namespace std::string_literals;
    const std::string content = numbered_bytes(1000);
    const httpfile file("t.bin", httpfile_type::static_file, httpfile_flag::tftp, content);
    memory_peer other_host(pc);
    other_host.bind_datagrams(70);
    for (int i = 0; i < 3000; ++i)
        other_host.send_to({box_addr, 69}, "\0\1t.bin\0octet\0"s);
    EXPECT_TRUE(mem_client_count_is("tftp_request", 1000));
    EXPECT_EQ(fetcher().get("tftp://192.0.2.1/t.bin"), "200:" + content + ".");
}

TEST_F(http_client, stores_by_tftp_and_ignores_other_senders) {
    using namespace std::string_literals;
    memory_peer tftp_server(box), other_host(pc);
    tftp_server.bind_datagrams(70);
    other_host.bind_datagrams(70);
    fetcher user;
    user.ask(httpclient_event_request{.method = httpclient_method::put,
                                      .url = "tftp://192.0.2.1:70/",
                                      .file_name = "f",
                                      .body = packet(std::string(513, 'x'))});
    const memory_datagram first = tftp_server.take_datagrams().at(0);
    EXPECT_EQ(first.data.str(), "\0\2f\0octet\0"s);
    other_host.send_to(first.from, "\0\5\0\0"s);
    user.ask(httpclient_event_send{});
    const auto ack = [&](char block) {
        tftp_server.send_to(first.from, "\0\4\0"s + block);
        return tftp_server.take_datagrams().at(0).data.str();
    };
    for (int twice = 0; twice < 2; ++twice)
        EXPECT_EQ(ack(0), "\0\3\0\1"s + std::string(512, 'x'));
    EXPECT_EQ(ack(1), "\0\3\0\2x"s);
    ack(2);
    EXPECT_EQ(user.received(), "200:");
}

// If the last data fills a block, an empty block marks the end.
TEST_F(http_client, ends_a_tftp_upload_when_its_last_block_has_arrived) {
    using namespace std::string_literals;
    memory_peer tftp_server(box);
    tftp_server.bind_datagrams(70);
    for (const int full_blocks : {0, 1, 2}) {
        fetcher user;
        user.ask(httpclient_event_request{.method = httpclient_method::put,
                                          .url = "tftp://192.0.2.1:70/f",
                                          .body = packet(std::string(512 * full_blocks, 'x'))});
        const memory_endpoint client = tftp_server.take_datagrams().at(0).from;
        user.ask(httpclient_event_send{});
        const auto ack = [&](int block) {
            tftp_server.send_to(client, "\0\4\0"s + static_cast<char>(block));
        };
        for (int block = 0; block <= full_blocks; ++block) {
            ack(block);
            EXPECT_EQ(tftp_server.take_datagrams().at(0).data.length(),
                      4 + (block < full_blocks ? 512 : 0));
            EXPECT_EQ(user.received(), "");
        }
        ack(full_blocks + 1);
        // The client sends an empty block after any last block.
        EXPECT_EQ(tftp_server.take_datagrams().at(0).data.length(), 4);
        EXPECT_EQ(user.received(), "200:");
    }
}

TEST_F(http_client, reports_the_loss_of_the_empty_block_that_ends_a_tftp_upload) {
    using namespace std::string_literals;
    memory_peer tftp_server(box);
    tftp_server.bind_datagrams(70);
    for (const bool end_comes_late : {false, true}) {
        fetcher user;
        user.ask(httpclient_event_request{.method = httpclient_method::put,
                                          .url = "tftp://192.0.2.1:70/f",
                                          .body = packet(std::string(512, 'x'))});
        const memory_endpoint client = tftp_server.take_datagrams().at(0).from;
        tftp_server.send_to(client, "\0\4\0\0"s);
        if (!end_comes_late)
            user.ask(httpclient_event_send{});
        tftp_server.send_to(client, "\0\4\0\1"s);
        if (end_comes_late)
            user.ask(httpclient_event_send{});
        EXPECT_EQ(tftp_server.take_datagrams().back().data.str(), "\0\3\0\2"s);
        run_for(1500);
        EXPECT_EQ(user.received(), "501:.");
    }
}

TEST_F(http_client, a_slow_user_does_not_end_a_tftp_download) {
    using namespace std::string_literals;
    memory_peer tftp_server(box);
    tftp_server.bind_datagrams(70);
    fetcher user;
    user.is_busy = true;
    user.get("tftp://192.0.2.1:70/f");
    const auto client = tftp_server.take_datagrams().at(0).from;
    for (char block = 1; block < 3; ++block) {
        tftp_server.send_to(client, "\0\3\0"s + block + std::string(512, 'x'));
        run_for(300);
        EXPECT_EQ(tftp_server.take_datagrams().size(), 0u);
        user.ask(httpclient_event_recv{});
        EXPECT_EQ(tftp_server.take_datagrams().at(0).data.str(), "\0\4\0"s + block);
    }
    tftp_server.send_to(client, "\0\3\0\3"s);
    EXPECT_EQ(user.received(), ".");
}

TEST_F(http_client, a_slow_user_does_not_end_a_tftp_upload) {
    using namespace std::string_literals;
    memory_peer tftp_server(box);
    tftp_server.bind_datagrams(70);
    fetcher user;
    user.ask(
        httpclient_event_request{.method = httpclient_method::put, .url = "tftp://192.0.2.1:70/f"});
    tftp_server.send_to(tftp_server.take_datagrams().at(0).from, "\0\4\0\0"s);
    run_for(300);
    EXPECT_EQ(user.received(), "");
    const std::string block(512, 'x');
    user.ask(httpclient_event_send{packet(block)});
    EXPECT_EQ(tftp_server.take_datagrams().at(0).data.str(), "\0\3\0\1"s + block);
    run_for(1500);
    EXPECT_EQ(user.received(), "501:."); // the server no longer answers
}

} // namespace
} // namespace tarv_os::web_test
