// Passes reports of the air side about handsets to their masters or to the user database.
#pragma once

#include "common/voip/dect_event.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

struct radio_parts;

class air_events {
public:
    explicit air_events(radio_parts& parts) : parts_(parts) {}
    bool handle(event& e); // false if it doesn't handle the event

private:
    void on_airsync(sig_event_airsync_data& e);
    void on_added(sig_event_dect_add_ack& e);
    void on_deleted(sig_event_dect_del_ack& e);
    void on_all_deleted(sig_event_dect_del_all_ack& e);
    void on_request(sig_event_dect_req& e);
    void on_subscription(sig_event_dect_subscription& e);
    void on_location(sig_event_dect_location_update& e);
    void on_location_cancelled(sig_event_dect_location_cancel& e);
    void on_location_cancel_confirmed(sig_event_dect_location_cancel_cfm& e);
    void on_location_complete(sig_event_dect_location_complete& e);
    void on_mwi_shown(sig_event_dect_mwi_ack& e);
    void on_cipher_key(sig_event_dect_cipher_key& e);
    void on_cipher_key_cancelled(sig_event_dect_cipher_key_cancel& e);

    radio_parts& parts_;
};

} // namespace tarv_os
