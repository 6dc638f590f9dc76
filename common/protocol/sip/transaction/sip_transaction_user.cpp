#include "common/protocol/sip/transaction/sip_transaction_user.h"

#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transaction/sip_transaction_table.h"

namespace tarv_os {

sip_transaction_user sip_default_user;

sip_transaction_user::~sip_transaction_user() {
    sip_transaction_table::forget(*this, nullptr);
}

uint32_t sip_transaction_user::next_cseq() {
    return last_cseq_ = sip_next_sequence(last_cseq_);
}

void sip_transaction_user::recv_reject(sip_tac_invite& invite, SIPMessage&) {
    invite.xmit_ack_request();
}

} // namespace tarv_os
