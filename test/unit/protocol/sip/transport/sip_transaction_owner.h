// An owner of transactions, and messages of its peer.
#pragma once

#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transaction/sip_tas.h"
#include "common/protocol/sip/transaction/sip_transaction_table.h"
#include "test/unit/protocol/sip/transport/sip_wire.h"

#include <functional>

namespace tarv_os {

// Replaces "\n" by "\r\n".
inline std::string with_crlf(std::string_view lines) {
    std::string wire;
    for (const char c : lines)
        wire += c == '\n' ? "\r\n" : std::string(1, c);
    return wire;
}

struct transaction_owner final : sip_transaction_user {
    static constexpr sip_destination to_peer{.addr = sip_wire::peer.addr, .port = 5060};

    explicit transaction_owner(sip_wire& wire) {
        transport = &wire.transport();
        wire.owner = this;
    }

    const sip_dialog dialog{.request_uri = "sip:b@10.0.0.9",
                            .from = "<sip:a@h>;tag=1",
                            .to = "<sip:b@h;user=phone>",
                            .contact = "sip:a@10.0.0.1",
                            .call_id = "c",
                            .route_set = {"<sip:p;lr>"}};

    std::string callbacks;
    std::function<void(sip_transaction&, SIPMessage&)> then; // called in every callback
    serial_ptr<sip_tas> tas;                                 // the most recent transactions
    serial_ptr<sip_tas_invite> tas_invite;

    sip_tac& new_tac(uint32_t cseq = 7) { return sip_tac::create(*this, cseq, to_peer); }
    sip_tac_invite& new_invite() { return sip_tac_invite::create(*this, 7, to_peer); }

    void record(const char* what, sip_transaction& transaction, SIPMessage& message) {
        callbacks += lib_string("%s ", what);
        if (const auto reaction = then) // the function may delete the owner
            reaction(transaction, message);
    }
    void record_request(const char* what, sip_tas& transaction, SIPMessage& request) {
        tas = &transaction;
        record(what, transaction, request);
    }

    void recv_register(sip_tas& t, SIPMessage& m) override { record_request("register", t, m); }
    void recv_options(sip_tas& t, SIPMessage& m) override { record_request("options", t, m); }
    void recv_message(sip_tas& t, SIPMessage& m) override { record_request("message", t, m); }
    void recv_update(sip_tas& t, SIPMessage& m) override { record_request("update", t, m); }
    void recv_invite(sip_tas_invite& t, SIPMessage& m) override {
        tas_invite = &t;
        record("invite", t, m);
    }
    void recv_ack(sip_tas_invite& t, SIPMessage& m) override { record("ack", t, m); }
    void recv_response(sip_tac& t, SIPMessage& m) override { record("response", t, m); }
    void recv_provisional(sip_tac_invite& t, SIPMessage& m) override { record("ringing", t, m); }
    void recv_connect(sip_tac_invite& t, SIPMessage& m) override { record("connect", t, m); }
    void recv_reject(sip_tac_invite& t, SIPMessage& m) override { record("reject", t, m); }
    void recv_timeout(sip_transaction& t, SIPMessage& m, bool proceeding) override {
        record(proceeding ? "late" : "silence", t, m);
    }
    void request_terminated(sip_method, uint32_t cseq, std::string_view call_id) override {
        callbacks += lib_string("terminated %u %s ", cseq, call_id);
    }

    std::string get_user_agent() override { return "UA"; }
    std::string get_local_addr_text() override { return "10.0.0.1"; }
    uint16_t get_local_port() override { return 5060; }
};

// Creates a request of the peer. Its To header already has a tag, because the responses would
// otherwise have random tags.
inline std::string peer_request(const char* method, std::string_view more = {},
                                std::string_view via = "SIP/2.0/UDP 10.0.0.9;rport") {
    return with_crlf(lib_string("%s sip:a@h SIP/2.0\nVia: %s\nFrom: <sip:b@h>;tag=2\n"
                                "To: <sip:a@h>;tag=1\nCall-ID: c\nCSeq: 3 %s\n%s\n",
                                method, via, method, more));
}

inline std::string peer_response(unsigned code, const char* cseq, std::string_view more = {}) {
    return with_crlf(lib_string("SIP/2.0 %u X\nVia: SIP/2.0/UDP v\nFrom: <sip:a@h>;tag=1\n"
                                "To: <sip:b@h;user=phone>;tag=2\nCall-ID: c\nCSeq: %s\n%s\n",
                                code, cseq, more));
}

} // namespace tarv_os
