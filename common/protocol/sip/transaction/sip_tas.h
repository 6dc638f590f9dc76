// Server transactions: one received request and its responses (RFC 3261, section 17.2).
//
//     tas.xmit_response(200, {.contact = contact, .expires = 3600});
//     invite.xmit_reject(407, {.challenge = {.realm = domain, .nonce = nonce}});
#pragma once

#include "common/protocol/sip/transaction/sip_requests.h"
#include "common/protocol/sip/transaction/sip_responses.h"
#include "common/protocol/sip/transaction/sip_transaction.h"

namespace tarv_os {

// Created by the transport. A response builder returns false if the response could not be sent, or
// if a final response was sent before. If a final response could not be sent, the owner can try
// another one within 32 seconds. The builders are in sip_responses.cpp.
class sip_server_transaction : public sip_transaction {
public:
    // True if the request came with a To tag. The owner can't tell, because it gets every request
    // with our tag.
    bool in_dialog = false;

protected:
    using sip_transaction::sip_transaction;

    // Headers that a response copies from its request, in addition to From, To, Call-ID and CSeq.
    enum class copying : uint8_t {
        via,
        via_and_routes, // Via and Record-Route
        marked_via,     // the first Via also gets the source address of the request
        marked_via_and_routes,
    };

    void adopt_request(std::unique_ptr<SIPMessage>& request);
    std::unique_ptr<SIPMessage> new_response(unsigned code, size_t length, copying what,
                                             str::view phrase = {}) const;
};

// A server transaction for any method but INVITE and ACK.
class sip_tas final : public sip_server_transaction {
public:
    MEM_CLASS(sip_tas, "sip_tas");

    static sip_tas& create(sip_transaction_user& user, const ip_addr& reply_addr,
                           uint16_t reply_port);

    bool xmit_response(unsigned code, const sip_response& response = {});
    bool xmit_reject(unsigned code, const sip_reject& reject = {});
    bool xmit_update_response(unsigned code, const sip_update_response& response = {});
    // Returns true even if sending fails. A REGISTER sent to the multicast address gets no error
    // response.
    bool xmit_register_response(unsigned code, const sip_register_response& response = {});
    bool xmit_register_redirect(str::view contact, sip_moved moved = sip_moved::temporarily);

    void discard(); // ends the transaction without a response
    void cancel() override {}

    sip_tas(by_launch, sip_transaction_user& user, const sip_destination& reply_to);

private:
    void on_message(std::unique_ptr<SIPMessage>& request) override;
    void deliver() override;
    void on_timer(context_t expired) override;
    void before_destroy() override;
    void stop_timers() override { linger_timer_.stop(); }

    // Returns null if a final response has been sent.
    std::unique_ptr<SIPMessage> begin_response(const char* builder, unsigned code, size_t length,
                                               copying what, size_t extra = 0) const;
    bool send_response(std::unique_ptr<SIPMessage> response);
    bool is_repeatable() const;
    // If `response` is null, retransmissions of the request get no answer.
    void answered(unsigned code, std::unique_ptr<SIPMessage> response);

    sip_transaction_timer linger_timer_; // timer J
};

class sip_tas_invite final : public sip_server_transaction {
public:
    MEM_CLASS(sip_tas_invite, "sip_tas_invite");

    static sip_tas_invite& create(sip_transaction_user& user, const ip_addr& reply_addr,
                                  uint16_t reply_port);

    bool xmit_provisional(unsigned code, const sip_provisional_response& response = {});
    // Sends a response with code 100 or 2xx.
    bool xmit_response(unsigned code, str::view contact = {}, const sip_call_options& options = {});
    bool xmit_redirect(unsigned code, str::view contact);
    bool xmit_reject(unsigned code, const sip_invite_reject& reject = {});

    void cancel() override; // stops waiting for the ACK
    bool has_its_ack() const { return state_ == state_id::confirmed && !request_; }
    // A peer that has received a provisional response no longer retransmits its INVITE.
    bool has_sent_provisional() const { return has_sent_provisional_; }
    // True if the final response was sent three times without an ACK.
    bool was_answered_three_times() const;

    bool sdp_sent_in_provisional = false; // for the owner; the transaction itself doesn't use it

    sip_tas_invite(by_launch, sip_transaction_user& user, const sip_destination& reply_to);

private:
    void on_message(std::unique_ptr<SIPMessage>& request) override;
    void on_invite(std::unique_ptr<SIPMessage>& invite);
    void deliver() override;
    void on_ack(SIPMessage& ack);
    void on_timer(context_t expired) override;
    void on_timer_h();
    void before_destroy() override;
    void stop_timers() override;
    void confirm();

    // Returns null if a final response has been sent.
    std::unique_ptr<SIPMessage> begin_response(const char* builder, unsigned code, copying what,
                                               str::view phrase = {}) const;
    bool send_response(std::unique_ptr<SIPMessage> response);

    bool has_sent_provisional_ = false;
    sip_transaction_timer trying_timer_; // sends a 100 automatically when it expires
    sip_transaction_timer repeat_timer_; // timer G
    sip_transaction_timer ack_timer_;    // timer H
    sip_transaction_timer linger_timer_; // timer I
};

} // namespace tarv_os
