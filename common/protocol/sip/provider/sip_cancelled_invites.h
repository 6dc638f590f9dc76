// Ends calls that are answered although their CANCEL has been sent (RFC 3261, section 15).
#pragma once

#include "common/protocol/sip/transaction/sip_transaction_user.h"

#include <map>

namespace tarv_os {

// Neither call nor endpoint waits for the final response to a cancelled INVITE, so their port does.
// It remembers the latest ones, and sends nothing for any other 2xx.
class sip_cancelled_invites final : public sip_transaction_user {
public:
    void remember(const sip_tac_invite& invite, const sip_auth_data& auth);
    void remember(sip_transaction_user& caller, std::string_view call_id, uint32_t cseq,
                  const sip_auth_data& auth);
    // Handles a final response without a transaction, after its ACK has been sent. Answers a 2xx
    // with a BYE.
    void recv_final(const SIPMessage& response, const sip_destination& source);

    std::string get_local_addr_text() override { return local_addr_; }
    uint16_t get_local_port() override { return local_port_; }

private:
    static constexpr size_t max_entries = 1000;

    using key = std::pair<std::string, uint32_t>; // Call-ID and CSeq number
    struct entry {
        uint64_t age = 0; // its key in by_age_
        std::string local_addr;
        uint16_t local_port = 0;
        sip_auth_data auth;
    };

    std::optional<entry> take(const key& invite);

    std::map<key, entry> entries_;
    std::map<uint64_t, key> by_age_;
    uint64_t count_ = 0;
    std::string local_addr_; // for the BYE that is being built
    uint16_t local_port_ = 0;
};

} // namespace tarv_os
