// What goes first when the messages of all transactions hold too much memory.
#pragma once

#include <cstddef>

namespace tarv_os {

class sip_transaction;

// One for all transports, as the account that SIPMessage keeps. A transaction is looked at once for
// each message that it has sent or received, however many others there are.
class sip_message_room {
public:
    static void note_message(sip_transaction& of);

    // Until messages hold no more than the limit, in this order:
    //  1. Exchanges that are over go: a repeat gets its answer without them. All others give back
    //     the empty room in their buffers. Nobody misses any of this.
    //  2. Refusals of new calls that were sent three times without an ACK are given up, and all
    //     lamps of a phone that hasn't confirmed the first three times.
    static void make(size_t limit);
};

} // namespace tarv_os
