// Media information in a Q.931 message.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"

namespace tarv_os {

// The bits of extended fast connect (H.460.6).
namespace efc {
enum : uint8_t {
    selection = 0,
    proposal = 1,
    close = 2,
    request = 4,
    feature = 14, // announced by a side that supports it
};
}

// The media elements of a sent or received message. Zero or empty means absent.
struct h323_media_message {
    packet_list fast_start;
    bool fast_connect_refused = false;
    uint8_t efc_command = efc::selection; // bits sent in the generic data
    uint8_t efc_features = 0;             // bits sent in the lists of features
    bool replaces_features = false;       // the features are in a replacementFeatureSet
    ip_addr h245_addr;
    uint16_t h245_port = 0;

    bool symmetric_operation = false; // only in SETUP; ignored in a received one

    enum class carrier : uint8_t { other, connect, facility };
    carrier in = carrier::other; // only set for received messages
    bool tunneling = false;
    packet_list h245; // tunnelled H.245 messages (h245Control)
};

} // namespace tarv_os
