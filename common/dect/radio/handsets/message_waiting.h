// Message waiting: the master sends it with the state of a handset's features, and the air side
// shows it.
#pragma once

#include "common/os/callback_timer.h"
#include "common/voip/party.h"

#include <list>
#include <memory>
#include <optional>

namespace tarv_os {

class dectlocalendpoint;
struct radio_parts;

// "mwi=3:2:1:77" among the features: state 3, while the handset has shown state 2; one message; 77
// is the number to call for it.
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

    // Notifies the air side if the features contain a state.
    void notify(const dectlocalendpoint& handset);
    // Notifies the air side after a delay, so that the handset has settled.
    void notify_soon(const dectlocalendpoint& handset);

private:
    struct pending_timer {
        MEM_CLASS(pending_timer, "dectradio_mwi_pending_timer")
        std::string ipei;
        std::unique_ptr<callback_timer> timer;
    };
    void expired(const pending_timer& pending);

    radio_parts& parts_;
    std::list<std::unique_ptr<pending_timer>> pending_;
};

} // namespace tarv_os
