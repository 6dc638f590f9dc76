// The drive that the HTTP client makes from a WebDAV server.
#include "test/unit/protocol/http/httpclient_rig.h"
#include "test/unit/protocol/tls/tls_sides.h"

#include <gtest/gtest.h>

namespace tarv_os::web_test {
namespace {

struct file_user : event_recorder<> {
    template <class Result>
    Result request(serial& of, event e) {
        forget();
        partner = &of;
        send(std::move(e));
        return last<Result>();
    }
};

struct webdav_drive : http_client {
    void work_with_drive(const std::string& root) {
        using enum file_result;
        command("form /url " + root + " /user anna /pass secret /next 0");
        const auto dav = start_module<file_provider>("webdav", "DAV", "0 - - /trace /xml-trace");
        const std::string folder = root + "/DRIVE/CF0/d e", name = folder + "/a+%&.bin";
        const std::string content = numbered_bytes(300000);
        file_user user;
        EXPECT_EQ(user.request<file_event_mkdir_result>(*dav, file_event_mkdir{folder}).result,
                  success);

        serial& file = *dav->create_file(user, 0, "FILE", false);
        const auto open = [&](const std::string& url, uint32_t flags, uint32_t size = 0) {
            return user.request<file_event_open_result>(file, file_event_open{url, flags, size})
                .result;
        };
        const auto close = [&] { user.request<file_event_close>(file, file_event_close{}); };
        const uint32_t anew = file_flag::write | file_flag::truncate;
        EXPECT_EQ(open(folder + "/none/a", anew), not_found);
        for (const uint32_t announced : {0, 300000}) {
            drive->files.clear();
            ASSERT_EQ(open(name, anew, announced), success);
            for (size_t at = 0; at < content.size(); at += 100000)
                EXPECT_EQ(user.request<file_event_write_result>(
                                  file, file_event_write{packet(content.substr(at, 100000))})
                              .result,
                          success);
            close();
            EXPECT_TRUE(drive->files["/d e/a+%&.bin"] == content);
        }

        std::string read;
        ASSERT_EQ(open(name, file_flag::read), success);
        for (bool eof = false; !eof;) {
            const auto result = user.request<file_event_read_result>(file, file_event_read{75000});
            read += result.data.str();
            eof = result.eof;
        }
        close();
        EXPECT_TRUE(read == content);
        drive->files["/d e/empty"];
        EXPECT_EQ(open(folder + "/empty", file_flag::read), success);
        const file_event_rename onto_another_file{name, folder + "/empty"};
        EXPECT_EQ(user.request<file_event_rename_result>(*dav, onto_another_file).result, error);

        serial& directory = *dav->create_directory(user, 0, "DIRECTORY", false);
        EXPECT_EQ(user.request<file_event_opendir_result>(directory, file_event_opendir{folder, 4})
                      .result,
                  success);
        for (const char* entry : {"empty", "a+%&.bin", static_cast<const char*>(nullptr)})
            EXPECT_EQ(user.request<file_event_readdir_result>(directory, file_event_readdir{}).name,
                      entry);

        // If commands arrive together, the client executes them one after the other.
        user.forget();
        for (const event& e :
             {event(file_event_rename{name, folder + "/b %"}), event(file_event_stat{name}),
              event(file_event_stat{folder + "/b %"}), event(file_event_delete{folder + "/b %"})})
            user.send(*dav, e.clone());
        user.send(*dav, serial_event_close{&file});
        user.send(*dav, serial_event_close{&directory});
        serial_queue_run();
        ASSERT_EQ(user.events.size(), 4u);
        EXPECT_EQ(user.events[1].as<file_event_stat_result>()->result, not_found);
        EXPECT_EQ(user.last<file_event_stat_result>().size, content.size());
        EXPECT_EQ(user.last<file_event_stat_result>().modified, memory_files::date);
        EXPECT_EQ(user.last<file_event_delete_result>().result, success);
        EXPECT_EQ(drive->files.size(), 1u);
    }
};

TEST_F(webdav_drive, works_with_a_drive_of_our_server) {
    start_server("NET - - CMD /no-basic");
    work_with_drive("http://box.example");
}

TEST_F(webdav_drive, works_over_tls_too) {
    std::vector<std::unique_ptr<module_entity>> modules;
    for (const auto& [kind, name, rest] : {std::tuple{"tls_provider", "SOFT", ""},
                                           {"test_certificates", "CERTS", ""},
                                           {"tls", "TLS", "0 NET CERTS CERTS"},
                                           {"tls", "PC_TLS", "0 PC CERTS CERTS"}})
        modules.push_back(start_module<module_entity>(kind, name, rest));
    start_server("- - TLS CMD /no-basic");
    start_client("PC PC_TLS DNS");
    work_with_drive("https://test.example");
    {
        fetcher user;
        EXPECT_EQ(user.ask(httpclient_event_request{.method = httpclient_method::put,
                                                    .url = "https://test.example/DRIVE/CF0/x",
                                                    .header = "Expect: 100-continue\r\n",
                                                    .body = packet("x"),
                                                    .content_length = 1}),
                  "100~100~201:.");
        EXPECT_EQ(fetcher().get("https://other.example/"), "502:.");
    }
    run_for(300);
    server.reset();
    serial_queue_run();
    while (!modules.empty())
        modules.pop_back();
}

TEST_F(webdav_drive, sorts_a_folder_as_requested) {
    const auto dav = start_module<file_provider>("webdav", "DAV", "0 - -");
    const auto answer = [](const std::string& responses) {
        const std::string body = "<m>" + responses + "</m>";
        return lib_string("HTTP/1.1 207 OK\r\nContent-Length: %u\r\n\r\n%s", body.size(), body);
    };
    const std::string folder = "<response><href>/</href><propstat><prop><resourcetype><collection/>"
                               "</resourcetype></prop></propstat></response>";
    std::string listing = folder;
    for (const auto& [name, size, year] :
         {std::tuple("d", 1, 2002), {"a", 2, 2003}, {"c", 1, 2002}, {"b", 3, 2001}})
        listing += lib_string("<response><href>/%s</href><propstat><prop><getcontentlength>%i"
                              "</getcontentlength><creationdate>%i-01-01T00:00:00Z</creationdate>"
                              "</prop></propstat></response>",
                              name, size, year);
    file_user user;
    user.partner = dav->create_directory(user, 0, "DIRECTORY", false);
    constexpr const char* sorted[] = {"abcd", "abcd", "bcda", "bcda",
                                      "dcba", "bacd", "acdb", "abcd"};
    for (uint32_t order = 0; order < std::size(sorted); ++order) {
        user.send(file_event_opendir{"http://a.example:81/", order});
        serve(answer(folder));
        played.reset();
        user.send(file_event_readdir{});
        serve(answer(listing));
        played.reset();
        std::string names;
        while (const text& name = user.last<file_event_readdir_result>().name) {
            names += name.view();
            user.send(file_event_readdir{});
        }
        EXPECT_EQ(names, sorted[order]) << order;
        user.send(file_event_closedir{});
    }
}

TEST_F(webdav_drive, extracts_the_range_if_the_server_supports_none) {
    const auto dav = start_module<file_provider>("webdav", "DAV", "0 - -");
    const std::string whole = "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n12345";
    file_user user;
    user.partner = dav->create_file(user, 0, "FILE", false);
    user.send(file_event_open{"http://a.example:81/f"});
    serve(whole);
    for (const std::string part : {"12", "34", "5"}) {
        user.send(file_event_read{2});
        serve(whole);
        EXPECT_EQ(user.last<file_event_read_result>().data.str(), part);
        EXPECT_EQ(user.last<file_event_read_result>().eof, part == "5");
    }
}

TEST_F(webdav_drive, closes_a_file_after_a_lost_connection) {
    using namespace std::string_literals;
    const auto dav = start_module<file_provider>("webdav", "DAV", "0 - -");
    file_user user;
    user.partner = dav->create_file(user, 0, "FILE", false);
    for (const char* cut :
         {"", "HTTP/1.1 503 Busy\r\n\r\n", "HTTP/1.1 206 OK\r\nContent-Length: 5\r\n\r\n12",
          "HTTP/1.1 206 OK\r\nTransfer-Encoding: chunked\r\n\r\n1\r\nx\r\n"}) {
        user.send(file_event_open{"http://a.example:81/f"});
        serve(ok_empty);
        user.forget();
        user.send(file_event_read{5});
        serve(cut);
        played.reset();
        ASSERT_EQ(user.events.size(), 1u) << cut;
        EXPECT_EQ(user.last<file_event_close>().reason, file_close_reason::disk_removed);
    }

    const std::string folder =
        "<m><response><propstat><prop><resourcetype><collection/></resourcetype></prop></propstat>"
        "</response></m>";
    const std::string header =
        lib_string("HTTP/1.1 207 OK\r\nContent-Length: %u\r\n\r\n", folder.size());
    user.partner = dav->create_directory(user, 0, "DIRECTORY", false);
    for (const std::string& cut : {""s, "HTTP/1.1 503 Busy\r\n\r\n"s, header + "<m>"}) {
        user.send(file_event_opendir{"http://a.example:81/"});
        serve(header + folder);
        played.reset();
        user.forget();
        user.send(file_event_readdir{});
        serve(cut);
        played.reset();
        ASSERT_EQ(user.events.size(), 1u) << cut;
        EXPECT_EQ(user.last<file_event_closedir>().reason, file_close_reason::disk_removed);
    }
}

TEST_F(webdav_drive, closes_the_connection_instead_of_reading_a_long_error_page) {
    const auto dav = start_module<file_provider>("webdav", "DAV", "0 - -");
    file_user user;
    user.partner = dav.get();
    user.send(file_event_delete{"http://a.example:81/f"});
    serve("HTTP/1.1 404 No\r\nContent-Length: 9000\r\n\r\n" + std::string(9000, 'x'));
    EXPECT_EQ(user.last<file_event_delete_result>().result, file_result::not_found);
    played.close();
    serial_queue_run();
    EXPECT_FALSE(played.connected()); // the server has said "Connection: close"
}

TEST_F(webdav_drive, reports_a_put_that_is_refused_after_the_last_write) {
    const auto dav = start_module<file_provider>("webdav", "DAV", "0 - -");
    file_user user;
    user.partner = dav->create_file(user, 0, "FILE", false);
    for (const uint32_t announced : {0, 1}) {
        for (const int status : {507, 201}) {
            user.send(file_event_open{"http://a.example:81/f",
                                      file_flag::write | file_flag::truncate, announced});
            serve("HTTP/1.1 405 No\r\n\r\n");
            played.reset();
            user.forget();
            user.send(file_event_write{packet("x")});
            if (!announced)
                user.send(file_event_close{});
            serve(lib_string("HTTP/1.1 %i So\r\n\r\n", status));
            if (announced)
                user.send(file_event_close{});
            EXPECT_EQ(user.last<file_event_close>().reason,
                      status == 201 ? file_close_reason::user : file_close_reason::disk_removed);
            played.reset();
        }
    }
}

} // namespace
} // namespace tarv_os::web_test
