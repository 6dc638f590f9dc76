#include "common/protocol/sip/transaction/sip_message_memory.h"

#include "common/protocol/sip/message/sip_headers_event.h"
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transaction/sip_tas.h"
#include "common/protocol/sip/transaction/sip_transaction_table.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"
#include "common/protocol/sip/transport/sip_transport.h"

#include <algorithm>

namespace tarv_os {

using transactions_by_memory = list<sip_transaction, detail::transaction_by_memory>;

// Oldest first.
static constinit transactions_by_memory to_look_at;
static constinit transactions_by_memory unanswered;

void sip_message_memory::record_message(sip_transaction& of) {
    of.transaction_by_memory::remove();
    to_look_at.put_tail(of);
}

// ---- Completed transactions

// What a retransmission gets after its transaction has been freed.
enum class freed_answer : uint8_t {
    different,       // so the transaction must stay
    served_again,    // the request is handled as a new one, with the same result
    remembered_code, // by the port: otherwise a digit might count twice, or a phone ring again
};

static freed_answer answer_after_freeing(const sip_transaction& request) {
    constexpr sip_set<sip_method> plainly_confirmed = {sip_method::bye, sip_method::cancel,
                                                       sip_method::info, sip_method::message};
    if (request.is_client() || !request.is_final() || !request.response())
        return freed_answer::different;
    const unsigned code = request.response()->response_code();
    if (request.method() == sip_method::options || sip_is_challenge(code)) // it needs a nonce
        return freed_answer::served_again;
    return code >= 400 || plainly_confirmed.has(request.method()) ? freed_answer::remembered_code
                                                                  : freed_answer::different;
}

static bool is_over(const sip_transaction& transaction, freed_answer answer) {
    switch (transaction.kind()) {
    case sip_transaction::kind_id::tac:
        return false; // it ends with its response
    case sip_transaction::kind_id::tac_invite:
        return static_cast<const sip_tac_invite&>(transaction).can_be_freed();
    case sip_transaction::kind_id::tas:
        return answer != freed_answer::different;
    case sip_transaction::kind_id::tas_invite:
        break;
    }
    const auto& invite = static_cast<const sip_tas_invite&>(transaction);
    // A call waits for the ACK of a re-INVITE that it has refused.
    const bool awaited = invite.in_dialog && answer == freed_answer::remembered_code;
    return invite.has_its_ack() ||
           (answer != freed_answer::different && !awaited && !invite.has_sent_provisional());
}

// ---- Unanswered messages

static bool is_lamp(const sip_transaction& request) {
    using enum sip_event_package;
    constexpr std::array lamps = {dialog, presence, message_summary, reg};
    return request.method() == sip_method::notify && request.is_client() &&
           std::ranges::count(lamps, SIP_Event(*request.request()).package);
}

// True after three attempts without an answer: one or two datagrams may get lost.
static bool is_unanswered_after_retries(const sip_transaction& request) {
    return request.is_client() && request.state() == sip_transaction::state_id::trying &&
           static_cast<const sip_client_transaction&>(request).was_sent_three_times();
}

// Otherwise each lamp's NOTIFY to an unreachable phone would be retransmitted for half a minute.
static bool is_unanswered_lamp(const sip_transaction& request) {
    if (!is_lamp(request))
        return false;
    const sip_transaction* const first = request.user().oldest_request(); // none without an owner
    return is_unanswered_after_retries(request) || (first && is_unanswered_after_retries(*first));
}

static bool is_unacknowledged_rejection(const sip_transaction& request) {
    if (request.kind() != sip_transaction::kind_id::tas_invite || !request.response() ||
        request.response()->response_code() < 300)
        return false;
    const auto& invite = static_cast<const sip_tas_invite&>(request);
    return invite.was_answered_three_times() && !invite.in_dialog;
}

// Reports a NOTIFY over UDP to its owner as timed out, so that an unregistered subscriber loses its
// subscription. Over TCP there may have been no time for an answer.
static void give_up(sip_transaction& unanswered) {
    if (unanswered.is_client() && !unanswered.transport()->reliable())
        unanswered.transport_error(sip_no_transport_error);
    else
        unanswered.abandon();
}

void sip_message_memory::reduce_to(size_t limit) {
    const auto oldest_of = [limit](transactions_by_memory& all) {
        return SIPMessage::allocations().alloc_size > limit ? all.get_head() : nullptr;
    };
    while (sip_transaction* const oldest = oldest_of(to_look_at)) {
        const freed_answer answer = answer_after_freeing(*oldest);
        if (is_over(*oldest, answer)) {
            if (answer == freed_answer::remembered_code)
                oldest->transport()->transactions().remember_answer(*oldest);
            oldest->abandon();
            continue;
        }
        oldest->shrink_to_fit();
        if (is_unacknowledged_rejection(*oldest))
            unanswered.put_tail(*oldest);
        else if (is_unanswered_lamp(*oldest)) // its oldest request ends last: the phone may return
            oldest == oldest->user().oldest_request() ? unanswered.put_tail(*oldest)
                                                      : unanswered.put_head(*oldest);
    }
    while (sip_transaction* const oldest = oldest_of(unanswered))
        give_up(*oldest);
}

} // namespace tarv_os
