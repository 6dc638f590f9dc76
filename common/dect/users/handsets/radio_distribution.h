// Keeps the radios' copies of the handsets and of the system's settings up to date, at a pace that
// large systems can bear.
#pragma once

#include "common/dect/dectendpoint.h"
#include "common/dect/dectusers_if.h"
#include "common/os/callback_timer.h"

#include <deque>
#include <map>

namespace tarv_os {

struct users_context;

// A registered radio.
struct radio_agent {
    MEM_CLASS(radio_agent, "dectradio_agent")

    bool wants_settings = false; // receives the settings without a request
    bool synchronising = false;  // the radio has asked for all handsets and hasn't got them yet
    bool first_sent = false;     // the first part of the list was sent
    std::string cursor;          // last IPEI sent; the list begins with the highest
};

class radio_distribution final : public dect_radios {
public:
    explicit radio_distribution(users_context& database);

    void radio_registered(context_t radio, kind as) override;
    void radio_unregistered(context_t radio) override;
    void location_update(std::string_view ipei, context_t radio) override;

    void queue_change(users_command command, const dectendpoint& handset);
    void send_system_config(); // sends the settings to all radios that want them
    void send_system_config_to(context_t radio);
    void send_all_handsets_to(context_t radio);
    void send(context_t radio, const dect_message& message);

private:
    using agents = std::map<context_t, std::unique_ptr<radio_agent>>;
    // A message for all radios.
    struct news {
        packet message;
        bool only_settings = false;
        std::deque<context_t> due; // radios that haven't received the message yet
    };

    void distribute();
    bool send_next_news();
    bool next_news();
    bool send_next_handsets();
    void wake();
    void deliver(context_t radio, const packet& message);

    users_context& database_;
    agents agents_;
    packet system_config_; // waiting to be sent; newer settings replace it
    std::deque<packet> changes_;
    std::optional<news> current_;
    uint32_t last_packet_ = 0; // number of the last packet, for traces
    context_t last_synchronised_ = 0;
    callback_timer timer_;
};

} // namespace tarv_os
