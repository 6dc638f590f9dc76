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

// Transactions in the order of their last message, the oldest first.
static constinit transactions_by_memory to_look_at;
static constinit transactions_by_memory unanswered;

void sip_message_memory::record_message(sip_transaction& of) {
    of.transaction_by_memory::remove();
    to_look_at.put_tail(of);
}

// ---- Completed transactions

// The answer that a retransmitted request would get if its transaction had been freed.
enum class freed_answer : uint8_t {
    different, // so the transaction must not be freed
    // The request is handled as a new one, with the same result.
    served_again,
    // The port sends the same code again, so that no digit counts twice and no phone rings twice.
    remembered_code,
};

static freed_answer answer_after_freeing(const sip_transaction& request) {
    constexpr sip_set<sip_method> plainly_confirmed = {sip_method::bye, sip_method::cancel,
                                                       sip_method::info, sip_method::message};
    if (request.is_client() || !request.is_final() || !request.response())
        return freed_answer::different;
    // If the request isn't in the index, its retransmission already counts as a new request.
    const bool matches_retransmission = request.transaction_by_request::in_list();
    const unsigned code = request.response()->response_code();
    if (!matches_retransmission || request.method() == sip_method::options ||
        sip_is_challenge(code))
        return freed_answer::served_again;
    return code >= 400 || plainly_confirmed.has(request.method()) ? freed_answer::remembered_code
                                                                  : freed_answer::different;
}

static bool is_over(const sip_transaction& transaction, freed_answer answer) {
    switch (transaction.kind()) {
    case sip_transaction::kind_id::tac:
        return false; // a client transaction ends with its response
    case sip_transaction::kind_id::tac_invite:
        return static_cast<const sip_tac_invite&>(transaction).can_be_freed();
    case sip_transaction::kind_id::tas:
        return answer != freed_answer::different;
    case sip_transaction::kind_id::tas_invite:
        break;
    }
    const auto& invite = static_cast<const sip_tas_invite&>(transaction);
    // The call waits for the ACK of a re-INVITE that it has rejected.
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

// True if three attempts got no answer. One or two datagrams may simply get lost.
static bool is_unanswered_after_retries(const sip_transaction& request) {
    return request.is_client() && request.state() == sip_transaction::state_id::trying &&
           static_cast<const sip_client_transaction&>(request).was_sent_three_times();
}

// A NOTIFY that only updates lamps or presence isn't worth half a minute of retransmissions to a
// phone that can't be reached.
static bool is_unanswered_lamp(const sip_transaction& request) {
    if (!is_lamp(request))
        return false;
    // Null if the request has no owner.
    const sip_transaction* const first = request.user().oldest_request();
    return is_unanswered_after_retries(request) || (first && is_unanswered_after_retries(*first));
}

static bool is_unacknowledged_rejection(const sip_transaction& request) {
    if (request.kind() != sip_transaction::kind_id::tas_invite || !request.response() ||
        request.response()->response_code() < 300)
        return false;
    const auto& invite = static_cast<const sip_tas_invite&>(request);
    return invite.was_answered_three_times() && !invite.in_dialog;
}

// Ends a NOTIFY without a response, or a rejected INVITE without its ACK. Over UDP, the owner of
// the NOTIFY is notified, and ends the subscription if the subscriber isn't registered. Over TCP it
// isn't notified, because the subscriber may only be slow.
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
        else if (!is_unanswered_lamp(*oldest))
            continue;
        else if (oldest == oldest->user().oldest_request()) // its state decides about the others
            unanswered.put_tail(*oldest);
        else
            unanswered.put_head(*oldest);
    }
    while (sip_transaction* const oldest = oldest_of(unanswered))
        give_up(*oldest);
}

} // namespace tarv_os
