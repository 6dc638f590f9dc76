// The DECT side of the internal endpoint: SOAP clients act as a DECT radio system. They receive the
// call layer's events about its handsets, and answer for the handsets.
#pragma once

#include "common/lib/btree.h"
#include "common/protocol/soap/soap_appl.h"
#include "common/voip/dect_event.h"

#include <map>

namespace tarv_os {

class dummysig;
class dummysig_session;

struct dummysig_endpoint final : btree_node {
    MEM_CLASS(dummysig_endpoint, "dummysig_endpoint")
    context_t reference = 0; // number that the call layer has assigned to the handset
    bounded_text<16> ipei;
    bounded_text<48> display;
    bounded_text<16> pin;
    bounded_octets<64> subscription;
    // The following four values come from the last DECT_MWI event.
    uint8_t seq = 0;
    uint8_t ack = 0;
    uint8_t num = 0;
    party_number mail_box;
    uint8_t status = 0; // status of the last location update
};

class dummysig_dect {
public:
    explicit dummysig_dect(dummysig& module) : module_(module) {}

    void handle(event& e);                               // handles events of the call layer
    void handle(soap_request& request);                  // handles the SOAP method DectSend
    void send_handsets(dummysig_session& session) const; // sends all handsets to a new client

    dummysig_endpoint* find(context_t reference) const;
    dummysig_endpoint* find(std::string_view ipei) const { return by_ipei_.find(ipei); }

private:
    void on_add(sig_event_dect_add& e);
    void on_del(sig_event_dect_del& e);
    void on_req_reject(sig_event_dect_req_reject& e);
    void on_subscription(sig_event_dect_subscription& e);
    void on_config_radio(sig_event_dect_config_radio&);
    void on_master_up(sig_event_dect_master_up&);
    void on_master_down(sig_event_dect_master_down&);
    void on_location_update(sig_event_dect_location_update&);
    void on_location_update_ack(sig_event_dect_location_update_ack& e);
    void on_location_cancel(sig_event_dect_location_cancel& e);
    void on_mwi(sig_event_dect_mwi& e);

    void send_to_clients(const packet& item) const;
    void remove(const dummysig_endpoint& handset);

    dummysig& module_;
    // Handsets by their reference.
    std::map<context_t, std::unique_ptr<dummysig_endpoint>> handsets_;
    btree<dummysig_endpoint, &dummysig_endpoint::ipei> by_ipei_;
};

} // namespace tarv_os
