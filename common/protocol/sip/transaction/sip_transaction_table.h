// The transactions of one transport.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/sip/transaction/sip_transaction.h"

#include <deque>
#include <optional>
#include <unordered_map>

namespace tarv_os {

// Owns all transactions of a transport. The time for each operation doesn't depend on their number.
class sip_transaction_table {
public:
    using transaction_list = owning_list<sip_transaction, detail::transaction_of_transport>;

    ~sip_transaction_table() { clear(); }

    // Transactions in the order of their creation.
    const transaction_list& clients() const { return clients_; }
    const transaction_list& servers() const { return servers_; }

    // Finds the transaction of a received message, or null. Responses and ACKs belong to the oldest
    // transaction with the same CSeq and Call-ID. Other requests only match as retransmissions,
    // byte for byte. An INVITE that has its ACK no longer matches.
    sip_transaction* find(const SIPMessage& message) const;

    // Passes the owner's transactions to sip_default_user and cancels them. Transactions that would
    // then never end, such as requests without a final response, end without sending anything.
    void forget_user(sip_transaction_user& user);

    // Remembers the response code of a transaction that was freed to save memory, so that
    // retransmissions get the same code. Only the latest codes are kept.
    struct answer {
        uint64_t number; // number of the transaction
        unsigned code;
    };
    void remember_answer(const sip_transaction& request);
    std::optional<answer> remembered_answer(const SIPMessage& repeat) const;

    void clear(); // ends all transactions without sending anything

private:
    friend class sip_transaction;
    friend class sip_transaction_user;

    struct key;

    template <class Link>
    class index {
    public:
        sip_transaction* find(const key& wanted) const; // returns the oldest match
        void put(sip_transaction& transaction);
        // Does nothing if the transaction isn't in this index.
        void remove(sip_transaction& transaction);

    private:
        // Lists of transactions whose keys have the same hash, in the order of creation. Empty
        // lists are removed.
        std::unordered_map<size_t, list<sip_transaction, Link>> lists_;
    };
    using by_cseq = index<detail::transaction_by_cseq>;
    using by_request = index<detail::transaction_by_request>;

    static void forget(sip_transaction_user& user, const sip_transaction_table* only_in);

    void add(std::unique_ptr<sip_transaction> transaction);
    std::unique_ptr<sip_transaction> remove(sip_transaction& transaction);
    void put_in_indexes(sip_transaction& transaction);
    void remove_from_indexes(sip_transaction& transaction);

    transaction_list clients_, servers_;
    by_cseq by_cseq_;       // contains client transactions, and received INVITEs
    by_request by_request_; // contains received requests

    std::unordered_map<size_t, answer> answers_; // the keys are fingerprints of requests
    std::deque<size_t> remembered_;              // the fingerprints in answers_, oldest first
};

} // namespace tarv_os
