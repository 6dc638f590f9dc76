#include "common/protocol/sip/transaction/sip_transaction_table.h"

#include "common/protocol/sip/message/sip_headers_dialog.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"
#include "common/protocol/sip/transport/sip_transport.h"

namespace tarv_os {

// Key by which messages find their transaction.
struct sip_transaction_table::key {
    bool client = false;
    sip_method method = sip_method::none;
    uint32_t cseq = 0;
    std::string_view call_id;
    size_t fingerprint = 0; // hash of all bytes of the request; 0 in the index by CSeq

    static key of(const sip_transaction& transaction, const by_cseq&) {
        return {.client = transaction.is_client(),
                .method = transaction.method_,
                .cseq = transaction.cseq_,
                .call_id = transaction.call_id_};
    }
    static key of(const sip_transaction& transaction, const by_request&) {
        return {.method = transaction.method_,
                .cseq = transaction.cseq_,
                .call_id = transaction.call_id_,
                .fingerprint = transaction.fingerprint_};
    }

    size_t hash() const {
        constexpr size_t prime = 0x100000001b3;
        const size_t sum = size_t{cseq} << 9 | static_cast<size_t>(method) << 1 | client;
        return sum * prime + (std::hash<std::string_view>()(call_id) ^ fingerprint);
    }
    bool operator==(const key&) const = default;
};

template <class Link>
sip_transaction* sip_transaction_table::index<Link>::find(const key& wanted) const {
    const auto found = lists_.find(wanted.hash());
    if (found == lists_.end())
        return nullptr;
    for (sip_transaction& transaction : found->second)
        if (key::of(transaction, *this) == wanted)
            return &transaction;
    return nullptr;
}

template <class Link>
void sip_transaction_table::index<Link>::put(sip_transaction& transaction) {
    lists_[key::of(transaction, *this).hash()].put_tail(transaction);
}

template <class Link>
void sip_transaction_table::index<Link>::remove(sip_transaction& transaction) {
    if (!transaction.Link::in_list())
        return;
    const auto found = lists_.find(key::of(transaction, *this).hash());
    found->second.remove(transaction);
    if (found->second.empty())
        lists_.erase(found);
}

sip_transaction* sip_transaction_table::find(const SIPMessage& message) const {
    const SIP_CSeq cseq(message);
    key wanted{.client = message.is_response(),
               .method = cseq.method,
               .cseq = cseq.number,
               .call_id = message.call_id()};
    if (wanted.client)
        return by_cseq_.find(wanted);
    if (wanted.method == sip_method::ack) {
        wanted.method = sip_method::invite;
        return by_cseq_.find(wanted);
    }
    wanted.fingerprint = message.fingerprint();
    return by_request_.find(wanted);
}

void sip_transaction_table::put_in_indexes(sip_transaction& transaction) {
    if (transaction.kind() != sip_transaction::kind_id::tas)
        by_cseq_.put(transaction);
    if (!transaction.is_client())
        by_request_.put(transaction);
}

void sip_transaction_table::remove_from_indexes(sip_transaction& transaction) {
    by_cseq_.remove(transaction);
    by_request_.remove(transaction);
}

void sip_transaction_table::add(std::unique_ptr<sip_transaction> transaction) {
    const bool client = transaction->is_client();
    sip_transaction_user& user = transaction->user();
    (client ? user.client_transactions_ : user.server_transactions_).put_tail(*transaction);
    (client ? clients_ : servers_).put_tail(std::move(transaction));
}

std::unique_ptr<sip_transaction> sip_transaction_table::remove(sip_transaction& transaction) {
    remove_from_indexes(transaction);
    transaction.transaction_of_owner::remove();
    transaction.transaction_by_memory::remove();
    return (transaction.is_client() ? clients_ : servers_).remove(transaction);
}

void sip_transaction_table::forget_user(sip_transaction_user& user) {
    forget(user, this);
}

void sip_transaction_table::forget(sip_transaction_user& user,
                                   const sip_transaction_table* only_in) {
    for (const auto* transactions : {&user.client_transactions_, &user.server_transactions_})
        for (sip_transaction& transaction : *transactions)
            if (!only_in || &transaction.transport()->transactions() == only_in)
                transaction.lose_owner();
}

void sip_transaction_table::remember_answer(const sip_transaction& request) {
    constexpr size_t most = 5000; // enough for half a minute, with up to 150 ended calls a second
    const answer sent{.number = request.number(), .code = request.response()->response_code()};
    if (!answers_.insert_or_assign(request.fingerprint_, sent).second)
        return;
    remembered_.push_back(request.fingerprint_);
    if (remembered_.size() <= most)
        return;
    answers_.erase(remembered_.front());
    remembered_.pop_front();
}

std::optional<sip_transaction_table::answer>
sip_transaction_table::remembered_answer(const SIPMessage& repeat) const {
    const auto found = answers_.find(repeat.fingerprint());
    return found == answers_.end() ? std::nullopt : std::optional(found->second);
}

void sip_transaction_table::clear() {
    for (const transaction_list* transactions : {&clients_, &servers_})
        while (sip_transaction* transaction = transactions->first())
            transaction->end_in(*this);
}

} // namespace tarv_os
