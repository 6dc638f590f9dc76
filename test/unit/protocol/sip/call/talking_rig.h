// A call between a phone and the call layer, for tests of what happens during a conversation.
#pragma once

#include "common/voip/channel_event.h"
#include "test/unit/protocol/sip/call/sip_media_texts.h"
#include "test/unit/protocol/sip/sip_rig.h"

namespace tarv_os {

struct talking_rig : sip_gateway_rig {
    explicit talking_rig(const std::string& options = {}, const std::string& headers = {})
        : sip_gateway_rig(options), app(connect_incoming(headers)) {}

    void info(const std::string& type, const std::string& body) {
        request("INFO", typed(type, body));
    }
    // The call layer holds the peer, and then retrieves it. It still has to send an offer.
    void begin_retrieval() {
        app.send_facility(fty_event_remote_hold{});
        peer_answers("inactive");
        app.send_facility(fty_event_remote_retrieve{});
    }
    void end_pause() {
        app.channel.send(channel_event_unpause{});
        const uint32_t ref = app.channel.last<channel_event_unpause_ack>().ref;
        app.channel.send(channel_event_unpause_done{ref, record_of("G711A").encode()});
    }
    void refer(const std::string& target) { request("REFER", {"Refer-To: " + target + "\r\n"}); }
    void dial_transferred() { // dials as the call layer does after a REFER
        const fty_event_ct_setup transfer{.id = app.last<fty_event_ct_initiate>().id};
        dial({.cdpn = party_number::from_text("300"),
              .facilities = {{event_to_packet(transfer)}},
              .media = app_media(channels_command::proposal)});
    }

    app_call& app;
};

} // namespace tarv_os
