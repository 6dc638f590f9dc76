#include "common/protocol/sip/transaction/sip_transaction.h"

#include "common/lib/enum_words.h"
#include "common/protocol/sip/transaction/sip_message_memory.h"
#include "common/protocol/sip/transaction/sip_transaction_table.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"
#include "common/protocol/sip/transport/sip_transport.h"
#include "common/protocol/sip/transport/tsip_connections.h"

namespace tarv_os {

sip_transaction_timer::sip_transaction_timer(serial& owner, uint32_t ticks)
    : timer_(owner, context()), interval_(ticks) {}

void sip_transaction_timer::start() {
    constexpr uint32_t too_long = 0xf0000000;
    if (interval_ >= too_long)
        return;
    timer_.start(interval_);
    interval_ *= 2;
}

// ---- Life

// Keeps the transaction and its messages alive while a handler runs. The transaction may be deleted
// when the outermost handler returns.
class sip_transaction::busy {
public:
    explicit busy(sip_transaction& transaction) : transaction_(transaction) {
        ++transaction_.handlers_running_;
    }
    busy(const busy&) = delete;
    busy& operator=(const busy&) = delete;

    ~busy() {
        // This check comes last, because a handler may still answer after deleting the owner.
        if (transaction_.handlers_running_ == 1 && transaction_.needs_lost_owner())
            transaction_.abandon();
        if (--transaction_.handlers_running_)
            return;
        transaction_.retired_.clear();
        const auto ended = std::move(transaction_.self_);
    }

private:
    sip_transaction& transaction_;
};

constexpr enum_words<sip_transaction::kind_id> transaction_serial_names{
    "SIP_TAC", "SIP_TAC_INVITE", "SIP_TAS", "SIP_TAS_INVITE"};

static sip_transport& transport_of_user(const sip_transaction_user& user) {
    if (!user.transport)
        assertion_failed("No transport for the transaction!");
    return *user.transport;
}

sip_transaction::sip_transaction(kind_id kind, sip_transaction_user& user,
                                 const sip_destination& to)
    : serial(transport_of_user(user).stack().stack_serial(), transaction_serial_names[kind], 0),
      kind_(kind), user_(&user), transport_(user.transport), reliable_(transport_->reliable()),
      remote_addr_(to.addr), remote_port_(to.port),
      remote_name_(to.name), source_{.connection = to.connection, .port = to.alt_port} {
    trace = transport_->stack().traces.debug;
    ++live_;
    trace_count("sip_transaction");
}

sip_transaction::~sip_transaction() {
    request_.reset();
    response_.reset();
    --live_;
    trace_count("~sip_transaction");
}

void sip_transaction::trace_count(const char* function) const {
    const auto kind_name = std::string_view(name()).substr(std::string_view("SIP_").size());
    trace("sip_transaction::%s(%s) [%u] msg-allocs=%u ...", function, kind_name, live_,
          SIPMessage::allocations().messages);
}

void sip_transaction::enlist(std::unique_ptr<sip_transaction> made) {
    sip_transaction_table& table = made->transport_->transactions();
    table.add(std::move(made));
}

void sip_transaction::identify(sip_method method, uint32_t cseq, std::string_view call_id,
                               size_t fingerprint) {
    sip_transaction_table& table = transport_->transactions();
    table.remove_from_indexes(*this);
    method_ = method;
    cseq_ = cseq;
    call_id_ = call_id;
    fingerprint_ = fingerprint;
    if (method != sip_method::none)
        table.put_in_indexes(*this);
}

void sip_transaction::remove_from_indexes() {
    transport_->transactions().remove_from_indexes(*this);
}

void sip_transaction::destroy() {
    if (!ended())
        before_destroy();
    abandon();
}

void sip_transaction::abandon() {
    if (!ended())
        end_in(transport_->transactions());
}

void sip_transaction::end_in(sip_transaction_table& table) {
    const busy ending(*this);
    state_ = state_id::terminated;
    stop_timers();
    self_ = table.remove(*this);
    user_ = &sip_default_user;
    transport_ = nullptr;
}

void sip_transaction::lose_owner() {
    const busy cancelling(*this);
    transaction_of_owner::remove();
    user_ = &sip_default_user;
    cancel();
    if (!ended())
        sip_message_memory::record_message(*this); // the transaction may be complete now
}

// True if no timer would ever end this transaction: it waits for an owner that is gone.
bool sip_transaction::needs_lost_owner() const {
    if (ended() || user_ != &sip_default_user)
        return false;
    return is_client() ? state_ == state_id::idle || state_ == state_id::terminated : !is_final();
}

void sip_transaction::retire(std::unique_ptr<SIPMessage>& message) {
    if (message && handlers_running_)
        retired_.push_back(std::move(message));
    message.reset();
}

void sip_transaction::shrink_to_fit() {
    for (SIPMessage* message : {request_.get(), response_.get()})
        if (message)
            message->shrink_to_fit();
}

// ---- Messages, timers and errors

void sip_transaction::receive(std::unique_ptr<SIPMessage> message, const sip_source& from) {
    const busy receiving(*this);
    const bool was_multicast = source_.multicast;
    source_ = from;
    source_.multicast |= was_multicast;
    on_message(message);
    if (!ended())
        sip_message_memory::record_message(*this);
}

void sip_transaction::deliver_again() {
    const busy delivering(*this);
    deliver();
}

void sip_transaction::transport_error(unsigned code) {
    const busy failing(*this);
    error_code_ = code;
    on_transport_error();
}

void sip_transaction::serial_timeout(context_t context) {
    const busy expiring(*this);
    on_timer(context);
}

// ---- Sending

sip_destination sip_transaction::destination() const {
    return {.connection = source_.connection,
            .addr = remote_addr_,
            .port = remote_port_,
            .alt_port = source_.port,
            .name = remote_name_};
}

void sip_transaction::set_remote(const ip_addr& address, uint16_t port) {
    remote_addr_ = address;
    remote_port_ = port;
}

void sip_transaction::set_auth_data(sip_auth_data& auth, sip_method method) {
    auth_text_ = auth.next_authorization(sip_method_name(method));
    auth_row_ = sip_credentials_row(sip_challenger_of(auth.status));
    if (auth)
        trace("sip_transaction::set_auth_data() data_len=%u scheme=%i auth_type=%u",
              auth_text_.size(), auth.scheme, auth.status);
}

std::unique_ptr<SIPMessage> sip_transaction::new_message(size_t length) const {
    const sip_message_options options{.trace = transport_->stack().traces.message};
    return std::make_unique<SIPMessage>(length, options);
}

void sip_transaction::add_product(SIPMessage& message, sip_header row) const {
    std::string product = user_->get_user_agent();
    if (product.empty())
        product = sip_default_user_agent();
    if (!product.empty())
        message.add_header(row, product);
}

bool sip_transaction::xmit(SIPMessage& message) {
    if (!ended())
        sip_message_memory::record_message(*this);
    if (!transport_ || !remote_port_ || ip_addr_is_any(remote_addr_)) {
        debug::printf(
            "sip_transaction::xmit() transport=0x%X remote_recv_addr=%a remote_recv_port=%u",
            static_cast<const void*>(transport_), remote_addr_, remote_port_);
        return false;
    }
    if (message.is_request()) {
        source_.multicast |= remote_addr_ == sip_multicast_addr;
        if (!auth_text_.empty())
            message.set_auth_header(auth_row_, auth_text_);
    }
    // A response uses the connection of its request (RFC 3261, section 18.2.2). The owner's
    // connection may be dead: perhaps that is why the peer has opened a new one.
    if (reliable_ && (message.is_request() || !transport_->connections().is_up(source_.connection)))
        if (const tsip_conn_ref of_owner = user_->get_connection())
            source_.connection = of_owner;
    return transport_->xmit(message, this, destination());
}

// ---- Texts

const char* sip_transaction::state_name() const {
    constexpr enum_words<state_id> names{"Idle",      "Trying",     "Proceeding",
                                         "Completed", "Terminated", "Confirmed"};
    const bool calling = state_ == state_id::trying && kind_ == kind_id::tac_invite;
    return calling ? "Calling" : names[state_];
}

std::string_view sip_transaction::cseq_text() const {
    return request_ ? request_->header(sip_header::cseq) : std::string_view();
}

} // namespace tarv_os
