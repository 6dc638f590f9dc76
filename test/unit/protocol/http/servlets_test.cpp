// Pages that run commands or fill templates, and posted forms and files.
#include "common/protocol/http/localised_text.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/http/web_rig.h"

#include <gtest/gtest.h>

namespace tarv_os::web_test {
namespace {

const std::string xml_head = "<?xml version=\"1.0\" encoding=\"utf-8\"?>";
const std::string is_form = anna + "Content-Type: multipart/form-data; boundary=\"XY\"\r\n";

std::string form_field(const char* name, const std::string& value) {
    return lib_string("--XY\r\nContent-Disposition: form-data; name=\"%s\"\r\n\r\n%s\r\n", name,
                      value);
}

std::string form_file(const std::string& content) {
    return "--XY\r\nContent-Disposition: form-data; name=\"f\"; filename=\"a b.bin\"\r\n"
           "Content-Type: text/plain\r\n\r\n" +
           content + "\r\n--XY--\r\n";
}

// Returns the form with another end: with a further part, or without the last line end.
std::string form_file(const std::string& content, const std::string& end) {
    const std::string form = form_file(content);
    return form.substr(0, form.rfind("--XY--")) + end;
}

struct servlets : testing::Test, web_rig {
    // The output of commands comes in pieces, the first of which is empty.
    servlets() {
        commands->output_of = [this](const std::string& command) {
            const std::string word = command.substr(0, command.find_first_of(" ?"));
            const std::string output = outputs.contains(word) ? outputs[word] : "[" + word + "]";
            const size_t half = output.size() / 2;
            return std::vector<std::string>{"", output.substr(0, half), output.substr(half)};
        };
    }
    std::string commands_run() {
        std::string all;
        for (const std::string& each : std::exchange(commands->commands, {}))
            all += each + "|";
        return all;
    }

    std::map<std::string, std::string> outputs{
        {"quiet", ""}, {"ok", "ok\r\n"}, {"upload", "ok\r\n"}};
};

struct page_case {
    httpfile_type type;
    std::string content, query, commands, page;
    uint16_t flags = 0;
    int status = 200;
};

TEST_F(servlets, create_pages) {
    using enum httpfile_type;
    const localised_string yes("yes", {"Yes", "Ja"});
    this->vars.create_text("SITE/NAME", nullptr, -1, "Lab");
    outputs["rows"] = "GW1 a<b x x 1:2:3\nEP b%20c x x 4\r\nETH0 x 12345678P";
    outputs["ports"] = "ETH1:up";
    outputs["p.htm"] = "error 5";
    const std::string entities = "<a l='$lang;'><!ENTITY yes \"?\"><!ENTITY no \"?\">$lang;]>"
                                 "<!ENTITY yes \"?\">";
    const std::string sheet = "<?xml-stylesheet type=\"text/xsl\" href=\"s.xsl\"?>\n";
    const page_case cases[] = {
        {cmd, "#title\r\n-one\r\n\r\nquiet\r\ntwo\r\n#end", "", "one|quiet|two|",
         "#title\r\n##one\r\n[one][two]#end\r\n"},
        {cmd, "quiet", "", "quiet|", ""},
        {cmd, "quiet", "", "quiet|", "", httpfile_flag::needs_output, 503},
        {cmd1, "one\r\ntwo\r\n", "", "one|two|", "[one][two]"},
        {xml, "<!--find %s %n\r\n-->", "?name=a%26b", "find a&#38;b %n|", xml_head + "[find]"},
        {xml, "<!--find %s\r\n-->", "", "find SITE|", xml_head + "[find]"},
        {xml, "<!--xmldir_directory\r\n-->", "?name=n&dir=d&lastname=l",
         "xmldir_directory 192.0.2.9 n d l *|", xml_head + "[xmldir_directory]"},
        {forward, "", "?a=1&b", "p.htm?a=1&b=|", "error ", 0, 500},
        {table, "<!--rows\r\n-->%<%S;%s%0=%1G/%4/%2L%>%%", "", "rows|",
         "GW1=/1:2/Gateway;EP=b c/4/Gateway;ETH0=//PBX%"},
        {table, "<!--rows\r\n-->%<%1%>", "", "rows|", "a&lt;bb cx"},
        {table, "<!--ports\r\n-->%<%Eleft out%s%0;%>", "", "ports|",
         "<td> <a href=\"!mod+cmd+ETH1 stats\" target=\"_blank\">Statistics</a><br>"
         " <a href=\"!mod+cmd+DHCP1 info\" target=\"_blank\">DHCP-info</a><br>"
         " <a href=\"!mod+cmd+DHCP1 leases\" target=\"_blank\">DHCP-leases</a><br>ETH1;"},
        {xml, "<!--xmldir_menu\r\n-->", "?name=a%20b", "xmldir_menu 192.0.2.9 a%20b|",
         xml_head + "[xmldir_menu]"},
        {httpfile_type::vars, "%(SITE/NAME)%(none) %N %n %b %p 5%%%", "", "",
         "Lab P-SHORT-S-SHORT box.example boot.bin PRODUCT 5%"},
        {localise, "$$yes; $no; $lang; $yes", "?lang=de", "", "$Ja $no; de $yes"},
        {localise, "$yes;$lang;", "?lang=<", "", "Yes&lt;"},
        {localise_entity, entities, "?lang=de", "",
         "<a l='de'><!ENTITY yes \"Ja\"><!ENTITY no \"?\">$lang;]><!ENTITY yes \"?\">"},
        {mod_cmd, "show", "?cmd=x&xsl=s.xsl", "show /cmd x /xsl s.xsl /userid anna|",
         xml_head + "\n" + sheet + "[show]"},
        {mod_cmd, "show", "?cmd=x&xsl=*", "mod cmd SITE x /cmd x /xsl * /userid anna|", "[mod]",
         httpfile_flag::no_domain | httpfile_flag::cmd_from_query},
    };
    for (const page_case& c : cases) {
        const httpfile file("p.htm", c.type, c.flags, c.content);
        const std::string answer = ask(request("GET /SITE/p.htm" + c.query));
        EXPECT_EQ(status_of(answer), c.status) << c.content;
        EXPECT_EQ(body_of(answer), c.page) << c.content;
        EXPECT_EQ(commands_run(), c.commands) << c.content;
    }
    EXPECT_EQ(body_of(ask(request("GET /!one+a%2Fb"))), "[one]");
    EXPECT_EQ(commands_run(), "one a/b|");
}

TEST_F(servlets, accept_forms_split_at_any_byte) {
    using enum httpfile_type;
    outputs["wrong"] = "FAILED\r\n";
    const std::string boot = "0123456789abcdef14125500 code";
    const std::string end = "--XY--\r\n";
    const std::string report = "<HTML><BODY><P>Config upload";
    const std::string long_text(20000, 'x');
    const struct {
        httpfile_type type;
        std::string query, body, commands, page, uploaded;
        int status = 200;
    } cases[] = {
        {post_mod, "",
         form_field("a", "1 2\r\n3") + form_field("userid", "x") + form_file("x\r\n--"),
         "mod post SITE sub /a 1+2 /f a+b.bin\nx\r\n--|", "[mod]"},
        {post_mod, "?maxsize=0&xsl=*", form_file("x"), "",
         xml_head + "<info error='File too large'/>", "", 500},
        {cfgform, "", form_field("a", "no") + form_field("cmd", "one\r\n\r\ntwo") + end, "one|two|",
         "stored command"},
        {cfgform, "", form_field("a", "no") + end, "", "stored command"},
        {bmc, "", form_file(boot), "upload mod SIF2|", "stored command", boot},
        {bmc, "", form_file(boot, form_field("go", "Send") + end), "upload mod SIF2|",
         "stored command", boot},
        {bmc, "", form_file(boot, "--XY--"), "upload mod SIF2|", "stored command", boot},
        {bmc, "", form_file("14125500"), "", "<HTML><HEAD><TITLE>Upload failed"},
        {bmc, "", form_field("a", "1") + end, "", "<HTML><HEAD><TITLE>Upload failed"},
        {cmdcfg, "?raw", form_file("\xef\xbb\xbfok 1\r\n\r\nok 2"), "ok 1|ok 2|", "stored command"},
        {cmdcfg, "", form_file("ok\nnew\n"), "ok|new|config write|",
         report + "<BR>Skipped 2 of 2 lines:<BR>2,4<P>Config upload completed"},
        {cmdcfg, "", form_file("ok\nnew"), "ok|new|config write|",
         report + "<BR>Skipped 2 of 2 lines:<BR>2,3<P>Config upload completed"},
        {cmdcfg, "", form_file("ok\n" + std::string(32, 'x') + " y\nok"), "ok|",
         report + "<BR>Error: Missing space (line 2)<P>Config upload terminated"},
        {cmdcfg, "", form_file("wrong\nok"), "wrong|", "<HTML>\n<BODY style"},
        {cmdcfg, "", form_file(""), "", report + "<BR>Error: No file<P>"},
        {soap, "?cn=a", form_file("<x/>"), "stored commanda <x/>|", "[stored]"},
        {soap, "", form_file(long_text), "stored command " + long_text + "|", "[stored]"},
        {post_file, "?dest=d", form_field("a", "1") + form_file(numbered_bytes(3000)),
         "upload mod SITE/sub d /dest d|stored command /dest d /filename /f a+b.bin|", "[stored]",
         numbered_bytes(3000)},
        {post_file, "", form_file(numbered_bytes(3000), form_field("go", long_text) + end),
         "upload mod SITE/sub|stored command /filename /f a+b.bin|", "[stored]",
         numbered_bytes(3000)},
        {post_file, "", form_field("a", "1") + end, "upload mod SITE/sub|",
         "<info status='error' name='File' cause='No file'/>", "", 500},
    };
    for (const auto& [piece, chunked] :
         {std::pair(1, false), {7, false}, {1460, false}, {7, true}}) {
        net.largest_piece = piece;
        for (const auto& c : cases) {
            const httpfile file("p.htm", c.type, 0, "stored command");
            const std::string line = "POST /SITE/sub/p.htm" + c.query;
            const std::string answer =
                ask(chunked ? request(line, is_form + "Transfer-Encoding: chunked\r\n") +
                                  lib_string("%x\r\n%s\r\n0\r\n\r\n", c.body.size(), c.body)
                            : request(line, is_form, c.body));
            EXPECT_EQ(status_of(answer), c.status) << c.body;
            EXPECT_EQ(body_of(answer).substr(0, c.page.size()), c.page) << c.body;
            EXPECT_EQ(commands_run(), c.commands) << c.body;
            EXPECT_EQ(std::exchange(commands->uploaded, ""), c.uploaded);
            // The answer may come before the end of a chunked body, which then ends the connection.
            EXPECT_TRUE(chunked || peer->connected());
        }
    }
}

TEST_F(servlets, report_a_failed_upload) {
    const httpfile file("up.htm", httpfile_type::post_file, 0, "done");
    const std::string upload =
        request("POST /SITE/up.htm", is_form, form_file(numbered_bytes(20000)));
    commands->upload_result = packet("disk full");
    for (const bool early : {false, true}) {
        commands->upload_result_comes_early = early;
        ask(upload.substr(0, 9000));
        EXPECT_EQ(body_of(ask(upload.substr(9000))), "disk full");
    }

    outputs["upload"] = "busy";
    const std::string answer = ask(upload);
    EXPECT_EQ(status_of(answer), 500);
    EXPECT_EQ(body_of(answer),
              "<info status='error' name='File' cause='Busy with another upload, try later'/>");

    outputs["upload"] = "ok\r\n";
    ask(upload.substr(0, 9000));
    peer->close();
    EXPECT_FALSE(commands->upload_complete);
    EXPECT_EQ(living({"servlet_post_file", "http_request"}), "");
}

TEST_F(servlets, accept_uploads_as_fast_as_they_are_stored) {
    start_server("NET - - CMD /http-trace");
    const httpfile file("up.htm", httpfile_type::post_file, 0, "done");
    const std::string content = numbered_bytes(400000);
    drive->ticks_to_write = commands->ticks_to_upload = 10;
    for (const std::string& upload : {request("PUT /DRIVE/CF0/a", anna, content),
                                      request("POST /up.htm", is_form, form_file(content))}) {
        kernel.debug.clear();
        EXPECT_EQ(ask(upload), "");
        EXPECT_LT(body_pieces(kernel.debug).size(), 25u); // the upload arrives in 49 pieces
        run_for(200);
        EXPECT_EQ(status_of(peer->read()) / 100, 2);
    }
    EXPECT_TRUE(drive->files["/a"] == content && commands->uploaded == content);
}

TEST_F(servlets, trace_the_arrival_of_a_file) {
    start_server("NET - - CMD /http-trace");
    const httpfile file("up.htm", httpfile_type::post_file, 0, "done");
    ask(request("POST /up.htm", is_form, form_file("abc")));
    std::string_view trace = kernel.debug;
    for (const char* step :
         {"Boundary=XY", "recv_data_len=", "post_content_cnt=", "argv=form-data;",
          "argv=filename=", "post_part", "postheader: fl=3 cl=", "file: fl=3 fc="}) {
        const size_t at = trace.find(step);
        ASSERT_NE(at, trace.npos) << step << " isn't in its place:\n" << kernel.debug;
        trace.remove_prefix(at);
    }
}

TEST_F(servlets, limit_the_size_of_forms) {
    start_server("NET - - CMD /http-trace");
    const std::tuple<httpfile_type, int, uint32_t> cases[] = {
        {httpfile_type::soap, 200, 30000},
        {httpfile_type::cfgform, 400, 600000},
        {httpfile_type::post_mod, 500, 600000}};
    for (const auto& [type, status, most] : cases) {
        const httpfile file("p.htm", type, 0);
        kernel.debug.clear();
        const std::string answer =
            ask(request("POST /SITE/p.htm", is_form + "Transfer-Encoding: chunked\r\n") +
                lib_string("%x\r\n", 1000000) + std::string(1000000, 'x') + "\r\n0\r\n\r\n");
        EXPECT_EQ(status_of(answer), status);
        EXPECT_LT(std::ranges::max(body_pieces(kernel.debug)), most);
        EXPECT_HAS(kernel.debug, "Boundary=XY");
        EXPECT_HAS(kernel.debug, "HTTP:chunked post");
    }
}

TEST_F(servlets, run_a_posted_command_completely_or_not_at_all) {
    const httpfile file("p.htm", httpfile_type::mod_cmd, 0, "show");
    const std::string fits(8100, 'x');
    EXPECT_EQ(status_of(ask(request("POST /SITE/p.htm", anna, "a=" + fits + "&b=1"))), 200);
    EXPECT_EQ(commands_run(), "show /a " + fits + " /b 1 /userid anna|");
    for (const size_t size : {8200, 30000}) {
        const std::string body = "a=" + std::string(size, 'x') + "&b=1";
        EXPECT_EQ(status_of(ask(request("POST /SITE/p.htm", anna, body))), 400);
        EXPECT_EQ(commands_run(), "");
    }
}

TEST_F(servlets, pass_soap_to_the_internal_endpoint) {
    const httpfile file("a.soap", httpfile_type::soap, 0);
    const auto endpoint = start_module<module_entity>("dummysig", "SIG", "0 soap");
    commands->output_of = {};
    commands->admin_password = "pw";
    const auto call = [&](const std::string& method) {
        return ask(request("POST /SIG/a.soap", basic("admin:pw"),
                           "<s:Envelope><s:Body>" + method + "</s:Body></s:Envelope>"));
    };
    EXPECT_HAS(call("<Initialize/>"), "<return>1</return>");
    EXPECT_EQ(call("<Poll><session>1</session></Poll>"), "");
    run_for(3000);
    EXPECT_HAS(peer->read(), "PollResponse");

    EXPECT_EQ(call("<Poll><session>1</session></Poll>"), "");
    peer->reset();
    EXPECT_EQ(living({"http_request", "servlet_soap", "soap_http_session"}), "");
}

} // namespace
} // namespace tarv_os::web_test
