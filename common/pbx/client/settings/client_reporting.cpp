#include "common/pbx/client/settings/client_reporting.h"

#include "common/lib/crypto/cipher.h"
#include "common/lib/crypto/digest.h"
#include "common/lib/crypto/md5.h"
#include "common/lib/document/xml_body.h"
#include "common/os/modular.h"
#include "common/os/vars.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/pbx_user.h"

namespace tarv_os {

namespace {

// Label and realm must equal those of the reporting application.
constexpr const char* call_list_label = "call-list";
constexpr const char* reporting_realm = "reporting";

struct reporting_account {
    explicit reporting_account(pbx_api& pbx)
        : server(pbx.settings().reporting.server), user(pbx.settings().reporting.user) {
        if (server == reporting_server::off || user.empty() || !the_vars)
            return;
        if (const auto stored =
                the_vars->read(pbx.module().instance_name(), reporting_password_variable))
            password = stored->str();
    }
    bool is_complete() const { return !password.empty(); }

    const reporting_server server;
    const text user;
    std::string password;
};

std::string reporting_host(pbx_api& pbx, reporting_server server) {
    if (server != reporting_server::in_the_device &&
        server != reporting_server::in_the_device_by_tls)
        return std::string(pbx.settings().reporting.host);
    const auto address = the_vars ? the_vars->read("DHCP/LINUX/IP", nullptr) : std::nullopt;
    const ip_addr host = address ? str::to_ip(address->str()).address : ip_addr();
    return ip_addr_is_unspecified(host) ? "" : lib_string("%#a", host);
}

// A digest that the reporting application compares with its own.
std::array<uint8_t, sha1::size> reporting_proof(const reporting_account& account,
                                                const pbx_user& user,
                                                const std::string& challenge) {
    if (account.server == reporting_server::call_list)
        return digest_of<sha1>(lib_string("%s:%s:%s:%H:%s", call_list_label, account.user,
                                          account.password, user.record().guid, challenge));
    const auto secret =
        digest_of<md5>(lib_string("%s:%s:%s", account.user, reporting_realm, account.password));
    return digest_of<sha1>(lib_string("%H:%s:%s", secret, user.cn(), challenge));
}

void answer_reporting_challenge(pbx_client_session& session, const pbx_client_request& request) {
    const reporting_account account(session.pbx());
    const std::string& challenge = request["challenge"];
    xml_body_writer result(xml_declaration::none, "reporting-auth-result");
    result.root().attribute("challenge", challenge);
    if (account.is_complete()) {
        const auto proof = reporting_proof(account, session.user(), challenge);
        result.root().attribute("encrypted",
                                lib_string("%H", rc4(proof, session.notification_key())));
    }
    session.queue_notification(result.to_packet());
}

const pbx_client_method reporting_methods[] = {
    {"reporting-auth-request", "challenge", answer_reporting_challenge},
};

} // namespace

void report_reporting(pbx_client_session& session) {
    const reporting_account account(session.pbx());
    const std::string host =
        account.is_complete() ? reporting_host(session.pbx(), account.server) : "";
    if (host.empty())
        return;
    const bool is_call_list = account.server == reporting_server::call_list;
    const char* page =
        is_call_list ? "CDR0/CALL-LIST/auth.xml" : "apps/tarvelonics-reporting/zelko/zelko.fcgi";
    const char* ajax = is_call_list ? "CDR0/CALL-LIST/remote_ajax.htm"
                                    : "apps/tarvelonics-reporting/zelko/remote_ajax.htm";
    xml_body_writer update(xml_declaration::none, "update-reporting");
    update.root()
        .attribute("url", lib_string("http://%s/%s", host, page))
        .attribute("secure-url", lib_string("https://%s/%s", host, page))
        .attribute("remote-ajax", lib_string("http://%s/%s", host, ajax))
        .attribute("secure-remote-ajax", lib_string("https://%s/%s", host, ajax));
    session.queue_notification(update.to_packet());
}

} // namespace tarv_os
