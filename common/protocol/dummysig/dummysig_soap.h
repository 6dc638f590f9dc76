// The SOAP side of the internal endpoint: clients follow calls, place them and answer them.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/dummysig/dummysig.h"

namespace tarv_os {

// An event of a call, as reported to a client. Empty fields are left out.
struct dummysig_call_item {
    const char* type;
    party_number cgpn;
    party_number cdpn;
    party_number cgps; // `cgps` and `cdps` are subaddresses
    party_number cdps;
    bool sending_complete = false;
    octets display;
    element<1> signal;
    octets user_user;
    std::optional<cause_ie> cause;
    ucs2_text source;
    ucs2_text dest;
    octets keypad;
    packet_list facilities;
};

// A call as one client sees it.
class dummysig_soap_call final : public soap_handle, public list_element {
public:
    MEM_CLASS(dummysig_soap_call, "dummysig_soap_call")
    explicit dummysig_soap_call(dummysig_session& session);
    ~dummysig_soap_call() override { leave(); }

    void follow(dummysig_call& followed);
    void leave(); // stops following; the call continues
    void notify(const dummysig_call_item& item);
    void send_fax(uint16_t control, const packet& data);
    void send_digit(char digit);

    dummysig_session& session;
    dummysig_call* call = nullptr;
    bounded_text<16> ipei; // identity of a DECT handset

private:
    void send_channel_item(const char* control, std::string_view content);
};

// The session of a client. It keeps events until the client polls them.
class dummysig_session final : public soap_handle_session {
public:
    MEM_CLASS(dummysig_session, "dummysig_session")
    explicit dummysig_session(dummysig& module);
    ~dummysig_session() override;

    enum item_kind : uint8_t { call_item, channel_item, dect_item };
    void put(item_kind kind, packet item);

    void offer(dummysig_call& call, const sig_event_setup& setup);
    dummysig_soap_call* add_call();                      // null when no handle is free
    dummysig_soap_call* find_call(int32_t handle) const; // null if the client has no such call
    void remove(dummysig_soap_call& call);

    dummysig& module;

private:
    bool has_events() const override;
    void write_events(soap_writer& out) override;

    std::array<queue, 3> items_; // one queue for each item_kind
    owning_list<dummysig_soap_call> calls_;
};

} // namespace tarv_os
