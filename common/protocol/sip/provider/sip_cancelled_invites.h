// Ends calls that were answered although we have sent a CANCEL (RFC 3261, section 15).
#pragma once

#include "common/protocol/sip/transaction/sip_transaction_user.h"

#include <map>

namespace tarv_os {

// After a CANCEL, neither call nor endpoint waits for the final response, so the port does. It
// remembers the last cancelled INVITEs, and ignores 2xx responses to all others.
class sip_cancelled_invites final : public sip_transaction_user {
public:
    void remember(const sip_tac_invite& invite, const sip_auth_data& auth);
    void remember(sip_transaction_user& caller, std::string_view call_id, uint32_t cseq,
                  const sip_auth_data& auth);
    // Handles a final response that matches no transaction, after its ACK has been sent. A 2xx gets
    // a BYE.
    void recv_final(const SIPMessage& response, const sip_destination& source);

    std::string get_local_addr_text() override { return local_addr_; }
    uint16_t get_local_port() override { return local_port_; }

private:
    static constexpr size_t max_entries = 1000;

    using key = std::pair<std::string, uint32_t>; // Call-ID and CSeq number
    struct entry {
        uint64_t age = 0; // key of this entry in by_age_
        std::string local_addr;
        uint16_t local_port = 0;
        sip_auth_data auth;
    };

    std::optional<entry> take(const key& invite);

    std::map<key, entry> entries_;
    std::map<uint64_t, key> by_age_;
    uint64_t count_ = 0;
    std::string local_addr_; // local address for the BYE that is being created
    uint16_t local_port_ = 0;
};

} // namespace tarv_os
