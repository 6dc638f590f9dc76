// Client transactions: one request, its retransmissions and its responses (RFC 3261, section 17.1).
//
//     bye_ = &sip_tac::create(*this, next_cseq(), destination); // a serial_ptr<sip_tac>
//     bye_->set_auth_data(auth_, sip_method::bye);
//     bye_->xmit_bye_request(dialog, {.cause = 16});
#pragma once

#include "common/protocol/sip/transaction/sip_requests.h"
#include "common/protocol/sip/transaction/sip_transaction.h"

namespace tarv_os {

// After creating a transaction, call exactly one request builder. It returns false if the request
// could not be sent; the transaction then still times out. The builders are in sip_requests.cpp,
// and those for INVITE and ACK in sip_tac_invite.cpp.
class sip_client_transaction : public sip_transaction {
public:
    void set_timeout(uint32_t seconds); // call this before the request builder

    // Sends the request again with a new CSeq number. Returns false unless the transaction has a
    // final response and still exists.
    bool restart(uint32_t cseq);
    // Sends the request again with credentials, to answer a challenge.
    bool restart(sip_auth_data& auth, uint32_t cseq);
    unsigned restart_count() const { return restart_count_; }
    bool was_sent_three_times() const; // over TCP, true if the request was sent at least once

protected:
    struct intervals {
        uint32_t udp, tcp;
    };
    sip_client_transaction(kind_id kind, sip_transaction_user& user, uint32_t cseq,
                           const sip_destination& to, intervals timeout, intervals linger);

    // Creates the request with the headers that all requests have. An empty `via` stands for a new
    // Via. Returns null if there already is a request.
    SIPMessage* begin_request(sip_method method, const sip_dialog& dialog,
                              unsigned max_forwards = 0, str::view via = {});
    std::string new_via(sip_method method = sip_method::none) const;
    void start_waiting();
    bool send_request();
    void repeat_request(const char* timer);
    void time_out(const char* timer);
    bool waiting() const { return state_ == state_id::trying || state_ == state_id::proceeding; }
    void stop_timers() override;
    virtual void prepare_restart() {}

    sip_transaction_timer repeat_timer_;  // timer E, or timer A for an INVITE
    sip_transaction_timer timeout_timer_; // timer F, or timer B for an INVITE
    sip_transaction_timer linger_timer_;  // timer K, or timer D for an INVITE

private:
    bool restart_with(sip_auth_data* auth, uint32_t cseq);
    const char* class_name() const;

    unsigned restart_count_ = 0;
};

// The reason for which an INVITE was sent.
enum class sip_reinvite_reason : uint8_t {
    call_setup,
    hold,
    retrieve,
    hold_notify,
    retrieve_notify,
    modification,
    obsolete, // the owner ignores its responses
    refresh,
};
// Returns a text such as "CALL_SETUP", for traces.
const char* sip_reinvite_reason_name(sip_reinvite_reason reason);

class sip_tac_invite final : public sip_client_transaction {
public:
    MEM_CLASS(sip_tac_invite, "sip_tac_invite");

    static sip_tac_invite& create(sip_transaction_user& user, uint32_t cseq,
                                  const sip_destination& to,
                                  sip_reinvite_reason reason = sip_reinvite_reason::call_setup);

    // If the To header has a tag, this is a re-INVITE, which must be answered within three seconds.
    bool xmit_invite_request(const sip_dialog& dialog, const sip_call_options& options = {});
    // Call this after the final response. Calling it again sends the same ACK again. After a 2xx
    // over TCP or TLS, the ACK ends the transaction.
    bool xmit_ack_request(const sip_ack_request& ack = {});

    void cancel() override; // send the CANCEL first, because it copies headers from the INVITE
    // Keeps a rejected INVITE, so that it can be restarted later. Over TCP it would end at once.
    void linger_for_restart();

    unsigned final_code() const { return final_code_; } // 0 before the final response
    // True if the owner won't restart the transaction. The transport can then acknowledge
    // retransmitted responses.
    bool can_be_freed() const;
    void shrink_to_fit() override;

    sip_reinvite_reason reason; // for the owner; the transaction itself doesn't use it

    sip_tac_invite(by_launch, sip_transaction_user& user, uint32_t cseq, const sip_destination& to,
                   sip_reinvite_reason reason);

private:
    void on_message(std::unique_ptr<SIPMessage>& response) override;
    void on_final_response(std::unique_ptr<SIPMessage>& response);
    void on_further_final_response(const SIPMessage& response);
    bool can_time_out() const;
    void on_timer(context_t expired) override;
    void on_transport_error() override;
    void stop_timers() override;
    void prepare_restart() override;
    void build_ack(const sip_ack_request& ack);

    sip_transaction_timer reinvite_timer_; // timer X
    std::unique_ptr<SIPMessage> ack_;
    unsigned final_code_ = 0;
    bool in_dialog_ = false;
};

// A client transaction for any method but INVITE.
class sip_tac final : public sip_client_transaction {
public:
    MEM_CLASS(sip_tac, "sip_tac");

    static sip_tac& create(sip_transaction_user& user, uint32_t cseq, const sip_destination& to);
    ~sip_tac() override;

    static unsigned live_registers(); // number of REGISTER transactions in the whole process

    // These requests follow the route set of the dialog.
    bool xmit_bye_request(const sip_dialog& dialog, const sip_bye_request& bye = {});
    bool xmit_info_request(const sip_dialog& dialog, const sip_info_request& info);
    bool xmit_message_request(const sip_dialog& dialog, const sip_message_request& message);
    bool xmit_notify_request(const sip_dialog& dialog, const sip_notify_request& notify);
    bool xmit_prack_request(const sip_dialog& dialog, const sip_prack_request& prack);
    bool xmit_refer_request(const sip_dialog& dialog, const sip_refer_request& refer);
    bool xmit_subscribe_request(const sip_dialog& dialog, const sip_subscribe_request& subscribe);
    bool xmit_update_request(const sip_dialog& dialog, const sip_update_request& update = {});

    // These requests ignore the route set.
    bool xmit_options_request(const sip_dialog& dialog, const SIP_Body& body = {});
    bool xmit_publish_request(const sip_dialog& dialog, const sip_publish_request& publish);
    bool xmit_register_request(const sip_dialog& dialog, const sip_register_request& binding);
    bool xmit_service_request(const sip_dialog& dialog, const SIP_Body& body);
    // A CANCEL must have the CSeq number of its INVITE, so this transaction takes over that number.
    bool xmit_cancel_request(const sip_dialog& dialog, const sip_tac_invite& invite,
                             const sip_cancel_request& cancel = {});

    void cancel() override; // the transaction still waits for the final response
    // The peer needs this request, so cancel() doesn't stop its retransmission.
    void must_arrive() { must_arrive_ = true; }

    sip_tac(by_launch, sip_transaction_user& user, uint32_t cseq, const sip_destination& to);

private:
    void on_message(std::unique_ptr<SIPMessage>& response) override;
    void on_timer(context_t expired) override;
    void on_transport_error() override;

    bool xmit_plain_request(sip_method method, const sip_dialog& dialog, const SIP_Body& body);

    static inline unsigned live_registers_ = 0;
    bool must_arrive_ = false;
};

} // namespace tarv_os
