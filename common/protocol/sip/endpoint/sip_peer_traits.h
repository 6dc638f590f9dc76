// What a peer has shown of itself.
#pragma once

#include "common/protocol/sip/message/sip_tables.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

struct sip_peer_traits {
    bool same_make = false;       // a device of ours
    bool rtc_client = false;      // wants reliable provisional responses
    bool multipoint_unit = false; // is called by the dialled number, not by its Contact
    bool allows_update = false, allows_info = false, allows_prack = false;
    bool accepts_qsig = true;
    bool supports_is_composing = false;
    sip_option_tag_set supported;

    void read_register(const SIPMessage& request);
    void read_invite(const SIPMessage& invite); // that opens a call
    void read_connect(const SIPMessage& ok);    // the 2xx to an INVITE
};

} // namespace tarv_os
