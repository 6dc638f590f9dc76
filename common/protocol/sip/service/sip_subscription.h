// One dialog of SUBSCRIBE and NOTIFY (RFC 6665).
#pragma once

#include "common/lib/list.h"
#include "common/lib/text_index.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transaction/sip_tas.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"
#include "common/protocol/sip/transport/sip_debug.h"
#include "common/voip/cause.h"
#include "common/voip/party.h"

namespace tarv_os {

struct kpml_request;

// The least that a subscriber is granted, in seconds. It grows with the number of endpoints, whose
// refreshes would otherwise add up.
uint32_t sip_subscription_min_interval(sip_event_package package);

// Answers the request that a control call or a subscription stood for, when that ends.
void sip_answer_with_cause(const sip& provider, sip_tas& tas, uint8_t cause);

// An inbound one belongs to the endpoint that made it, an outbound one to an interface or its
// registration. The expiries of its timers go to that owner, with its number as context.
class sip_subscription final : public list_element, public sip_debug {
public:
    MEM_CLASS_DESCRIBED(sip_subscription, "sip_subscription", describe)

    struct inbound_config {
        sip_event_package package = sip_event_package::unknown;
        text contact, remote_target;
        uint32_t expires = 3600;
    };
    sip_subscription(sip_client& subscriber, sip_tas& tas, const SIPMessage& request,
                     const inbound_config& config);

    struct outbound_config {
        sip_event_package package = sip_event_package::unknown;
        text from, to, contact; // From with its tag
        uint32_t expires = 3600;
    };
    sip_subscription(sip& provider, serial& timer_owner, const outbound_config& config);

    // Releases its control call, and ends the dialog when a SUBSCRIBE is still open.
    ~sip_subscription();

    // ---- Inbound

    // Each may last a week, and a single sender can make as many passing peers as it likes. So
    // there is a limit for all of these together.
    static constexpr size_t max_of_passing_peers = 10000;
    static bool has_room(const sip_client& subscriber);

    void accept(); // the SUBSCRIBE that made it, unless that has been answered
    sip_tas* take_unanswered() { return subscribe_in_.take(); } // that SUBSCRIBE, or null
    void refresh(sip_tas& tas);
    void notify(const SIP_Body& body);            // with the seconds that are left
    void notify_terminated(const SIP_Body& body); // the last one

    // The digits that are dialled in a call (RFC 4730)
    void watch_digits(sip_call& dialling, const kpml_request& wanted);
    void notify_digit(char digit); // 0 for none
    bool is_digit_timer(context_t timer) const { return timer == number_ + 1; }
    void digits_have_paused(); // that timer has expired

    // ---- Outbound

    void subscribe(sip_transaction_user& user, const sip_destination& server);
    void subscribe(); // again, as before
    // False: it has ended, and its owner deletes it.
    bool recv_response(sip_tac& tac, SIPMessage& response);
    bool recv_timeout(sip_transaction& transaction);
    void set_active(bool active); // false: the next SUBSCRIBE starts a new dialog
    bool active() const { return established_ || awaits_response(); } // NOTIFYs may come
    bool awaits_response() const { return subscribe_out_ != nullptr; }
    bool awaits(const sip_tac& tac) const { return subscribe_out_ == &tac; }
    bool ending() const { return expires_ == 0; }
    void start_timer(uint32_t ticks) { expiry_timer_.start(ticks); }
    void schedule_refresh(uint32_t granted_seconds);

    // ---- Both

    void terminate(const cause_ie& cause = {});
    void link(sip_call& to); // both ways; each leaves what it was linked to
    void unlink();
    sip_call* control_call() const {
        return package == sip_event_package::kpml && client ? nullptr : call;
    }

    static sip_subscription* of_timer(const sip& provider, const serial& owner, context_t timer);
    bool belongs_to(const serial& owner) const { return &owner == &owner_; }
    uint32_t remaining(); // seconds
    uint32_t timer_interval() const { return expiry_timer_.interval(); }
    const char* package_name() const { return sip_event_package_name(package); }

    const sip_event_package package;
    const bool outbound;
    bool eventlist = false;
    bool microsoft_peer = false;
    sip_dialog dialog; // of the requests that this side sends
    std::string local_tag;
    text resource;            // the URI that is watched
    sip_client* const client; // of an inbound one
    // Its control call, or the call whose digits it reports; that call links back to it.
    sip_call* call = nullptr;

    uint32_t dialog_info_version = 0; // of the next NOTIFY
    struct {
        sig_party served_user, message_centre;
        text summary; // the last one
    } mailbox;

private:
    sip_subscription(sip& provider, serial& owner, sip_client* subscriber,
                     sip_event_package package, uint32_t expires);
    static void describe(const void* object, packet& into);
    const char* direction() const { return outbound ? "Outbound" : "Inbound"; }

    void grant(sip_tas& tas);
    void send_notify(const text& state, const SIP_Body& body);

    void begin_dialog();
    void forget_remote_tag();
    bool on_success(sip_tac& tac, const SIPMessage& response);
    bool on_failure(unsigned code, const SIPMessage& response);

    sip& provider_;
    serial& owner_;
    const context_t number_; // even; the next one stands for its digit timer
    text_index<sip_subscription>::entry by_id_, by_resource_;
    uint32_t expires_;              // seconds
    text digit_tag_;                // of the pattern that its subscriber has given
    uint32_t inter_digit_time_ = 0; // milliseconds
    p_timer digit_timer_;
    sys_timer expiry_timer_; // inbound: its end; outbound: the next SUBSCRIBE

    serial_ptr<sip_tas> subscribe_in_;
    bool of_passing_peer_ = false;

    serial_ptr<sip_tac> subscribe_out_;
    sip_transaction_user* user_ = nullptr;
    sip_destination server_;
    std::string server_name_; // which server_ points to
    bool established_ = false;
    bool unsubscribed_ = false; // the SUBSCRIBE that ends it has been sent
};

} // namespace tarv_os
