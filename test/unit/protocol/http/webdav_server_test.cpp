#include "test/unit/expect_has.h"
#include "test/unit/protocol/http/web_rig.h"

#include <gtest/gtest.h>

namespace tarv_os::web_test {
namespace {

struct webdav_server : testing::Test, web_rig {
    webdav_server() {
        drive->folders.insert("/d");
        drive->files = {{"/a", "content"}, {"/d/b & <c>.png", "picture"}};
    }
    ~webdav_server() override {
        peer.reset();
        run_for(300);
        EXPECT_EQ(drive->handle_count(), 0u);
        EXPECT_EQ(living({"webdav_backend", "servlet_webdav"}), "");
    }

    std::string dav(const char* method, const std::string& path, const std::string& fields = "",
                    const std::string& body = "") {
        return ask(request(lib_string("%s /DRIVE/CF0%s", method, path), anna + fields, body));
    }
    std::string
    lock(const char* path, const char* owner, const char* scope = "exclusive",
         const std::string& fields = "") { // returns the lock token, or the status on failure
        const std::string answer =
            dav("LOCK", path, fields,
                lib_string("<D:lockinfo><D:lockscope><D:%s/></D:lockscope><D:owner>%s</D:owner>"
                           "</D:lockinfo>",
                           scope, owner));
        constexpr std::string_view field = "\r\nLock-Token: <";
        const size_t token = answer.find(field);
        return token == answer.npos ? answer.substr(9, 3) : answer.substr(token + field.size(), 52);
    }
    static std::string to(const char* path) {
        return lib_string("Destination: http://box.example/DRIVE/CF0%s\r\n", path);
    }
};

TEST_F(webdav_server, answers_each_method) {
    const struct {
        const char* method;
        std::string path, fields;
        int status;
        std::string has;
    } cases[] = {
        {"GET", "/a", "", 200,
         "Accept-Ranges: bytes\r\nContent-Type: application/octet-stream\r\n"
         "Content-Length: 7\r\n\r\ncontent"},
        {"GET", "/a", "Range: bytes=0-\r\n", 206, "Content-Range: bytes 0-6/7\r\n\r\ncontent"},
        {"GET", "/a", "Range: bytes=-3\r\n", 206, "Content-Range: bytes 4-6/7\r\n\r\nent"},
        {"GET", "/a", "Range: bytes=7-\r\n", 416, "Content-Range: */7"},
        {"GET", "/none", "", 404},
        {"GET", "X/a", "", 404},
        {"HEAD", "//d/b%20&%20%3Cc%3E.png", "", 200, "image/png\r\nContent-Length: 7\r\n\r\n"},
        {"GET", "/d", "", 200, "\"/DRIVE/CF0/d/b%20%26%20%3Cc%3E.png\">b &amp; &lt;c&gt;.png</a>"},
        {"GET", "/d?gallery", "", 200, "<img class='gallery-item'"},
        {"PROPFIND", "/d", "Depth: 1\r\n", 207,
         "<DAV:href>/DRIVE/CF0/d/b%20%26%20%3Cc%3E.png</DAV:href>"},
        // The Depth of the last request still applies.
        {"PROPFIND", "/d", "", 207, "<DAV:href>/DRIVE/CF0/d/b"},
        {"PROPFIND", "/a", "", 207,
         "<DAV:getcontentlength>7</DAV:getcontentlength><DAV:creationdate>2001-09-09T01:46:40Z"
         "</DAV:creationdate><DAV:getlastmodified>Sun, 09 Sep 2001 01:46:40 GMT"},
        {"PROPFIND", "/d", "Depth: infinity\r\n", 500},
        {"PROPPATCH", "/none", "", 404},
        {"POST", "/a", "", 500},
        {"MKCOL", "/e", "", 201, "Location: http://box.example/e\r\n"},
        {"MKCOL", "/e", "", 406},
        {"MKCOL", "/x/y", "", 409},
        {"COPY", "/a", to("/e/a") + "Overwrite: T\r\n", 201},
        {"COPY", "/a", to("/e/a"), 201},
        {"COPY", "/a", to("/e/a") + "Overwrite: F\r\n", 500, "ALREADY EXIST"},
        {"COPY", "/a", "", 400},
        {"COPY", "/a", "Destination: http://other.example/DRIVE/CF0/b\r\n", 502},
        {"MOVE", "/e/a", to("/e/A"), 201},
        {"MOVE", "/e/A", to("/moved"), 201, "Location: http://box.example/DRIVE/CF0/e/A\r\n"},
        {"MOVE", "/e", to("/folder"), 201},
        {"MOVE", "/folder", to("/e"), 201},
        {"DELETE", "/e", "", 204},
        {"DELETE", "/e", "", 404},
        {"PUT", "/empty", "", 201},
        {"PUT", "/x/y", "", 500, "NOT FOUND"},
    };
    for (const auto& c : cases) {
        const std::string answer = dav(c.method, c.path, c.fields);
        EXPECT_EQ(status_of(answer), c.status) << c.method << c.path;
        EXPECT_HAS(answer, c.has);
    }
    EXPECT_EQ(drive->files, (std::map<std::string, std::string>{{"/a", "content"},
                                                                {"/d/b & <c>.png", "picture"},
                                                                {"/empty", ""},
                                                                {"/moved", "content"}}));
    EXPECT_HAS(ask(request("GET /drive")), "<a href=\"/drive/CF0/\">CF0</a>");
    EXPECT_HAS(ask(request("PROPFIND /", anna + "Depth: 1\r\n")), ">/DRIVE<");
    EXPECT_EQ(body_of(dav("PROPFIND", "/d", "Depth: 0\r\n",
                          "<propfind><prop><resourcetype/></prop></propfind>")),
              "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n<DAV:multistatus xmlns:DAV=\"DAV:\">"
              "<DAV:response><DAV:href>/DRIVE/CF0/d/</DAV:href><DAV:propstat><DAV:status>"
              "HTTP/1.1 200 OK</DAV:status><DAV:prop><DAV:resourcetype><DAV:collection/>"
              "</DAV:resourcetype></DAV:prop></DAV:propstat></DAV:response></DAV:multistatus>");
}

TEST_F(webdav_server, reaches_the_drive_of_another_server_by_its_address) {
    const auto far = memory_files::start("WEBDAV0");
    const std::string root = "http://192.0.2.1/webdav";
    far->folders = {root};
    far->files = {{root + "/a", "far away"}};
    EXPECT_EQ(body_of(ask(request("GET /DRIVE/webdav0/a"))), "far away");
    EXPECT_EQ(status_of(ask(request("COPY /DRIVE/WEBDAV0/a",
                                    anna + "Destination: http://box.example/DRIVE/WEBDAV0/b\r\n"))),
              201);
    EXPECT_EQ(far->files[root + "/b"], "far away");
    EXPECT_HAS(ask(request("GET /DRIVE/WEBDAV0")), "\"/DRIVE/WEBDAV0/b\">b</a>");
    peer.reset();
    run_for(300);
    EXPECT_EQ(far->handle_count(), 0u);
}

TEST_F(webdav_server, requests_folders_in_the_order_of_the_device) {
    dav("GET", "/d");
    EXPECT_EQ(drive->order, 0u);
    vars.create_text("WEBDAV", "SORT-ORDER", -1, "5");
    dav("GET", "/d");
    EXPECT_EQ(drive->order, 5u);
    dav("PROPFIND", "/d", "Depth: 1\r\n");
    EXPECT_EQ(drive->order, 5u);
}

TEST_F(webdav_server, opens_public_paths_for_the_configured_rights) {
    http_public_paths paths;
    paths.read("/DRIVE/pub,r:%2FDRIVE%2Fup/,w");
    for (const char* open : {"/drive/PUB", "/DRIVE/pub/", "/DRIVE/pub/a"})
        EXPECT_TRUE(paths.grants(open, path_right::read)) << open;
    for (const char* closed : {"/DRIVE", "/DRIVE/public", "/DRIVE/pub/x/a", "/DRIVE/pub/x\\a",
                               "/DRIVE/pub\\x/a", "/DRIVE/up/a"})
        EXPECT_FALSE(paths.grants(closed, path_right::read)) << closed;
    for (const char* open : {"/DRIVE/up", "/DRIVE/up/x/a"})
        EXPECT_TRUE(paths.grants(open, path_right::write)) << open;
}

TEST_F(webdav_server, keeps_a_file_open_for_the_next_range_of_the_same_client) {
    drive->files["/d/a"] = "another";
    EXPECT_EQ(body_of(dav("GET", "/a", "Range: bytes=0-1\r\n")), "co");
    EXPECT_EQ(body_of(dav("GET", "/a", "Range: bytes=2-3\r\n")), "nt");
    EXPECT_EQ(body_of(dav("GET", "/a", "Range: bytes=1-2\r\n")), "on");
    EXPECT_EQ(drive->asked.size(), 1u);
    EXPECT_EQ(body_of(dav("GET", "/d/a", "Range: bytes=3-4\r\n")), "th");
    EXPECT_EQ(status_of(dav("DELETE", "/a")), 500);
    run_for(100);
    EXPECT_EQ(status_of(dav("DELETE", "/a")), 204);
}

TEST_F(webdav_server, reports_a_file_that_is_not_stored) {
    const std::string put = request("PUT /DRIVE/CF0/n", anna, numbered_bytes(30000));
    drive->largest_file = 10000;
    EXPECT_TRUE(ask(put).starts_with("HTTP/1.1 500 OUT OF SPACE"));

    connect();
    EXPECT_EQ(ask(put.substr(0, 5000)), "");
    drive->eject();
    EXPECT_EQ(status_of(peer->read()), 500);
    EXPECT_FALSE(peer->connected());

    EXPECT_EQ(ask(put.substr(0, 5000)), "");
    run_for(100);
    memory_peer other(pc); // the upload has stalled, so another client may take over its file
    other.connect({box_addr, 80});
    other.write(request("DELETE /DRIVE/CF0/n"));
    EXPECT_EQ(status_of(other.read()), 204);
    EXPECT_EQ(status_of(peer->read()), 500);
}

TEST_F(webdav_server, locks) {
    const std::string token = lock("/a", "anna", "exclusive", "Timeout: Second-10\r\n");
    const std::string own = "If: <http://box.example/a> (<" + token + ">)\r\n";
    EXPECT_EQ(lock("/A", "bob", "shared"), "423");
    EXPECT_EQ(status_of(dav("PUT", "/%61", "", "x")), 423);
    EXPECT_EQ(status_of(dav("DELETE", "/a/")), 423);
    EXPECT_EQ(status_of(dav("MOVE", "/a", to("/b"))), 423);
    EXPECT_EQ(status_of(dav("COPY", "/d", to("/a"))), 423);
    EXPECT_EQ(status_of(dav("PUT", "/a", own, "x")), 201);
    EXPECT_HAS(dav("PROPFIND", "/a"), token);

    EXPECT_TRUE(dav("LOCK", "/a", "If: (<x>)\r\n").starts_with("HTTP/1.1 400 Unknown lock token"));
    EXPECT_EQ(status_of(dav("LOCK", "/a", "", "<other/>")), 500);
    run_for(400);
    EXPECT_HAS(dav("LOCK", "/a", own + "Timeout: Second-10\r\n"), "Second-10<");
    run_for(400);
    EXPECT_EQ(status_of(dav("DELETE", "/a")), 423);
    run_for(101);
    EXPECT_EQ(status_of(dav("DELETE", "/a")), 204);

    for (const char* method : {"MOVE", "DELETE"}) {
        const std::string mine = "If: (<" + lock("/b", "anna") + ">)\r\n";
        EXPECT_EQ(status_of(dav("PUT", "/b", mine, "x")), 201);
        EXPECT_LT(status_of(dav(method, "/b", mine + to("/c"))), 300);
        EXPECT_EQ(status_of(dav("PUT", "/b", "", "x")), 201) << method; // the lock has gone
    }

    const std::string first = lock("/s", "anna", "shared", "Timeout: Second-4100000000\r\n");
    const std::string second = lock("/s", "bob", "shared");
    EXPECT_EQ(lock("/s", "bob"), "423");
    EXPECT_EQ(status_of(dav("PUT", "/s", "If: (<" + first + ">)\r\n")), 201);
    dav("UNLOCK", "/s", "Lock-Token: <" + first + ">\r\n");
    EXPECT_EQ(status_of(dav("PUT", "/s", "If: (<" + first + ">)\r\n")), 423);
    EXPECT_NE(lock("/s", "bob"), second);
    EXPECT_TRUE(mem_client_count_is("webdav_lock", 1));
}

TEST_F(webdav_server, locks_are_deleted_with_their_folder) {
    dav("MKCOL", "/e");
    for (const char* path : {"/e/a", "/E/f/b", "/e.txt"})
        lock(path, "anna");
    EXPECT_EQ(status_of(dav("DELETE", "/e")), 204);
    EXPECT_TRUE(mem_client_count_is("webdav_lock", 1));
    EXPECT_EQ(status_of(dav("PUT", "/e.txt", "", "x")), 423);
}

TEST_F(webdav_server, limits_the_locks_of_unauthenticated_clients) {
    start_server("NET - - CMD /cf_public /DRIVE/CF0/pub/,rw:/DRIVE/CF0/d/,r");
    const std::string info = "<lockinfo/>";
    for (const char* method : {"LOCK", "UNLOCK"}) // read access doesn't allow locks
        EXPECT_EQ(status_of(ask(request(lib_string("%s /DRIVE/CF0/d/a", method), "", info))), 401);
    EXPECT_EQ(status_of(dav("LOCK", "/a", "", info)), 200);
    for (int i = 0; i < 300; ++i)
        EXPECT_EQ(status_of(ask(request(lib_string("LOCK /DRIVE/CF0/pub/%u", i), "", info))), 200);
    EXPECT_TRUE(mem_client_count_is("webdav_lock", 201));
    EXPECT_EQ(status_of(dav("DELETE", "/a")), 423);
    EXPECT_EQ(status_of(dav("DELETE", "/pub/299")), 423);
}

} // namespace
} // namespace tarv_os::web_test
