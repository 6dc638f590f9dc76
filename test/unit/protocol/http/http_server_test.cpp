// The web server's connections, logins and options.
#include "common/lib/codec/base64.h"
#include "common/lib/crypto/digest_auth.h"
#include "common/os/log_events.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/http/web_rig.h"

#include <gtest/gtest.h>

namespace tarv_os::web_test {
namespace {

std::string digest(const char* method, const char* uri, const char* password = "secret",
                   const char* count = "00000001") {
    const char* nonce = "1234567856077469";
    return lib_string(
        "Authorization: Digest username=\"anna\",realm=\"P-SHORT-S-SHORT\",nonce=\"%s\",uri=\"%s\","
        "qop=auth, nc=%s, cnonce=\"c d\", response=\"%s\"\r\n",
        nonce, uri, count,
        digest_response(
            {"anna", "P-SHORT-S-SHORT", password, method, uri, nonce, count, "c d", "auth"}));
}

struct http_server : testing::Test, web_rig {
    http_server() : web_rig("/cf_public /DRIVE/CF0/pub/,rw /cfg-trace /http-trace") {
        drive->folders.insert("/pub");
        drive->files = {{"/secret.txt", "hidden"}, {"/pub/a", "open"}};
    }
    std::string command(std::string_view line) {
        event_recorder<> admin;
        admin.partner = server.get();
        admin.send(module_event_cmd{packet(line)});
        std::string output;
        for (size_t i = 0; i < admin.events.size(); ++i) {
            output += admin.events[i].data()->str() + "\n";
            if (admin.events[i].is<module_event_config>())
                admin.send(module_event_config_result{});
        }
        return output;
    }
    bool configure(std::string line) {
        return server->configure(lib_tokenize(line.data(), 99).words);
    }

    const std::string long_text = numbered_bytes(5000);
    const httpfile files[7] = {
        {"home.htm", httpfile_type::static_file, httpfile_flag::is_public, "Home"},
        {"long.bin", httpfile_type::static_file, httpfile_flag::cached, long_text},
        {"do.xml", httpfile_type::mod_cmd, 0, "show"},
        {"open.xml", httpfile_type::mod_cmd, httpfile_flag::is_public, "show"},
        {"find.xml", httpfile_type::xml, httpfile_flag::is_public, "<!--find <a n=\"%s\"/>\r\n-->"},
        {"host.htm", httpfile_type::vars, httpfile_flag::is_public, "%h"},
        {"log.htm", httpfile_type::syslog, 0}};
};

TEST_F(http_server, writes_its_answers_exactly) {
    const char* not_found = "HTTP/1.1 404 Not Found\r\nContent-length: 139\r\n\r\n";
    const struct {
        std::string request, answer;
        bool stays = true;
    } cases[] = {
        {request("GET /", ""), "HTTP/1.1 200 OK \r\nexpires: Friday, 25-Jul-97 00:00:00 GMT\r\n"
                               "Content-type: text/html; charset=utf-8\r\nContent-length: 4\r\n\r\n"
                               "Home"},
        {"GET /HOME.HTM?cd=a.txt HTTP/1.0\n\n",
         "HTTP/1.0 200 OK \r\nexpires: Friday, 25-Jul-97 00:00:00 GMT\r\n"
         "Content-Disposition: attachment; filename=\"a.txt\";\r\n"
         "Content-type: application/octet-stream; charset=utf-8\r\n\r\nHome",
         false},
        {request("GET /home.htm?redirect=%2Fa", ""),
         "HTTP/1.1 302 OK \r\nLocation: /a\r\nexpires: Friday, 25-Jul-97 00:00:00 GMT\r\n"
         "Content-type: text/html; charset=utf-8\r\nContent-length: 0\r\n\r\n"},
        {request("HEAD /long.bin"),
         "HTTP/1.1 200 OK \r\nCache-Control: max-age=60\r\n"
         "Content-type: application/x-tarvelonics\r\nTransfer-Encoding: chunked\r\n\r\n"},
        {request("HEAD /none"), not_found},
        {request("HEAD /static.txt", ""),
         "HTTP/1.1 401 Unauthorized\r\nWWW-Authenticate: Digest realm=\"P-SHORT-S-SHORT\","
         "nonce=\"1234567856077469\",stale=false,algorithm=MD5,qop=\"auth\"\r\n"
         "WWW-Authenticate: Basic realm=\"P-SHORT-S-SHORT\"\r\nContent-length: 135\r\n\r\n"},
        {request("GET /long.bin", anna + "Range: bytes=6000-\r\nConnection: close\r\n"),
         "HTTP/1.1 416 Requested Range Not Satisfiable\r\nContent-Length: 0\r\n"
         "Connection: close\r\n\r\n",
         false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ask(c.request), c.answer) << c.request;
        EXPECT_EQ(peer->connected(), c.stays) << c.request;
    }
}

TEST_F(http_server, redirects_requests_without_a_page_to_the_home_page) {
    const struct {
        const char* options;
        int status;
        const char* part;
    } cases[] = {
        {"/home SITE/do.xml", 302, "\r\nLocation: SITE/do.xml\r\n"},
        {"/home SITE/do.xml /protect-all", 302, "\r\nLocation: SITE/do.xml\r\n"},
        {"/home SITE/do.xml /force-https", 301, "\r\nLocation: https://box.example/\r\n"},
        {"/home SITE/none.htm", 200, "\r\n\r\nHome"},
    };
    for (const auto& c : cases) {
        start_server(lib_string("NET - - CMD %s", c.options));
        const std::string answer = ask(request("GET /", ""));
        EXPECT_EQ(status_of(answer), c.status) << c.options;
        EXPECT_HAS(answer, c.part) << c.options;
    }
}

TEST_F(http_server, refuses_malformed_requests) {
    const auto of_size = [](size_t size) {
        const std::string start = "GET / HTTP/1.1\r\nX: ";
        return start + std::string(size - start.size(), 'x') + "\r\n\r\n";
    };
    const struct {
        std::string request;
        int status;
        bool stays = true;
    } cases[] = {
        {"GET /\r\n\r\n", 501},
        {"\r\n" + request("OPTIONS *", ""), 200},
        {"GET / HTTP/2\r\n\r\n", 505},
        {request("get /"), 400},
        {request("TRACE /"), 403},
        {request("POST /static.txt"), 404},
        {request("OPTIONS *", ""), 200},
        {of_size(7999), 200},
        {of_size(8000), 0, false},
        {std::string(10001, 'x'), 0, false},
        {request("POST /do.xml", anna + "Content-Length: -1\r\n"), 400, false},
        {request("POST /do.xml", anna + "Content-Length: 2147483648\r\n"), 400, false},
        {request("POST /do.xml", anna + "Content-Length: 0\r\nContent-Length: 9\r\n"), 400, false},
        {request("POST /do.xml", anna + "Content-Length: 0x9\r\n"), 400, false},
        {request("POST /none", "Content-Length: 9\r\nExpect: 100-continue\r\n"), 404, false},
        {request("BAD /", "Content-Length: 9\r\n"), 400, false},
        {request("POST /do.xml", anna + "Transfer-Encoding: chunked\r\n") + "-5\r\n", 0, false},
        {request("POST /do.xml", anna + "Transfer-Encoding: chunked\r\n") + "0000000001", 0, false},
        {request("POST /do.xml", anna + "Transfer-Encoding: gzip, chunked\r\n"), 501, false},
        {request("POST /do.xml", anna + "Transfer-Encoding: chunked\r\nTransfer-Encoding: x\r\n"),
         400, false},
        {request("POST /none", "Transfer-Encoding: identity\r\n"), 404},
    };
    for (const auto& c : cases) {
        const std::string answer = ask(c.request);
        EXPECT_EQ(status_of(answer), c.status) << c.request.substr(0, 99);
        EXPECT_LACKS(answer, "Continue");
        EXPECT_EQ(peer->connected(), c.stays) << c.request.substr(0, 99);
    }
    peer.reset();
    serial_queue_run();
    EXPECT_EQ(commands->commands.size(), 0u);
    EXPECT_EQ(commands->stream_count(), 0u);
    EXPECT_EQ(living({"http_request", "servlet_mod_cmd", "servlet_static"}), "");
}

TEST_F(http_server, reads_requests_split_at_every_byte) {
    const std::string plain = request("POST /SITE/do.xml", anna, "a=1&b=2");
    const std::string chunked =
        request("POST /SITE/do.xml", anna + "Transfer-Encoding: chunked\r\n") +
        "4\r\na=1&\r\n3;x\r\nb=2\r\n0\r\nX: y\r\n\r\n";
    for (const std::string& whole : {plain, chunked}) {
        for (size_t cut = 1; cut < whole.size(); ++cut) {
            commands->commands.clear();
            std::string answer = ask(whole.substr(0, cut));
            if (peer->connected())
                answer += ask(whole.substr(cut));
            ASSERT_EQ(body_of(answer), "?") << cut;
            ASSERT_EQ(commands->commands, std::vector<std::string>{"show /a 1 /b 2 /userid anna"});
        }
    }
}

TEST_F(http_server, sends_files_and_ranges_in_pieces) {
    EXPECT_EQ(body_of(ask(request("GET /long.bin"))), long_text);
    const struct {
        const char* range;
        size_t first, last;
    } cases[] = {{"0-99", 0, 99},     {"4000-", 4000, 4999}, {"100-50000", 100, 4999},
                 {"1-2049", 1, 2049}, {"0-1,5-6", 0, 1},     {"-5", 4995, 4999}};
    for (const auto& c : cases) {
        const std::string answer =
            ask(request("GET /long.bin", anna + "Range: bytes=" + c.range + "\r\n"));
        EXPECT_HAS(answer, lib_string("bytes %u-%u/5000\r\n", c.first, c.last));
        EXPECT_EQ(body_of(answer), long_text.substr(c.first, c.last - c.first + 1)) << c.range;
    }
}

TEST_F(http_server, admits_requests_as_the_options_allow) {
    const std::string cookie = "Cookie: user=anna; password=secret\r\n";
    const struct {
        const char* options;
        std::string request;
        int status;
        const char* login;
    } cases[] = {
        {"", request("GET /SITE/x/static.txt"), 200, "anna@SITE/x"},
        {"", request("GET /static.txt", basic("anna:wrong")), 401, "anna@"},
        {"", request("GET /static.txt", basic("bob@lab:x")), 401, "lab\\bob@"},
        {"", request("GET /static.txt?a=1", digest("GET", "/static.txt?a=1")), 200, "anna@"},
        {"", request("GET /static.txt?a", digest("GET", "http://box/static.txt")), 200, "anna@"},
        {"", request("GET /static.txt", digest("GET", "/static.txt", "wrong")), 401, "anna@"},
        {"", request("GET /SITE/home.htm", ""), 200, ""},
        {"/protect-all", request("GET /SITE/home.htm", ""), 401, "@"},
        {"/no-basic", request("GET /static.txt"), 401, "@"},
        {"/no-basic", request("GET /static.txt", cookie), 200, "anna@"},
        {"/force-https", request("GET /static.txt"), 301, ""},
    };
    for (const auto& c : cases) {
        configure(c.options);
        commands->logins.clear();
        EXPECT_EQ(status_of(ask(c.request)), c.status) << c.options << c.request;
        EXPECT_EQ(commands->logins.empty() ? "" : commands->logins[0], c.login) << c.request;
    }
    configure("/force-https /https-port 8443");
    EXPECT_HAS(ask(request("GET /websocket.xml?x=1")),
               "Location: wss://box.example:8443/websocket.xml?x=1\r\n");
}

TEST_F(http_server, shows_ordinary_users_only_their_pages) {
    const httpfile own("own.htm", httpfile_type::static_file, httpfile_flag::level1, "Hello");
    module->opens_sessions = false;
    EXPECT_EQ(body_of(ask(request("GET /own.htm"))), "Hello");
    EXPECT_EQ(status_of(ask(request("GET /static.txt"))), 401);
}

// The digest doesn't protect the posted form, so a request from another address must log in again.
TEST_F(http_server, accepts_a_digest_only_from_the_host_that_showed_it_first) {
    const std::string form = "POST /do.xml", login = digest("POST", "/do.xml");
    EXPECT_EQ(status_of(ask(request(form, login, "colour=blue"))), 200);
    memory_peer other(net.add_host("OTHER", ip_addr::v4(192, 0, 2, 66)));
    other.connect({box_addr, 80});
    other.write(request(form, login, "colour=red"));
    const std::string refused = other.read();
    EXPECT_EQ(status_of(refused), 401);
    EXPECT_HAS(refused, "stale=true");
    other.write(request(form, digest("POST", "/do.xml", "secret", "00000002"), "colour=green"));
    EXPECT_EQ(status_of(other.read()), 200);
    EXPECT_EQ(status_of(ask(request(form, login, "colour=blue"))), 200);
    EXPECT_EQ(std::ranges::count(commands->commands, "show /colour red /userid anna"), 0);
}

TEST_F(http_server, tells_a_client_that_its_nonce_is_stale) {
    kernel.random = 0x0badcafe;
    run_for(30000);
    const std::string answer = ask(request("GET /static.txt", digest("GET", "/static.txt")));
    EXPECT_HAS(answer, "nonce=\"0badcafe4f9ee8ef\",stale=true");
}

// The server remembers a limited number of digests. Before it forgets one it replaces the nonce, or
// another host could log in with that digest.
TEST_F(http_server, replaces_a_nonce_after_many_logins) {
    const auto log_in = [&](int count) {
        const std::string number = lib_string("%08x", count);
        return ask(
            request("HEAD /long.bin", digest("HEAD", "/long.bin", "secret", number.c_str())));
    };
    configure("");
    kernel.random = 0x0badcafe;
    for (int count = 1; count <= 10000; ++count)
        ASSERT_EQ(status_of(log_in(count)), 200) << count;
    EXPECT_HAS(log_in(10001), "stale=true");
}

// Each request contains a text that must not reach the command stream, the drive or the peer.
TEST_F(http_server, hostile_requests_get_nothing) {
    commands->output_of = [](const std::string&) { return std::vector<std::string>{"<out/>"}; };
    const std::string to = "Destination: http://box.example/DRIVE/CF0/";
    std::string many;
    for (int i = 0; i < 600; ++i)
        many += "a=1&";
    const struct {
        std::string request;
        int status;
        const char* unseen;
    } cases[] = {
        {request("GET /static.txt", digest("GET", "/home.htm")), 401, "anna@"},
        {request("GET /static.txt", "Authorization: Digest username=\"anna\"\r\n" + anna), 401,
         "anna@"},
        {request("GET /SITE/open.xml", basic("root:x")), 200, "root"},
        {request("GET /do.xml", digest("GET", "/do.xml") + "Cookie: user=root; password=x\r\n"),
         200, "root"},
        {request("GET /do.xml?userid=root&UserLevel=0"), 200, "root"},
        {request("POST /do.xml", anna, "a=x /userid root"), 200, "/userid root"},
        {request("POST /do.xml", anna, "a=/userid&b=\"\n"), 200, "/a /userid"},
        {request("POST /do.xml", anna, "b=\"\n"), 200, "/b \""},
        {request("GET /do.xml?" + many), 400, "show"},
        {request("GET /find.xml?name=%22/%3E%0Areset", ""), 200, "\nreset"},
        {request("GET /home.htm?redirect=a%0D%0ASet-Cookie:x", ""), 302, "\nSet-Cookie"},
        {request("GET /home.htm?cd=\";x", ""), 200, "\";x"},
        {request("GET /find.xml?xsl=\"?><script>", ""), 200, "<script>"},
        {"GET /host.htm HTTP/1.1\r\nHost: <script>\r\n\r\n", 200, "<script>"},
        {request("GET /!mod+cmd+X+reset", ""), 401, "mod cmd"},
        {request("GET /DRIVE/CF0/secret.txt", ""), 401, "secret"},
        {request("GET /DRIVE/CF0/pub/../secret.txt", ""), 400, "secret"},
        {request("GET /DRIVE/CF0/pub/%2e%2E%5csecret.txt", ""), 400, "secret"},
        {request("GET /DRIVE/CF0/pub/..%3Fsecret.txt", ""), 400, "secret"},
        {request("GET /DRIVE/CF0/secret.txt%00/pub/", ""), 400, "secret"},
        {request("GET /DRIVE/CF0/pub/" + std::string(1100, 'x'), ""), 400, "xxx"},
        {request("COPY /DRIVE/CF0/pub/a", to + "secret.txt\r\n"), 401, "secret"},
        {request("MOVE /DRIVE/CF0/pub/a", to + "pub/../secret.txt\r\n"), 400, "secret"},
        {request("COPY /DRIVE/CF0/pub/a", anna + "Destination: /DRIVE/SITE/b\r\n"), 502, "/b"},
    };
    for (const auto& c : cases) {
        commands->commands = commands->logins = drive->asked = {};
        std::string seen = ask(c.request);
        EXPECT_EQ(status_of(seen), c.status) << c.request.substr(0, 200);
        for (const auto* list : {&commands->commands, &commands->logins, &drive->asked})
            for (const std::string& each : *list)
                seen += each + "\n";
        EXPECT_LACKS(seen, c.unseen) << c.request.substr(0, 200);
    }
}

TEST_F(http_server, damaged_requests_leave_no_objects) {
    const httpfile upload("up.htm", httpfile_type::post_file, 0, "done");
    commands->output_of = [](const std::string&) { return std::vector<std::string>{"ok\r\n"}; };
    const std::string valid[] = {
        request("GET /long.bin?cd=a&redirect=%41",
                digest("GET", "/long.bin") + "Range: 9-4000\r\n"),
        request("POST /do.xml", anna + "Transfer-Encoding: chunked\r\n") + "3\r\na=1\r\n0\r\n\r\n",
        request("POST /up.htm", anna + "Content-Type: multipart/form-data; boundary=b\r\n",
                "--b\r\nContent-Disposition: form-data; filename=\"f\"\r\n\r\nx\r\n--b--\r\n"),
        request("PUT /DRIVE/CF0/pub/b", "Expect: 100-continue\r\n", "content"),
        request("GET /DRIVE/CF0/pub/a", "Range: bytes=1-2\r\n"),
        request("MOVE /DRIVE/CF0/pub/b", "Destination: http://box.example/DRIVE/CF0/pub/c\r\n"),
        request("PROPFIND /DRIVE/CF0/pub", "Depth: 1\r\n",
                "<propfind><prop><a/></prop></propfind>"),
        request("LOCK /DRIVE/CF0/pub/l", "", "<lockinfo><owner><href>a</href></owner></lockinfo>"),
        request("GET /websocket.xml", anna +
                                          "Upgrade: websocket\r\nConnection: Upgrade\r\n"
                                          "Sec-WebSocket-Key: a\r\nSec-WebSocket-Version: 8\r\n") +
            "\x81\x82mask{}\x88\x80mask"};
    std::minstd_rand chance;
    for (int round = 0; round < 4000; ++round) {
        ask(damaged(valid[chance() % std::size(valid)], chance));
        if (chance() % 3 == 0)
            chance() % 2 ? peer->close() : peer->reset();
        run_for(chance() % 40);
    }
    peer.reset();
    run_for(300);
    EXPECT_EQ(living({"http_request", "webdav_backend"}), "");
    EXPECT_EQ(commands->stream_count() + drive->handle_count(), 0u);
    EXPECT_EQ(drive->files["/secret.txt"], "hidden");
}

TEST_F(http_server, keeps_passwords_out_of_traces) {
    ask(request("GET /SITE/do.xml?cmd=set&new-pwd=tiger&xsl=a&b=1"));
    EXPECT_HAS(kernel.debug,
               "<command>/SITE/do.xml?cmd=set&amp;new-pwd=********&amp;b=1</command>");
    for (const std::string& secret : {std::string("tiger"), base64_encode("anna:secret")})
        EXPECT_LACKS(kernel.debug, secret);
    EXPECT_LACKS(kernel.debug, "secret");
}

TEST_F(http_server, closes_unauthenticated_connections_for_new_ones_at_its_limit) {
    const std::string half =
        "PROPFIND / HTTP/1.1\r\nHost: a\r\nDepth: 0\r\nContent-Length: 9\r\n\r\n<";
    std::list<memory_peer> all;
    const auto connects = [&](const std::string& says) {
        const bool connected = all.emplace_back(pc).connect({box_addr, 80});
        all.back().write(says);
        return connected;
    };
    for (const std::string& says : {half, std::string()})
        ASSERT_TRUE(connects(says));
    while (all.size() < 4096)
        ASSERT_TRUE(connects(request("GET /static.txt")));
    for (const auto& silent : {all.begin(), std::next(all.begin())}) {
        EXPECT_TRUE(silent->connected());
        EXPECT_TRUE(connects(request("GET /static.txt")));
        EXPECT_FALSE(silent->connected());
    }
    EXPECT_FALSE(connects(""));
    all.erase(std::next(all.begin(), 9));
    EXPECT_TRUE(connects(""));
}

TEST_F(http_server, limits_the_memory_for_incomplete_requests) {
    connect();
    ask(request("GET /static.txt"));
    std::list<memory_peer> others;
    const std::string half = "GET / HTTP/1.1\r\nX: " + std::string(7900, 'x');
    for (int i = 0; i < 1100; ++i) {
        others.emplace_back(pc).connect({box_addr, 80});
        others.back().write(half);
    }
    EXPECT_LT(std::ranges::count_if(others, &memory_peer::connected), 1020);
    EXPECT_TRUE(others.back().connected());
    EXPECT_EQ(status_of(ask(request("GET /static.txt"))), 200);

    others.clear();
    net.is_jammed = true; // the clients send requests, but read no answers
    while (others.size() < 12) {
        others.emplace_back(pc).connect({box_addr, 80});
        for (int i = 0; i < 1000; ++i)
            others.back().write(request("GET /home.htm?redirect=" + std::string(900, 'x'), ""));
    }
    EXPECT_LT(std::ranges::count_if(others, &memory_peer::connected), 10);
    EXPECT_TRUE(peer->connected());
}

TEST_F(http_server, stops_reading_from_a_client_that_reads_nothing) {
    connect();
    net.is_jammed = true;
    for (int i = 0; i < 2000; ++i) // each answer has more than 1000 bytes
        peer->write(request("GET /home.htm?redirect=" + std::string(900, 'x'), ""));
    constexpr std::string_view requests = "requests=\"";
    const std::string info = command("xml-info");
    const size_t count = str::to_unsigned(info.substr(info.find(requests) + requests.size(), 4));
    EXPECT_TRUE(count > 500 && count < 1500) << info;
}

TEST_F(http_server, asks_for_the_plain_password_over_tls_if_the_service_needs_it) {
    start_server("NET - NET CMD /no-basic");
    commands->clear_passwords = true;
    EXPECT_EQ(status_of(ask(request("GET /static.txt"))), 401);
    connect(443);
    EXPECT_EQ(status_of(ask(request("GET /static.txt"))), 200);
    EXPECT_TRUE(ask(request("GET /static.txt", ""))
                    .starts_with("HTTP/1.1 401 Unauthorized\r\nWWW-Authenticate: Basic"));
}

TEST_F(http_server, filters_addresses) {
    const struct {
        const char* list;
        const char* peer;
        bool admitted;
    } cases[] = {
        {"", "192.0.2.9", true},
        {"10.0.0.0,255.0.0.0", "10.1.2.3", true},
        {"10.0.0.0,255.0.0.0", "192.0.2.9", false},
        {"10.0.0.0,255.0.0.0", "2001:db8::ffff:10.1.2.3", false},
        {"10.0.0.1:192.0.2.9", "192.0.2.9", true},
        {"10.0.0.1", "10.0.0.2", false},
        {"10.0.0.1:[2001:db8::],[ffff:ffff::]", "2001:db8::7", true},
        {"2001:db8::,ffff:ffff::", "2001:db9::7", false},
        {"2001:db8::,ffff:ffff:::10.0.0.1", "2001:db8::7", true},
        {"2001:db8::,ffff:ffff:::10.0.0.1", "10.0.0.1", true},
    };
    for (const auto& c : cases) {
        http_address_filter filter;
        filter.read(c.list);
        EXPECT_EQ(filter.admits(str::to_ip(c.peer).address), c.admitted) << c.list << " " << c.peer;
    }
    connect();
    configure("/filter-addr 192.0.2.9");
    EXPECT_TRUE(peer->connected());
    configure("/filter-addr 192.0.2.8");
    serial_queue_run();
    EXPECT_FALSE(peer->connected() || connect());
}

TEST_F(http_server, accepts_new_options_and_its_form) {
    ask(request("GET /home.htm?x", ""));
    EXPECT_HAS(command("xml-info"),
               "<cf-public path=\"/DRIVE/CF0/pub/\" read=\"true\" write=\"true\"/>"
               "<session url=\"/home.htm\" prot=\"HTTP\" addr=\"192.0.2.9\" "
               "requests=\"1\"");
    EXPECT_HAS(command("dump"), "name=static.txt                len=       7 "
                                "type=0x0400 flags=0x0000\r\n");
    EXPECT_HAS(
        command("form /path %2FDRIVE%2Fa:b /read on /next 1 /path /next 0 /addr 2001%3Adb8%3A%3A1 "
                "/mask /filter-next 0"),
        "\nadd HTTP0 /cf_public %2FDRIVE%2Fa%3Ab,r /filter [2001:db8::1], /filter-addr "
        "/filter-mask\nwrite\nactivate\n<info");
    for (const char* malformed : {"/addr 192.0.2 /mask", "/addr 192.0.2.0 /mask 24"})
        EXPECT_HAS(command(lib_string("form %s /filter-next 0", malformed).c_str()),
                   "rem HTTP0\nadd HTTP0\nwrite\n")
            << malformed;

    EXPECT_TRUE(configure("/port 8080"));
    serial_queue_run();
    EXPECT_FALSE(peer->connected());
    EXPECT_FALSE(connect(80));
    EXPECT_TRUE(connect(8080));
    run_for(9000);
    EXPECT_FALSE(peer->connected());
    EXPECT_STREQ(vars.value("HTTP0", "HTTP-PORT").c_str(), "8080");
    EXPECT_TRUE(configure(""));
    EXPECT_STREQ(vars.value("HTTP0", "HTTP-PORT").c_str(), "80");
    EXPECT_FALSE(configure("/tftp"));

    start_server("NET - - CMD /force-https /https-port 8443");
    EXPECT_STREQ(vars.value("HTTP0", "HTTP-PORT").c_str(), "0");
    EXPECT_STREQ(vars.value("HTTP0", "HTTPS-PORT").c_str(), "8443");
}

TEST_F(http_server, shows_the_log_to_one_reader_at_a_time) {
    EXPECT_HAS(ask(request("GET /log.htm")), "<strong>Syslog</strong>");
    memory_peer second(pc);
    second.connect({box_addr, 80});
    second.write(request("GET /log.htm"));
    EXPECT_EQ(body_of(second.read()), "Error: syslog in use");

    second.send(*server, log_event_packet{packet("a<b")});
    EXPECT_EQ(peer->read(), "33\r\na&#060;b<script language=\"javascript\">s();</script>\r\n");
    run_for(12000);
    EXPECT_EQ(peer->read(), "7\r\n<B></B>\r\n7\r\n<B></B>\r\n");

    for (int i = 0; i < 3000; ++i) // more lines than the browser receives at once
        second.send(*server, log_event_packet{packet(lib_string("line %u\n", i))});
    const std::string lines = peer->read();
    EXPECT_LT(lines.size(), 150000u);
    EXPECT_TRUE(lines.ends_with("\n...\n\r\n")) << lines.substr(lines.size() - 99);
    second.send(*server, log_event_packet{packet("next")});
    EXPECT_HAS(peer->read(), "next");
    peer->close();
    EXPECT_EQ(living({"servlet_syslog"}), "");
}

} // namespace
} // namespace tarv_os::web_test
