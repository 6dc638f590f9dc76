// The registration of an interface with a server.
#pragma once

#include "common/protocol/sip/interface/sip_reg_login.h"
#include "common/protocol/sip/interface/sip_reg_server.h"
#include "common/protocol/sip/interface/sip_reg_subscription.h"
#include "common/protocol/sip/provider/sip_host.h"
#include "common/protocol/sip/provider/sip_settings.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

// Reasons in RAS_REGISTRATION_DOWN.
enum class sip_down_reason : uint16_t {
    unspecified = 0,
    timeout = 1,
    terminated = 2,
    unregistered = 3,
    certificate_mismatch = 4,
    rejected = 0x100,
    unauthorized = 0x10b,
};

// Creates the text for users in RAS_REGISTRATION_DOWN: <sip aor="..." code="403">message</sip>.
packet sip_alarm_xml(str::view aor, str::view message, unsigned code = 0);

struct sip_reg_config {
    sip_socket_addr server;
    text server_name;
    text domain;
    std::string user;
    sip_account account;
    uint32_t ttl = sip_default_reg_ttl;
    bool behind_nat = false; // use the address found by STUN in the Contact
};

// The addresses under which the server knows us.
struct sip_reg_identity {
    text domain, aor;
    text contact, gruu; // without angle brackets; the GRUU is assigned by the server
    sip_socket_addr local;
};

// Registers one address of record, and refreshes the registration. It belongs to an interface, to
// which it sends RAS_REGISTRATION_UP and RAS_REGISTRATION_DOWN.
class sip_reg final : public serial, public sip_transaction_user {
public:
    MEM_CLASS_DESCRIBED(sip_reg, "sip_reg", describe)

    enum class state_id : uint8_t {
        idle,
        initializing,
        registering,
        registered,
        unregistering,
        rejected,
        redirected,
        timeout,
    };

    sip_reg(sip_signaling& sig_app, const char* name);
    ~sip_reg() override;

    // The first REGISTER follows one tick later.
    void initialize(sip_transport& on, sip_reg_config config);
    void cancel();
    void probe_first(); // registers only after the server has answered a probe
    void refresh_now(); // does nothing unless the state is Registered
    void connection_lost(tsip_conn_ref lost);
    void set_ttl(uint32_t seconds) { config_.ttl = seconds; }

    state_id state() const { return state_; }
    const char* state_name() const;
    bool idle() const { return state_ == state_id::idle; }
    bool registered() const { return state_ == state_id::registered; }
    // True also while the response to a REGISTER is still due.
    bool is_served() const { return registered() || state_ == state_id::registering; }
    sip_destination destination() const;
    const ras_event_registration_up& last_up() const { return last_up_; }
    bool nat_detected() const { return nat_detected_; }
    // True once after the server was silent. It may have lost the end of a call meanwhile.
    bool take_silence() { return std::exchange(was_silent_, false); }
    const sip_reg_subscription& subscription() const { return subscription_; }

    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t timer) override;
    void recv_response(sip_tac& tac, SIPMessage& response) override;
    void recv_timeout(sip_transaction& transaction, SIPMessage& request, bool proceeding) override;
    void recv_notify(sip_tas& tas, SIPMessage& notify) override;

    std::string get_user_agent() override;
    std::string get_local_addr_text() override { return lib_string("%#a", identity_.local.addr); }
    uint16_t get_local_port() override { return identity_.local.port; }

    // ---- For sip_reg_subscription

    std::string new_from() const; // From header with a new tag
    std::string server_uri() const { return lib_string("sip:%s", identity_.domain); }
    void ended_by_server();

    trace_switch note; // enabled by "/dbg-trace"
    sip_provider& provider;
    const sip_reg_identity& identity = identity_;
    const sip_reg_server& server = server_;
    sip_reg_login login{provider};

private:
    static constexpr context_t timer_id = ~context_t{0}; // never the number of a subscription

    static void describe(const void* object, packet& into);

    void change_state(state_id next);
    void begin();
    void start_timer(uint32_t seconds) { timer_.start(seconds * ticks_per_second); }
    void report_down(sip_down_reason reason, str::view message = {}, unsigned code = 0);
    void fail(state_id next);
    void turn_to_next_server();
    bool keeps_connection() const;
    void close_connection();

    // REGISTER requests
    void send_register(uint32_t expires);
    sip_socket_addr find_local_address();
    void on_no_local_address();
    void recv_register_response(sip_tac& tac, SIPMessage& response);
    void on_accepted(const sip_tac& tac, const SIPMessage& ok);
    uint32_t read_contacts(const SIPMessage& ok, const sip_socket_addr& seen_as);
    void on_refused(const SIPMessage& response);
    void on_redirected(const SIPMessage& response);
    void on_unauthorized(unsigned code);
    void on_silence(unsigned transport_error, bool proceeding);

    const sip_signaling& sig_app_;
    state_id state_ = state_id::idle;
    sip_reg_config config_;
    sip_reg_server server_;
    sip_reg_identity identity_;
    sys_timer timer_{*this, timer_id}; // runs until the next REGISTER is due

    text call_id_;
    serial_ptr<sip_tac> pending_;
    // True if the state is Unregistering only to test whether the server is back.
    bool probing_ = false;
    tsip_conn_ref connection_;
    bool nat_detected_ = false;
    bool was_silent_ = false;
    ras_event_registration_up last_up_;

    // Counters of consecutive events.
    unsigned failures_ = 0, timeouts_ = 0, tries_without_address_ = 0;
    unsigned last_failure_ = 0; // response code of the last failure

    sip_reg_subscription subscription_{*this};
};

} // namespace tarv_os
