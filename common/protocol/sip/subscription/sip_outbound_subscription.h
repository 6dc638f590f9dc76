// A subscription that this system has made.
#pragma once

#include "common/protocol/sip/subscription/sip_subscription.h"
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"
#include "common/voip/party.h"

namespace tarv_os {

// A subscription that belongs to an interface or to its registration.
class sip_outbound_subscription final : public sip_subscription {
public:
    MEM_CLASS_DESCRIBED(sip_outbound_subscription, "sip_subscription", describe)

    struct config {
        sip_event_package package = sip_event_package::unknown;
        text from, to, contact; // `from` includes its tag
        uint32_t expires = 3600;
        bool eventlist = false;
        sig_party served_user, message_centre; // only needed for a mailbox
    };
    // Indexes for owners with many subscriptions.
    struct index {
        text_index<sip_outbound_subscription> by_call_id, by_resource;
    };
    sip_outbound_subscription(sip_provider& provider, serial& timer_owner, const config& config,
                              index* filed_in = nullptr);

    // Releases the control call. Unsubscribes if a SUBSCRIBE is still unanswered.
    ~sip_outbound_subscription() override;
    void terminate(const cause_ie& cause = {}) override;

    void subscribe(sip_transaction_user& user, const sip_destination& server);
    void subscribe(); // sends the same SUBSCRIBE again
    // These functions return false if the subscription has ended. Then its owner must delete it.
    bool recv_response(sip_tac& tac, SIPMessage& response);
    bool recv_timeout(sip_transaction& transaction);
    void set_active(bool active); // if false, the next SUBSCRIBE starts a new dialog
    // True if the server may send a NOTIFY.
    bool active() const { return established_ || awaits_response(); }
    bool awaits_response() const { return subscribe_ != nullptr; }
    bool awaits(const sip_tac& tac) const { return subscribe_ == &tac; }
    bool ending() const { return expires_ == 0; }
    void start_timer(uint32_t ticks) { expiry_timer_.start(ticks); }
    void schedule_refresh(uint32_t granted_seconds);

    // Keeps the last message summary of the mailbox.
    void keep_summary(const text& body) { summary_ = body; }
    const text& last_summary() const { return summary_; }

    const sig_party served_user, message_centre;

private:
    void begin_dialog();
    SIP_Body body() const;
    bool on_success(sip_tac& tac, const SIPMessage& response);
    bool on_failure(unsigned code, const SIPMessage& response);
    // Defined in call/sip_call_subscription.cpp.
    void join_call(const sip_tac& tac, const SIPMessage& ok);

    index* const index_;
    text_index<sip_outbound_subscription>::entry by_call_id_, by_resource_;
    text summary_;
    serial_ptr<sip_tac> subscribe_;
    sip_transaction_user* user_ = nullptr;
    sip_destination server_;
    std::string server_name_;        // the name in server_ points to this text
    unsigned refused_intervals_ = 0; // number of consecutive 423 responses
    bool established_ = false;
    bool unsubscribed_ = false; // true after the SUBSCRIBE that ends the subscription
};

} // namespace tarv_os
