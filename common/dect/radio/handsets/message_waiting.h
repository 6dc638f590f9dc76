// Waiting messages, which the master tells in the state of a handset's features, and the air side
// shows.
#pragma once

#include "common/os/part_timer.h"
#include "common/voip/party.h"

#include <list>
#include <memory>
#include <optional>

namespace tarv_os {

class dectlocalendpoint;
struct radio_parts;

// "mwi=3:2:1:77" among the features: the third state, the handset has shown the second, one message
// waits, and 77 is to be called for it.
struct waiting_messages {
    uint8_t sequence = 0;
    uint8_t shown = 0;
    uint8_t count = 0;
    party_number number;

    bool to_be_shown() const { return count || sequence != shown; }
    static std::optional<waiting_messages> read(const text& features);
};

class message_waiting {
public:
    explicit message_waiting(radio_parts& parts) : parts_(parts) {}

    // Tells the air side, if there is anything to tell.
    void tell(const dectlocalendpoint& handset);
    // The same somewhat later, when the handset has settled.
    void tell_soon(const dectlocalendpoint& handset);

private:
    struct pending_timer {
        MEM_CLASS(pending_timer, "dectradio_mwi_pending_timer")
        std::string ipei;
        std::unique_ptr<part_timer> timer;
    };
    void expired(const pending_timer& pending);

    radio_parts& parts_;
    std::list<std::unique_ptr<pending_timer>> pending_;
};

} // namespace tarv_os
