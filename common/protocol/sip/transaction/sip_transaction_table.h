// The transactions of one transport.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/sip/transaction/sip_transaction.h"

#include <deque>
#include <unordered_map>

namespace tarv_os {

// Owns transactions from creation to end. No operation gets slower as their number grows.
class sip_transaction_table {
public:
    using transaction_list = owning_list<sip_transaction, detail::transaction_of_transport>;

    ~sip_transaction_table() { clear(); }

    // Oldest first.
    const transaction_list& clients() const { return clients_; }
    const transaction_list& servers() const { return servers_; }

    // The transaction that a received message belongs to, or null. Responses and ACKs match the
    // oldest transaction with their CSeq and Call-ID. Any other request matches only as a
    // retransmission, byte for byte. An INVITE that has its ACK is no longer found.
    sip_transaction* find(const SIPMessage& message) const;

    // The owner's transactions go to sip_default_user and are cancelled. Those that only their
    // owner could bring to an end, such as requests without final response, end silently.
    void forget_user(sip_transaction_user& user);

    // Remembers the response code of a transaction that was freed to save memory, so that
    // retransmissions get the same code. Only the latest are kept; 0 if there is none.
    void remember_answer(const sip_transaction& request);
    unsigned remembered_code(const SIPMessage& repeat) const;

    void clear(); // all end silently

private:
    friend class sip_transaction;
    friend class sip_transaction_user;

    struct key;

    template <class Link>
    class index {
    public:
        sip_transaction* find(const key& wanted) const; // the oldest
        void put(sip_transaction& transaction);
        void remove(sip_transaction& transaction); // nothing when it isn't here

    private:
        // By the hash of their keys; oldest first. No list in here is empty.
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
    by_cseq by_cseq_;       // clients, and servers of an INVITE
    by_request by_request_; // servers

    std::unordered_map<size_t, unsigned> remembered_codes_; // by the fingerprints of the requests
    std::deque<size_t> remembered_;                         // these fingerprints, oldest first
};

} // namespace tarv_os
