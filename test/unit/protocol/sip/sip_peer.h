// Creates the messages of a SIP peer, and reads those that it receives. Both are plain text.
#pragma once

#include "common/lib/str.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/transport/sip_protocol.h"

namespace tarv_os {

// A message sent by the stack.
struct sip_sent {
    std::string data;
    sip_socket_addr to;

    std::string line() const { return data.substr(0, data.find('\r')); }
    std::string kind() const { // "INVITE", or "200" for a response
        return data.starts_with("SIP/") ? data.substr(8, 3) : data.substr(0, data.find(' '));
    }
    std::string header(const std::string& name) const { // the first value; empty if absent
        const size_t at = data.find("\r\n" + name + ": ");
        if (at >= data.find("\r\n\r\n"))
            return {};
        const size_t begin = at + name.size() + 4;
        return data.substr(begin, data.find('\r', begin) - begin);
    }
    std::string tag(const std::string& name) const { // `name` is "From" or "To"
        return std::string(sip_get_tag(header(name)));
    }
    std::string body() const { return data.substr(data.find("\r\n\r\n") + 4); }
};

// Additional header lines, each of which ends with "\r\n", and a body. The body is SDP, unless the
// headers have a Content-Type.
struct sip_extra {
    std::string headers, body;

    std::string rest_of_message() const {
        const bool untyped = !body.empty() && !str::contains(headers, "Content-Type:");
        return headers + (untyped ? "Content-Type: application/sdp\r\n" : "") +
               "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
    }
};

inline sip_extra typed(const std::string& type, const std::string& body,
                       const std::string& more = {}) {
    return {more + "Content-Type: " + type + "\r\n", body};
}

inline std::string digest_challenge(const std::string& nonce, const std::string& more = {}) {
    return "WWW-Authenticate: Digest realm=\"r\", nonce=\"" + nonce + "\"" + more + "\r\n";
}

// Creates an SDP for media at this address. Separate its lines by ';'.
inline std::string sdp_at(const char* addr, std::string lines, unsigned version = 1) {
    for (size_t at; (at = lines.find(';')) != lines.npos;)
        lines.replace(at, 1, "\r\n");
    return lib_string("v=0\r\no=100 7 %u IN IP4 %s\r\ns=-\r\nc=IN IP4 %s\r\nt=0 0\r\n%s\r\n",
                      version, addr, addr, lines);
}

// Creates an SDP with G.711 A-law at the peer's address. `more` contains additional lines.
inline std::string sdp_of_peer(unsigned version = 1, const std::string& more = {},
                               unsigned port = 6000) {
    return sdp_at("10.0.0.9", lib_string("m=audio %u RTP/AVP 8", port), version) + more;
}

// The peer's view of one dialog.
struct sip_peer {
    sip_socket_addr addr{ip_addr::v4(10, 0, 0, 9), 5060};
    std::string call_id = "c1";
    std::string own = "<sip:100@10.0.0.9>;tag=p";
    std::string other = "<sip:200@10.0.0.1>";
    std::string target = "sip:200@10.0.0.1";
    std::string contact = "<sip:100@10.0.0.9>"; // empty for none
    unsigned cseq = 0;
    unsigned sdp_version = 1;

    // An ACK or CANCEL has the same CSeq number as the last request. All other requests get the
    // next number.
    std::string request(const std::string& method, const sip_extra& extra = {}) {
        cseq += method != "ACK" && method != "CANCEL";
        return lib_string("%s %s SIP/2.0\r\nVia: SIP/2.0/UDP %#a:%u;branch=z9hG4bK%u\r\n", method,
                          target, addr.addr, addr.port, cseq) +
               head(own, other, call_id, lib_string("%u %s", cseq, method)) +
               extra.rest_of_message();
    }
    std::string response(const sip_sent& to, unsigned code, const sip_extra& extra = {}) const {
        std::string callee = to.header("To");
        if (code > 100 && !str::contains(callee, ";tag="))
            callee += ";tag=p";
        return lib_string("SIP/2.0 %u Phrase\r\nVia: %s\r\n", code, to.header("Via")) +
               head(to.header("From"), callee, to.header("Call-ID"), to.header("CSeq")) +
               extra.rest_of_message();
    }

    // The next version of the peer's SDP, for media at this port, in this direction or both.
    sip_extra changed_media(const std::string& direction = {}, unsigned port = 6000) {
        return {.body = sdp_of_peer(++sdp_version,
                                    direction.empty() ? "" : "a=" + direction + "\r\n", port)};
    }

    // Continues in the dialog of a message that the stack has sent.
    void join(const sip_sent& message) {
        if (message.data.starts_with("SIP/")) {
            other = message.header("To");
            return;
        }
        call_id = message.header("Call-ID");
        other = message.header("From");
        own = message.header("To") + ";tag=p";
    }

private:
    std::string head(const std::string& from, const std::string& to, const std::string& id,
                     const std::string& sequence) const {
        return "From: " + from + "\r\nTo: " + to + "\r\nCall-ID: " + id + "\r\nCSeq: " + sequence +
               "\r\n" + (contact.empty() ? "" : "Contact: " + contact + "\r\n");
    }
};

} // namespace tarv_os
