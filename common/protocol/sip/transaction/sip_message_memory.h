// Frees transactions when their messages hold too much memory.
#pragma once

#include <cstddef>

namespace tarv_os {

class sip_transaction;

// Shared by all transports, like the memory count of SIPMessage. A transaction is examined once for
// each message that it has sent or received, however many others there are.
class sip_message_memory {
public:
    static void record_message(sip_transaction& of);

    // Frees memory until messages hold no more than the limit, in this order:
    //  1. Ends transactions that are complete: a retransmission is answered without them. All
    //     others give back unused buffer space. No peer notices any of this.
    //  2. Gives up rejections of new calls that were sent three times without an ACK, and all
    //     lamp notifications to a phone that hasn't confirmed the first after three attempts.
    static void reduce_to(size_t limit);
};

} // namespace tarv_os
