// Settings of the web server that change while it runs.
#include "test/unit/protocol/http/web_rig.h"
#include "test/unit/rig/changed_settings.h"

namespace tarv_os::web_test {
namespace {

struct web_server_with : web_rig {
    static inline const settings_options options{
        {"/no-basic", "/force-https", "/protect-all", "/port 8080", "/https-port 8443", "/tftp",
         "/filter-addr 198.51.100.0 /filter-mask 255.255.255.0", "/filter 192.0.2.0,255.255.255.0",
         "/cf_public /DRIVE/CF0/pub/,r", "/cf_public /DRIVE/CF0/pub/,rw:/DRIVE/CF0/secret.txt,r"}};

    explicit web_server_with(const settings_lines& lines) {
        drive->folders.insert("/pub");
        drive->files = {{"/secret.txt", "hidden"}, {"/pub/a", "open"}};
        vars.create_text("HTTP0", "HTTP-PORT", -1, "80"); // a start stores only other ports
        vars.create_text("HTTP0", "HTTPS-PORT", -1, "443");
        start_server(services + lines[0]);
    }

    bool change(const settings_lines& lines) {
        std::string words = "HTTP0 0 " + services + lines[0];
        return server->configure(lib_tokenize(words.data(), 100).words);
    }

    std::string look() {
        event_recorder<> admin;
        admin.partner = server.get();
        admin.send(module_event_cmd{packet("xml-info")});
        std::string seen = admin.last<module_event_cmd_result>().data.str();
        for (const char* name : {"HTTP-PORT", "HTTPS-PORT"})
            seen += lib_string("\n%s: %s", name, vars.value("HTTP0", name));
        for (const uint16_t port : {80, 8080, 443, 8443}) {
            for (const std::string& asked :
                 {request("GET /", ""), request("GET /home.htm", ""), request("GET /do.xml"),
                  request("GET /DRIVE/CF0/pub/a", ""), request("GET /DRIVE/CF0/secret.txt", ""),
                  request("PUT /DRIVE/CF0/pub/b", "", "x")}) {
                seen += lib_string("\n%u: ", port);
                if (connect(port)) {
                    peer->write(asked);
                    seen += peer->read();
                }
            }
        }
        return seen;
    }

private:
    const httpfile files[2] = {
        {"home.htm", httpfile_type::static_file, httpfile_flag::is_public, "Home"},
        {"do.xml", httpfile_type::mod_cmd, 0, "show"}};
    const std::string services = "NET - NET CMD";
};

TEST(web_settings, hold_at_once_or_ask_for_a_restart) {
    expect_changes_hold<web_server_with>(100);
}

} // namespace
} // namespace tarv_os::web_test
