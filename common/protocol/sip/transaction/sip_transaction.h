// The base of client and server transactions (RFC 3261, section 17).
#pragma once

#include "common/lib/list.h"
#include "common/os/serial_ptr.h"
#include "common/os/timer.h"
#include "common/protocol/sip/message/sip_message.h"
#include "common/protocol/sip/transaction/sip_auth_data.h"
#include "common/protocol/sip/transaction/sip_dialog.h"
#include "common/protocol/sip/transport/sip_protocol.h"

namespace tarv_os {

class sip_transaction_table;
class sip_transaction_user;
class sip_transport;

// The origin of a received message.
struct sip_source {
    tsip_conn_ref connection; // empty for UDP
    ip_addr address;
    uint16_t port = 0;
    bool multicast = false; // the message was sent to the SIP multicast address
    ip_addr local;          // our address to which the message was sent
};

// Each start doubles the interval of the next one. The timer's context is the address of this
// object.
class sip_transaction_timer {
public:
    static constexpr uint32_t never = 0xffffffff;

    sip_transaction_timer(serial& owner, uint32_t ticks);

    void start();
    // Starts the timer without changing the interval.
    void start_once(uint32_t ticks) { timer_.start(ticks); }
    void stop() { timer_.stop(); }
    void set_interval(uint32_t ticks) { interval_ = ticks; }
    uint32_t interval() const { return interval_; } // interval for the next start
    bool is(context_t expired) const { return expired == context(); }

private:
    context_t context() const { return reinterpret_cast<context_t>(this); }

    p_timer timer_;
    uint32_t interval_;
};

namespace detail {

struct transaction_of_transport : list_element {};
struct transaction_of_owner : list_element {};
struct transaction_by_cseq : list_element {};
struct transaction_by_request : list_element {};
struct transaction_by_memory : list_element {};

} // namespace detail

// A transaction belongs to its transport and ends automatically when its timers expire. So all
// other objects must keep it in a serial_ptr. If it ends during a callback to its owner, it sends
// and reports nothing more, and is deleted after the callback.
class sip_transaction : public serial,
                        public detail::transaction_of_transport,
                        public detail::transaction_of_owner,
                        public detail::transaction_by_cseq,
                        public detail::transaction_by_request,
                        public detail::transaction_by_memory {
public:
    enum class kind_id : uint8_t { tac, tac_invite, tas, tas_invite };
    // For a sent INVITE, `trying` is traced as "Calling". A received INVITE starts in `proceeding`,
    // and its ACK leads to `confirmed`.
    enum class state_id : uint8_t { idle, trying, proceeding, completed, terminated, confirmed };

    ~sip_transaction() override;

    void remove_from_indexes(); // later messages no longer match this transaction

    // Number in the order of creation.
    uint64_t number() const { return number_; }
    static uint64_t newest() { return made_; }

    kind_id kind() const { return kind_; }
    bool is_client() const { return kind_ == kind_id::tac || kind_ == kind_id::tac_invite; }
    state_id state() const { return state_; }
    const char* state_name() const;
    bool is_final() const { return state_ >= state_id::completed; } // true after the final response

    sip_method method() const { return method_; } // method in the CSeq header
    uint32_t cseq() const { return cseq_; }
    const std::string& call_id() const { return call_id_; }

    // The request, or null. A received request is freed when its final response has been sent, and
    // an INVITE when its ACK has arrived. So read the request before you answer it.
    SIPMessage* request() const { return request_.get(); }
    SIPMessage* response() const { return response_.get(); } // last response that was kept

    sip_transaction_user& user() const { return *user_; }
    sip_transport* transport() const { return transport_; } // null after the end of the transaction

    // Destination of messages.
    const ip_addr& remote_addr() const { return remote_addr_; }
    uint16_t remote_port() const { return remote_port_; }
    sip_destination destination() const; // valid as long as the transaction
    void set_remote(const ip_addr& address, uint16_t port);

    // Source of the last received message.
    const ip_addr& source_addr() const { return source_.address; }
    uint16_t source_port() const { return source_.port; }
    tsip_conn_ref connection() const { return source_.connection; }
    bool multicast() const { return source_.multicast; }
    const ip_addr& local_addr() const { return source_.local; }

    // Error code of the failed connection; 0 if it didn't fail.
    unsigned error_code() const { return error_code_; }

    // Signs all requests sent from now on. `method` is only needed if it differs from the method of
    // the challenged request.
    void set_auth_data(sip_auth_data& auth, sip_method method = sip_method::none);
    bool is_signed() const { return !auth_text_.empty(); }

    // Stops retransmissions. An INVITE without a final response ends immediately.
    virtual void cancel() = 0;
    // Ends the transaction immediately. If a received request has no final response yet, sends 500.
    void destroy();
    // Ends the transaction immediately, without sending anything.
    void abandon();
    // Passes a received request to its owner again, because the owner had postponed it.
    void deliver_again();

    // ---- For sip_message_memory

    virtual void shrink_to_fit(); // frees unused buffer space of the messages

    // ---- For the transport

    void receive(std::unique_ptr<SIPMessage> message, const sip_source& from);
    void transport_error(unsigned code);
    void serial_timeout(context_t context) final;

protected:
    sip_transaction(kind_id kind, sip_transaction_user& user, const sip_destination& to);

    struct by_launch { // makes constructors callable by launch() only
        explicit by_launch() = default;
    };
    // Creates a transaction and passes it to its transport.
    template <class Transaction, class... Arguments>
    static Transaction& launch(Arguments&... arguments) {
        auto made = std::make_unique<Transaction>(by_launch(), arguments...);
        Transaction& transaction = *made;
        enlist(std::move(made));
        return transaction;
    }

    // These functions may call the owner, and may end the transaction. on_message() may take the
    // message.
    virtual void on_message(std::unique_ptr<SIPMessage>& message) = 0;
    virtual void on_timer(context_t expired) = 0;
    virtual void on_transport_error() {}
    virtual void deliver() {} // passes a received request to the owner

    virtual void before_destroy() {}
    virtual void stop_timers() = 0;

    bool ended() const { return !transport_; }
    bool reliable() const { return reliable_; } // true over TCP and TLS
    uint32_t by_protocol(uint32_t udp, uint32_t tcp) const { return reliable_ ? tcp : udp; }

    // Makes the transaction known to the transport's indexes, if the method isn't `none`. Only
    // received requests have a fingerprint.
    void identify(sip_method method, uint32_t cseq, std::string_view call_id,
                  size_t fingerprint = 0);

    std::unique_ptr<SIPMessage> new_message(size_t length) const;
    // Adds the product name as User-Agent or Server.
    void add_product(SIPMessage& message, sip_header row) const;
    bool xmit(SIPMessage& message);
    // Frees the message now, or when the running handlers have returned.
    void retire(std::unique_ptr<SIPMessage>& message);

    std::string_view cseq_text() const; // CSeq of the request, for traces

    state_id state_ = state_id::idle;
    std::unique_ptr<SIPMessage> request_, response_;

private:
    friend class sip_transaction_table;
    class busy;

    static void enlist(std::unique_ptr<sip_transaction> made);
    void trace_count(const char* function) const;
    void lose_owner();
    bool needs_lost_owner() const;
    void end_in(sip_transaction_table& table);

    const uint64_t number_ = ++made_;
    const kind_id kind_;
    sip_transaction_user* user_;
    sip_transport* transport_;
    const bool reliable_;

    ip_addr remote_addr_;
    uint16_t remote_port_;
    text remote_name_;
    // Source of the last received message. Until one arrives, has the connection and the
    // alternative port of the destination.
    sip_source source_;
    unsigned error_code_ = 0;

    sip_method method_ = sip_method::none;
    uint32_t cseq_ = 0;
    std::string call_id_;
    size_t fingerprint_ = 0;

    sip_header auth_row_ = sip_header::authorization;
    std::string auth_text_;

    static inline uint64_t made_ = 0;
    static inline unsigned live_ = 0;

    unsigned handlers_running_ = 0;
    // Old messages, and the ended transaction itself. They are freed when the last handler returns.
    std::vector<std::unique_ptr<SIPMessage>> retired_;
    std::unique_ptr<sip_transaction> self_;
};

} // namespace tarv_os
