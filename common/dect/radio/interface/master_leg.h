// A leg of a radio call towards the master, and its interface to the call.
#pragma once

#include "common/dect/radio/interface/air_leg.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

enum class master_leg_state : uint8_t {
    init,
    postponed, // the master's call isn't signalled to the handset yet
    dialing,
    proceeding,
    alerting,
    paging,
    proceeding_here, // shown as "Paging" in the administration, like `paging`
    ringing,
    waiting,
    connected,
    hold,
    disc_out,
    disc_in,
    released
};

// The steps of a leg in a transfer. Their numbers appear in traces.
enum class transfer_step : uint8_t {
    none = 0,
    target_waits = 1, // the target's call must proceed before it can be identified
    target_asked = 2,
    waits_for_target = 3,
    initiated = 5,
    deflected = 6,
    asked_to_transfer = 7, // the master has asked for a transfer, which the radio call makes
    asked_to_reroute = 8,
    completing = 9, // the new call of such a transfer
    completing_proceeds = 10,
    completing_alerts = 11
};

class radio_master_leg;

// The role of a leg in a transfer.
class master_leg_transfer {
public:
    // Identifies the leg's call in a transfer. Empty if the leg has no identity yet.
    virtual const std::string& identity() const = 0;

    // Transfer to a number, or to the party of another leg. False if the leg is in a transfer
    // already.
    virtual bool deflect(event initiate) = 0;
    virtual bool transfer_to(radio_master_leg& target) = 0;
    // The master has asked to transfer this leg's call, and the radio call has placed `target` for
    // it.
    virtual void expect_initiate(radio_master_leg& target) = 0;
    virtual void expect_reroute(radio_master_leg& target) = 0;
    // This leg's new call completes the transfer.
    virtual void complete_for(radio_master_leg& transferred) = 0;

protected:
    ~master_leg_transfer() = default;
};

// The media between a leg's party and the handset.
class master_leg_media {
public:
    virtual bool takes_dtmf() const = 0; // true: digits are sent as DTMF events; false: as keypad
    virtual bool is_held() const = 0;    // true if the remote party holds the call
    virtual packet channels() const = 0; // last media description from the master, or none

    virtual void send_channel_event(event e) = 0; // sends an event to the leg's channel
    virtual void local_hold() = 0; // without notifying the party: the handset hears a tone
    virtual void local_retrieve() = 0;

protected:
    ~master_leg_media() = default;
};

// The radio call owns its legs. A leg reports its end by SIG_REL in from_master(), and stays until
// the call removes it.
class radio_master_leg : public retirable {
public:
    // Call for a leg that has ended. The leg is kept as long as its call continues at other radios.
    virtual void leave_call(std::unique_ptr<radio_master_leg> self) { retire(std::move(self)); }

    virtual unsigned number() const = 0; // lowest number that was free in the radio call
    virtual master_leg_state state() const = 0;
    virtual transfer_step step() const = 0;
    virtual call_direction direction() const = 0;
    virtual bool was_connected() const = 0; // the master has connected the call
    virtual const endpoint_addr& remote() const = 0;
    bool established() const {
        return state() == master_leg_state::connected || state() == master_leg_state::hold;
    }

    virtual master_leg_transfer& transfer() = 0;
    virtual master_leg_media& media() = 0;

    virtual void send_to_master(event e, std::vector<event> facilities = {}) = 0;
    virtual void send_master_facility(event facility) = 0;

    // Handles the master's setup for this leg. With keep::yes the setup waits for replay_kept();
    // until then the master only receives a confirmation that the call was accepted.
    enum class keep : uint8_t { no, yes };
    virtual void deliver(sig_event_setup setup, keep for_later) = 0;
    virtual void replay_kept() = 0;

    virtual void remote_hold() = 0; // call when the master holds the call
    enum class when : uint8_t { now, media_are_back };
    virtual void remote_retrieve(when retrieved) = 0;
    virtual void call_waiting() = 0; // notifies the caller that the call is waiting

    virtual void open_conference_leg(const party_number& unit) = 0;
    virtual void close_conference_leg() = 0;

    virtual void write_xml(xml_body_node call) const = 0; // the element "master-call"
};

class master_leg_owner {
public:
    virtual const std::string& ipei() const = 0; // "*" for a broadcast without handset
    virtual void from_master(radio_master_leg& leg, event e, std::vector<event> facilities) = 0;
    virtual void media_from_master(radio_master_leg& leg, event e) = 0;
    virtual void fault(log_event_error fault) = 0;
    virtual text recording_address() const = 0;

    // Reports the target's first reaction to the call that completes a transfer: `done` if the call
    // proceeds, `failed` if it is refused. `partner` is the transferred leg, or null if it has
    // ended.
    enum class outcome : uint8_t { failed, done };
    virtual void leg_joined(radio_master_leg& leg, radio_master_leg* partner, outcome result) = 0;
    // The result of a transfer or deflection; error 0 is success.
    virtual void transfer_result(radio_master_leg& leg, radio_master_leg* partner,
                                 uint32_t error) = 0;
    virtual void conference_leg_ended(radio_master_leg& leg) = 0;

protected:
    ~master_leg_owner() = default;
};

} // namespace tarv_os
