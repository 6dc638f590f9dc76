// Reports the radio's state to its masters, periodically and after each change, and to the
// administration.
#pragma once

#include "common/dect/protocol/radio_messages.h"
#include "common/os/callback_timer.h"
#include "common/os/vars.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

struct radio_parts;

class radio_reports {
public:
    explicit radio_reports(radio_parts& parts);

    void on_link(const sig_event_link_info& e); // handles a report of the air side
    void on_version(const vars_notify& e);      // handles a new version of the air side's firmware

    void send_status(); // sends to the primary master, and again after one to two minutes
    void send_to_all(); // like send_status(), and sends a short status to the other masters
    void send_to_others();
    packet short_status() const;

    void reset_statistics();
    std::string statistics_xml() const;
    std::string call_counter_xml() const;
    const char* sync_text() const; // "down", "up" or "up-alt"

private:
    enum class sync : uint8_t { lost, primary, alternate };
    const char* update_state(uint16_t state);
    radio_status status() const;

    radio_parts& parts_;
    callback_timer timer_;
    text info_;    // last text from the air side
    text version_; // version of the air side's firmware
    sync sync_ = sync::lost;
    bool busy_ = false;
};

} // namespace tarv_os
