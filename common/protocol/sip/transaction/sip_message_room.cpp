#include "common/protocol/sip/transaction/sip_message_room.h"

#include "common/protocol/sip/message/sip_headers_event.h"
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transaction/sip_tas.h"
#include "common/protocol/sip/transaction/sip_transaction_table.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"
#include "common/protocol/sip/transport/sip_transport.h"

#include <algorithm>

namespace tarv_os {

using transactions_by_room = list<sip_transaction, detail::transaction_by_room>;

// Oldest first.
static constinit transactions_by_room to_look_at;
static constinit transactions_by_room unheard;

void sip_message_room::note_message(sip_transaction& of) {
    of.transaction_by_room::remove();
    to_look_at.put_tail(of);
}

// ---- Completed transactions

// The response to a retransmission after its transaction has been freed.
enum class repeat_gets : uint8_t {
    another_answer,
    the_same_again, // as a new request
    its_code, // remembered by the port, so that no digit counts twice and no phone rings again
};

static repeat_gets without_transaction(const sip_transaction& request) {
    constexpr std::array<unsigned, 7> refused_again = {400, 401, 403, 404, 405, 407, 481};
    constexpr sip_set<sip_method> answered_shortly = {sip_method::bye, sip_method::cancel,
                                                      sip_method::info, sip_method::message};
    if (request.is_client() || !request.is_final() || !request.response())
        return repeat_gets::another_answer;
    const unsigned code = request.response()->response_code();
    if (request.method() == sip_method::options || std::ranges::count(refused_again, code))
        return repeat_gets::the_same_again;
    return code >= 400 || answered_shortly.has(request.method()) ? repeat_gets::its_code
                                                                 : repeat_gets::another_answer;
}

static bool is_over(const sip_transaction& transaction, repeat_gets answer) {
    switch (transaction.kind()) {
    case sip_transaction::kind_id::tac:
        return false; // it ends with its response
    case sip_transaction::kind_id::tac_invite:
        return static_cast<const sip_tac_invite&>(transaction).has_done_its_part();
    case sip_transaction::kind_id::tas:
        return answer != repeat_gets::another_answer;
    case sip_transaction::kind_id::tas_invite:
        break;
    }
    const auto& invite = static_cast<const sip_tas_invite&>(transaction);
    // A call waits for the ACK of a re-INVITE that it has refused.
    const bool awaited = invite.in_dialog && answer == repeat_gets::its_code;
    return invite.has_its_ack() ||
           (answer != repeat_gets::another_answer && !awaited && !invite.has_sent_provisional());
}

// ---- Unanswered messages

static bool is_lamp(const sip_transaction& request) {
    using enum sip_event_package;
    constexpr std::array lamps = {dialog, presence, message_summary, reg};
    return request.method() == sip_method::notify && request.is_client() &&
           std::ranges::count(lamps, SIP_Event(*request.request()).package);
}

// True after three attempts without an answer: one or two datagrams may get lost.
static bool was_sent_in_vain(const sip_transaction& request) {
    return request.is_client() && request.state() == sip_transaction::state_id::trying &&
           static_cast<const sip_client_transaction&>(request).was_sent_enough();
}

// Otherwise each lamp's NOTIFY to an unreachable phone would be retransmitted for half a minute.
static bool is_unheard_lamp(const sip_transaction& request) {
    if (!is_lamp(request))
        return false;
    const sip_transaction* const first = request.user().oldest_request(); // none without an owner
    return was_sent_in_vain(request) || (first && was_sent_in_vain(*first));
}

static bool is_unheard_refusal(const sip_transaction& request) {
    if (request.kind() != sip_transaction::kind_id::tas_invite || !request.response() ||
        request.response()->response_code() < 300)
        return false;
    const auto& invite = static_cast<const sip_tas_invite&>(request);
    return invite.was_answered_enough() && !invite.in_dialog;
}

// Reports a NOTIFY over UDP to its owner as timed out, so that an unregistered subscriber loses its
// subscription. Over TCP there may have been no time for an answer.
static void give_up(sip_transaction& unheard) {
    if (unheard.is_client() && !unheard.transport()->reliable())
        unheard.transport_error(sip_no_transport_error);
    else
        unheard.abandon();
}

void sip_message_room::make(size_t limit) {
    const auto oldest_of = [limit](transactions_by_room& all) {
        return SIPMessage::allocations().alloc_size > limit ? all.get_head() : nullptr;
    };
    while (sip_transaction* const oldest = oldest_of(to_look_at)) {
        const repeat_gets answer = without_transaction(*oldest);
        if (is_over(*oldest, answer)) {
            if (answer == repeat_gets::its_code)
                oldest->transport()->transactions().remember_answer(*oldest);
            oldest->abandon();
            continue;
        }
        oldest->fit();
        if (is_unheard_refusal(*oldest))
            unheard.put_tail(*oldest);
        else if (is_unheard_lamp(*oldest)) // its oldest request ends last: the phone may return
            oldest == oldest->user().oldest_request() ? unheard.put_tail(*oldest)
                                                      : unheard.put_head(*oldest);
    }
    while (sip_transaction* const oldest = oldest_of(unheard))
        give_up(*oldest);
}

} // namespace tarv_os
