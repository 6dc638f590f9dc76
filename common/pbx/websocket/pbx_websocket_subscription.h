// A party whose presence a browser shows.
#pragma once

#include "common/os/retire.h"
#include "common/pbx/watch/monitors.h"

#include <optional>

namespace tarv_os {

class pbx_websocket_session;

// Ignores the case of names, and compares all digits of numbers.
struct endpoint_order {
    bool operator()(const sig_party& a, const sig_party& b) const;
};

// Owned by its session, which may have subscribed to the party more than once.
class pbx_websocket_subscription final : public retirable, private pbx_presence_info {
public:
    MEM_CLASS(pbx_websocket_subscription, "pbx_websocket_subscription")
    pbx_websocket_subscription(pbx_websocket_session& session, sig_party endpoint)
        : session_(session), endpoint_(std::move(endpoint)) {}

    const sig_party& endpoint() const { return endpoint_; }
    void start(pbx_user& user);
    void add_subscriber();                              // also sends the present state again
    bool remove_subscriber() { return --subscribers_; } // false if none is left
    void close();                                       // the session then deletes it

private:
    struct state {
        uint32_t phone = presence::closed;
        uint32_t im = presence::closed;
        uint32_t activity = presence::none;
        text note;
    };

    void monitor_state(const endpoint_addr& target, bool up, uint32_t rights) override;
    void presence_flags(uint32_t rights) override;
    void presence_update(const std::vector<fty_event_presence_notify>& entries) override;
    void send(uint32_t rights) const;
    void trace(const char* what) const;

    pbx_websocket_session& session_;
    const sig_party endpoint_;
    monitor_handle monitor_;
    unsigned subscribers_ = 1;
    uint32_t rights_ = 0;
    std::optional<state> reported_;
};

} // namespace tarv_os
