// The call from a user's phone to a conference room, whose number the chat then offers.
#pragma once

#include "common/pbx/client/leg_observer.h"

#include <string>

namespace tarv_os {

class chat_meetings;
class pbx_client_session;

// Owned by its chat. Observes the call until it is connected.
class client_audioconf final : private pbx_connector_info, private leg_observer {
public:
    client_audioconf(pbx_client_session& session, chat_meetings& meetings)
        : session_(session), meetings_(meetings) {}

    bool is_idle() const { return state_ == state::idle; }
    void dial(const std::string& hw, const std::string& room);
    void stop();

private:
    enum class state : uint8_t {
        idle,
        ordered, // the PBX calls the phone, which then calls the room
        dialled,
    };

    void connector_added(pbx_connector_api& leg, const leg_start& start) override;
    void new_state(uint16_t flags) override;
    void leg_ended() override { stop(); }

    pbx_client_session& session_;
    chat_meetings& meetings_;
    state state_ = state::idle;
    party_number room_;
};

} // namespace tarv_os
