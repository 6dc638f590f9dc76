// Limits the memory used by SIP messages.
#pragma once

#include <cstddef>

namespace tarv_os {

class sip_transaction;

// One limit applies to the messages of all transports together. However many transactions there
// are, each is examined only once for each message that it has sent or received.
class sip_message_memory {
public:
    static void record_message(sip_transaction& of);

    // Frees memory until all messages together use no more than `limit` bytes:
    //  1. Ends completed transactions whose retransmissions can be answered without them, and frees
    //     unused buffer space of all others. Peers don't notice this.
    //  2. Gives up rejections of new calls that were sent three times without an ACK, and all lamp
    //     notifications to a phone that didn't answer the first one after three attempts.
    static void reduce_to(size_t limit);
};

} // namespace tarv_os
