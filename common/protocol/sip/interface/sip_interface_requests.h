// Requests outside of calls that an interface sends and receives.
#pragma once

#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"

namespace tarv_os {

class sip_interface_requests final : public sip_transaction_user {
public:
    explicit sip_interface_requests(sip_signaling& sig_app);

    void recv_options(sip_tas& tas, SIPMessage& request) override;
    // Defined in service/sip_server_notify.cpp.
    void recv_notify(sip_tas& tas, SIPMessage& notify) override;
    void recv_response(sip_tac& tac, SIPMessage& response) override;
    void recv_timeout(sip_transaction& transaction, SIPMessage& request, bool proceeding) override;

    std::string get_user_agent() override;
    std::string get_local_addr_text() override;
    uint16_t get_local_port() override;

    sip_tac& create(const sip_destination& to) { return sip_tac::create(*this, cseq_++, to); }
    sip_tac& send_options(const sip_destination& to, const SIP_Body& body);
    // Repeats a challenged request with credentials, but only once. Returns false if the request
    // isn't repeated.
    bool answer_challenge(sip_tac& tac, const SIPMessage& response, str::view uri);

private:
    // These functions handle the results of requests that were sent for calls.
    void on_forwarding_result(const sip_transaction& service, bool accepted); // defined in service/
    // Defined in call/sip_soft_key.cpp.
    void on_refer_response(sip_tac& refer, const SIPMessage& response);

    sip_signaling& sig_app_;
    uint32_t cseq_;
};

} // namespace tarv_os
