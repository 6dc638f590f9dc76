// Somebody whose presence a browser shows.
#pragma once

#include "common/os/retire.h"
#include "common/pbx/watch/monitors.h"

#include <optional>

namespace tarv_os {

class pbx_websocket_session;

// The case of names doesn't count; of numbers every digit does.
struct endpoint_order {
    bool operator()(const sig_party& a, const sig_party& b) const;
};

// Belongs to its session, where it may have been asked for more than once.
class pbx_websocket_subscription final : public retirable, private pbx_presence_info {
public:
    MEM_CLASS(pbx_websocket_subscription, "pbx_websocket_subscription")
    pbx_websocket_subscription(pbx_websocket_session& session, sig_party endpoint)
        : session_(session), endpoint_(std::move(endpoint)) {}

    const sig_party& endpoint() const { return endpoint_; }
    void start(pbx_user& user);
    void add_subscriber();                              // who hears at once what is known
    bool remove_subscriber() { return --subscribers_; } // false when that was the last
    void close();                                       // for the session, which then deletes it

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
