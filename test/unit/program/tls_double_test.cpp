#include "common/protocol/tls/certificate_manager.h"

#include "common/os/debug.h"
#include "common/os/module.h"
#include "test/unit/protocol/tls/rsa_key.h"
#include "test/unit/script_run.h"

using namespace tarv_os;

namespace {

// Plays code under test that presents a chain of two certificates, or requests its own certificate.
class certificate_user final : public tested_module {
public:
    using tested_module::tested_module;

    bool cmd(arguments words) override {
        const std::string_view what = words[0];
        auto& certificates = *modman::find_interface<certificate_manager>("CERTS");
        const certificate_chain chain{{packet("\1"), packet("\2")}};
        if (what == "info")
            show_info(certificates, chain);
        else if (what == "validate")
            debug::printf("result=%u", certificates.validate(chain, x509_check::strict));
        else if (what == "domain")
            show_domain(certificates);
        return true;
    }

private:
    static void show_info(certificate_manager& certificates, const certificate_chain& chain) {
        certificate_info info;
        const bool usable = certificates.get_certificate_info(chain, info);
        debug::printf("usable=%u cn=%s key=%u dns=%s+%s", usable, info.common_name,
                      info.key.der().length(), info.dns_names.str(), info.dns_names.next()->str());
    }
    static void show_domain(certificate_manager& certificates) {
        const size_t chain = certificates.get_domain_cert("example.org").size();
        const rsa_private_key key = certificates.get_domain_key("example.org");
        debug::printf("%u+%u", chain, key.der().length());
    }
};
module_of<certificate_user> certificate_user_kind("test_certificate_user");

std::string use(const std::string& what, const std::string& answer) {
    return start("test_certificate_manager CERTS") + start("test_certificate_user USER") +
           "<exe obj='modman'><cmd cmdline='USER " + what + "'/></exe>" + answer;
}

std::string chk(const std::string& object, const std::string& what) {
    return "<chk obj='" + object + "'>" + what + "</chk>";
}

std::string dtls_step(const std::string& what) {
    return "<exe obj='test_dtls'>" + what + "</exe>";
}

} // namespace

TEST(tls_doubles, report_what_they_received_and_what_differs) {
    const std::string two = "<certificate>01</certificate><certificate>02</certificate>";
    const std::string key = "<key>" + hex(rsa_key_der) + "</key>";
    const std::string stopped = chk("test_dtls", "<timer_stop/>");
    const std::string certificate = start("test_certificate_manager CERTS") +
                                    dtls_step("<initialize certificate_manager='CERTS'/>") +
                                    stopped +
                                    chk("CERTS", "<get_device_cert>" + two + "</get_device_cert>");
    std::string client_random;
    for (int i = 0; i < 7; ++i)
        client_random += chk("kernel", "<get_random ret='1'/>");
    expect_runs({
        {use("info", chk("CERTS", "<get_certificate_info cn='us' ret='true'>" + two + "<privkey>" +
                                      hex(rsa_key_der) +
                                      "</privkey>"
                                      "<dns>6161</dns><dns>62</dns></get_certificate_info>")),
         "", "usable=1 cn=us key=140 dns=aa+b"},
        {use("info", ""), "wrong chk", "<chk obj=\"CERTS\"><get_certificate_info/></chk>"},
        {use("info", chk("CERTS", "<get_certificate_info/>")), "no certificate given",
         "came: <certificate>01</certificate><certificate>02</certificate>"},
        {use("info", chk("CERTS", "<get_certificate_info><certificate>02</certificate>"
                                  "</get_certificate_info>")),
         "certificate does not match", ""},
        {use("info", chk("CERTS", "<get_certificate_info cn=''>" + two +
                                      "<key>00</key></get_certificate_info>")),
         "no valid key given", ""},
        {use("validate", chk("CERTS", "<validate ret='X509_UNKNOWN_CA'>" + two + "</validate>")),
         "", "result=1"},
        {use("validate", chk("CERTS", "<validate/>")), "certificate chains have a different length",
         "came: <certificate>01</certificate><certificate>02</certificate>"},
        {use("domain",
             chk("CERTS", "<get_domain_cert domain='example.org'>" + two + "</get_domain_cert>") +
                 chk("CERTS", "<get_domain_key domain='example.org'>" + key + "</get_domain_key>")),
         "", "2+607"},
        {use("domain", chk("CERTS", "<get_domain_cert domain='example.com'/>")), "domain mismatch",
         R"(came: domain="example.org")"},

        {dtls_step("<initialize/>") + stopped + chk("test_dtls", "<initialized/>"), "",
         "Initialized DISABLED"},
        {dtls_step("<initialize/>"), "wrong chk", "<chk obj=\"test_dtls\"><timer_stop/></chk>"},
        {certificate + chk("test_dtls", "<initialized fingerprint='4bf5122f'/>"), "", ""},
        {certificate + chk("test_dtls", "<initialized fingerprint='4bf5122e'/>"),
         "fingerprint mismatch",
         "4bf5122f344554c53bde2ebb8cd2b7e3d1600ad631c385a5d7cce23c7785459a"},
        {dtls_step("<recv ret='true'><data data='x'/></recv>"), "unexpected return value", ""},
        {start("tls_provider TLS") + dtls_step("<connect server='true' no-cookie='true'/>") +
             stopped + chk("test_dtls", "<timer_start/>") + dtls_step("<timeout/>") + stopped +
             chk("test_dtls", "<connection_closed/>"),
         "error value mismatch", "came: error=\"1\""},
        {start("tls_provider TLS") + dtls_step("<connect/>") + stopped +
             chk("test_dtls", "<get_session/>") + client_random + chk("test_dtls", "<send/>"),
         "data mismatch", "<send><data type=\"hex\">16feff"},

        {"<exe obj='test_dtls_buffer'><put_fragment type='1'><data data='x'/></put_fragment></exe>",
         "&lt;put_fragment type=&quot;...&quot; length=&quot;...&quot; offset=&quot;...&quot; "
         "complete=&quot;...&quot;&gt;&lt;data/&gt;&lt;/put_fragment&gt;",
         ""},
        {"<exe obj='test_dtls_buffer'><get_message type='1'/></exe>", "type mismatch", "Buffer"},
        {"<exe obj='test_dtls_buffer'><get_message><data/></get_message></exe>", "", ""},
        {"<exe obj='test_dtls_buffer'><get_message><data data='x'/></get_message></exe>",
         "compare failed", "Buffer type=0 length=0 complete=false"},
    });
}
