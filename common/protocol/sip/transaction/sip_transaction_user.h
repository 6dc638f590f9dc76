// The owner of transactions: an endpoint, an outgoing registration or an interface.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/sip/transaction/sip_transaction.h"

namespace tarv_os {

class sip_tac;
class sip_tac_invite;
class sip_tas;
class sip_tas_invite;

// Callbacks may do anything: answer, restart or end the transaction, or delete the owner itself.
// Transaction and message stay valid until the callback returns. To use them later, copy the data
// and keep the transaction in a serial_ptr.
//
// The list element links the owner into the list of endpoints or interfaces of its port.
class sip_transaction_user : public list_element {
public:
    // The owner's transactions go on without it, as sip_transaction_table::forget_user() says.
    virtual ~sip_transaction_user();

    // ---- Requests. Each must get a final response, now or later.

    virtual void recv_register(sip_tas&, SIPMessage&) {}
    virtual void recv_options(sip_tas&, SIPMessage&) {}
    virtual void recv_invite(sip_tas_invite&, SIPMessage&) {}
    virtual void recv_bye(sip_tas&, SIPMessage&) {}
    virtual void recv_cancel(sip_tas&, SIPMessage&) {}
    virtual void recv_refer(sip_tas&, SIPMessage&) {}
    virtual void recv_info(sip_tas&, SIPMessage&) {}
    virtual void recv_message(sip_tas&, SIPMessage&) {}
    virtual void recv_update(sip_tas&, SIPMessage&) {}
    virtual void recv_prack(sip_tas&, SIPMessage&) {}
    virtual void recv_publish(sip_tas&, SIPMessage&) {}
    virtual void recv_subscribe(sip_tas&, SIPMessage&) {}
    virtual void recv_notify(sip_tas&, SIPMessage&) {}

    // recv_ack() gets the first ACK that accepts_ack() doesn't refuse.
    virtual bool accepts_ack(const sip_tas_invite&, const SIPMessage&) { return true; }
    virtual void recv_ack(sip_tas_invite&, SIPMessage&) {}

    // ---- Responses: only the first final one. The owner must send the ACK to that of an INVITE.

    virtual void recv_response(sip_tac&, SIPMessage&) {}
    virtual void recv_provisional(sip_tac_invite&, SIPMessage&) {}
    virtual void recv_connect(sip_tac_invite&, SIPMessage&) {}
    virtual void recv_reject(sip_tac_invite& invite, SIPMessage&); // sends a plain ACK by default

    // Called after recv_response() if the response is 487.
    virtual void request_terminated(sip_method, uint32_t /*cseq*/, std::string_view /*call_id*/) {}

    // Called if there was no final response or no ACK, or if the connection failed. The transaction
    // ends after this call.
    virtual void recv_timeout(sip_transaction&, SIPMessage& /*request*/, bool /*proceeding*/) {}

    // ---- Our data in its messages

    virtual std::string get_user_agent() { return {}; } // if empty, the default User-Agent is used
    virtual std::string get_local_addr_text() { return "0.0.0.0"; }
    virtual uint16_t get_local_port() { return 0; }
    // If empty, the transport chooses the connection.
    virtual tsip_conn_ref get_connection() { return {}; }

    sip_transport* transport = nullptr; // must be set before the first transaction is created

    // Returns the CSeq number for the owner's next request. It is higher than the last one.
    uint32_t next_cseq();
    // The oldest request of this owner that is still alive, or null.
    const sip_transaction* oldest_request() const { return client_transactions_.first(); }

private:
    friend class sip_transaction_table;

    list<sip_transaction, detail::transaction_of_owner> client_transactions_, server_transactions_;
    uint32_t last_cseq_ = 0;
};

// Owner of transactions whose own owner no longer exists.
extern sip_transaction_user sip_default_user;

} // namespace tarv_os
