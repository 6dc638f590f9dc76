// The SIP module as registrar for phones in the domain "pbx.example".
#pragma once

#include "common/lib/crypto/digest_auth.h"
#include "common/protocol/sip/provider/sip_aliases.h"
#include "common/voip/ras_event.h"
#include "test/unit/protocol/sip/sip_rig.h"

namespace tarv_os {

// Creates a peer that uses the address of record of this user.
inline sip_peer phone_of(const std::string& user, const ip_addr& at = ip_addr::v4(10, 0, 0, 9)) {
    return {.addr = {at, 5060},
            .call_id = lib_string("%s@%a", user, at),
            .own = "<sip:" + user + "@pbx.example>;tag=p",
            .other = "<sip:" + user + "@pbx.example>",
            .target = "sip:pbx.example",
            .contact = lib_string("<sip:%s@%#a>", user, at)};
}

struct phone_credentials {
    std::string method = "REGISTER", user = "100", password = "secret", realm = "pbx.example";
    std::string nonce; // empty for the nonce of the last challenge
    std::string header = "Authorization";
    std::string uri = "sip:x";
    bool counted = true; // use qop and a nonce count
};

class sip_registrar_rig : public sip_rig {
public:
    explicit sip_registrar_rig(const std::string& options = {},
                               sip_protocol protocol = sip_protocol::udp)
        : sip_rig(options, protocol) {
        add_registrar(gatekeeper, "pbx.example");
        sig = &add_interface({.port = sip_default_port(protocol), .voip_type = as_registrar});
        peer = phone_of("100");
    }

    event_recorder<> gatekeeper; // plays the call layer for the registrar
    signaling* sig = nullptr;
    std::string nonce; // nonce of the last challenge

    // ---- Answers of the call layer to its last request

    void confirm_discovery(const char* password = nullptr, std::optional<security_id> denial = {}) {
        gatekeeper.send(ras_event_discovery_confirm{
            .context = gatekeeper.last<ras_event_discovery>().context,
            .password = password ? provider().protect_password(password) : octets(),
            .id = denial});
    }
    void confirm_registration(context_t handle, packet aliases = {}, octets data = {}) {
        gatekeeper.send(ras_event_registration_confirm{
            .context = gatekeeper.last<ras_event_registration>().context,
            .reference = handle,
            .sig = sig,
            .alias = std::move(aliases),
            .data = std::move(data)});
    }

    // ---- The peer

    void take_challenge(const std::string& value) {
        const size_t begin = value.find("nonce=\"") + 7;
        nonce = value.substr(begin, value.find('"', begin) - begin);
    }
    std::string signature(phone_credentials as = {}) const { // a complete header line
        const std::string& used = as.nonce.empty() ? nonce : as.nonce;
        const char *nc = as.counted ? "00000001" : "", *qop = as.counted ? "auth" : "";
        return lib_string("%s: Digest username=\"%s\",realm=\"%s\",nonce=\"%s\",uri=\"%s\","
                          "%sresponse=\"%s\"\r\n",
                          as.header, as.user, as.realm, used, as.uri,
                          as.counted ? "qop=auth,nc=00000001,cnonce=\"c\"," : "",
                          digest_response({as.user, as.realm, as.password, as.method, as.uri, used,
                                           nc, as.counted ? "c" : "", qop}));
    }

    // ---- Both sides: registers the peer completely, and forgets all messages and events

    void admit(context_t handle, const std::string& headers = {}) {
        request("REGISTER", {headers});
        confirm_discovery();
        confirm_registration(handle);
        std::ignore = sent();
        std::ignore = gatekeeper.received();
    }
    void admit_with_password(context_t handle, const char* password = "secret") {
        if (nonce.empty()) {
            request("REGISTER");
            confirm_discovery(password);
            take_challenge(last("401").header("WWW-Authenticate"));
        }
        request("REGISTER", {signature({.password = password})});
        confirm_discovery(password);
        confirm_registration(handle);
        std::ignore = sent();
        std::ignore = gatekeeper.received();
    }

    static size_t endpoints() { return mem_init("sip_client", 0).live(); }
};

inline void call_registered(sip_rig& rig, context_t handle) {
    rig.dial({.cgpn = party_number::from_text("200"),
              .cdpn = party_number::from_text("100"),
              .reference = handle,
              .media = app_media(channels_command::proposal)});
}

} // namespace tarv_os
