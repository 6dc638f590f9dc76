// Client transactions: one request, its retransmissions and its responses (RFC 3261, section 17.1).
//
//     bye_ = &sip_tac::create(*this, sip_next_sequence(), destination); // a serial_ptr<sip_tac>
//     bye_->set_auth_data(auth_, sip_method::bye);
//     bye_->xmit_bye_request(dialog, {.cause = 16});
#pragma once

#include "common/protocol/sip/transaction/sip_requests.h"
#include "common/protocol/sip/transaction/sip_transaction.h"

namespace tarv_os {

// Call one request builder right after making a transaction. It returns whether the request was
// sent; if it wasn't, the transaction still times out. The builders are in sip_requests.cpp, those
// of INVITE and ACK in sip_tac_invite.cpp.
class sip_client_transaction : public sip_transaction {
public:
    void set_timeout(uint32_t seconds); // before the request is sent

    // Sends the request again with a new CSeq number. False unless the transaction has a final
    // response and is still alive.
    bool restart(uint32_t cseq);
    bool restart(sip_auth_data& auth, uint32_t cseq); // as the answer to a challenge
    unsigned restart_count() const { return restart_count_; }
    bool was_sent_three_times() const; // or once over TCP

protected:
    struct intervals {
        uint32_t udp, tcp;
    };
    sip_client_transaction(kind_id kind, sip_transaction_user& user, uint32_t cseq,
                           const sip_destination& to, intervals timeout, intervals linger);

    // The headers of all requests, by default with a new Via. Null if there is a request already.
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

    sip_transaction_timer repeat_timer_;  // timer E; A for an INVITE
    sip_transaction_timer timeout_timer_; // timer F; B for an INVITE
    sip_transaction_timer linger_timer_;  // timer K; D for an INVITE

private:
    bool restart_with(sip_auth_data* auth, uint32_t cseq);
    const char* class_name() const;

    unsigned restart_count_ = 0;
};

// Why an INVITE was sent.
enum class sip_reinvite_reason : uint8_t {
    call_setup,
    hold,
    retrieve,
    hold_notify,
    retrieve_notify,
    modification,
    obsolete, // its responses no longer matter
    refresh,
};
const char* sip_reinvite_reason_name(sip_reinvite_reason reason); // "CALL_SETUP" ...

class sip_tac_invite final : public sip_client_transaction {
public:
    MEM_CLASS(sip_tac_invite, "sip_tac_invite");

    static sip_tac_invite& create(sip_transaction_user& user, uint32_t cseq,
                                  const sip_destination& to,
                                  sip_reinvite_reason reason = sip_reinvite_reason::call_setup);

    // With a tag in its To it is a re-INVITE, which must be answered within three seconds.
    bool xmit_invite_request(const sip_dialog& dialog, const sip_call_options& options = {});
    // After the final response; a second call sends the first ACK again. After a 2xx over TCP or
    // TLS this ends the transaction.
    bool xmit_ack_request(const sip_ack_request& ack = {});

    void cancel() override;    // send the CANCEL first: it copies from the INVITE
    void linger_for_restart(); // over TCP it would end right after a refusal

    unsigned final_code() const { return final_code_; } // 0 before the final response
    // The transport acknowledges retransmitted responses, and the owner won't send it again.
    bool can_be_freed() const;
    void shrink_to_fit() override;

    sip_reinvite_reason reason; // for the owner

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

// Every method but INVITE.
class sip_tac final : public sip_client_transaction {
public:
    MEM_CLASS(sip_tac, "sip_tac");

    static sip_tac& create(sip_transaction_user& user, uint32_t cseq, const sip_destination& to);
    ~sip_tac() override;

    static unsigned live_registers(); // in the whole process

    // These follow the route set of the dialog.
    bool xmit_bye_request(const sip_dialog& dialog, const sip_bye_request& bye = {});
    bool xmit_info_request(const sip_dialog& dialog, const sip_info_request& info);
    bool xmit_message_request(const sip_dialog& dialog, const sip_message_request& message);
    bool xmit_notify_request(const sip_dialog& dialog, const sip_notify_request& notify);
    bool xmit_prack_request(const sip_dialog& dialog, const sip_prack_request& prack);
    bool xmit_refer_request(const sip_dialog& dialog, const sip_refer_request& refer);
    bool xmit_subscribe_request(const sip_dialog& dialog, const sip_subscribe_request& subscribe);
    bool xmit_update_request(const sip_dialog& dialog, const sip_update_request& update = {});

    // These don't.
    bool xmit_options_request(const sip_dialog& dialog, const SIP_Body& body = {});
    bool xmit_publish_request(const sip_dialog& dialog, const sip_publish_request& publish);
    bool xmit_register_request(const sip_dialog& dialog, const sip_register_request& binding);
    bool xmit_service_request(const sip_dialog& dialog, const SIP_Body& body = {});
    // Takes the CSeq number of the INVITE, whatever its own was.
    bool xmit_cancel_request(const sip_dialog& dialog, const sip_tac_invite& invite,
                             const sip_cancel_request& cancel = {});

    void cancel() override; // it still waits for the final response

    sip_tac(by_launch, sip_transaction_user& user, uint32_t cseq, const sip_destination& to);

private:
    void on_message(std::unique_ptr<SIPMessage>& response) override;
    void on_timer(context_t expired) override;
    void on_transport_error() override;

    bool xmit_plain_request(sip_method method, const sip_dialog& dialog, const SIP_Body& body);

    static inline unsigned live_registers_ = 0;
};

} // namespace tarv_os
