// Takes the remote party of a leg into a conference: by a separate leg to the conference unit,
// which then exchanges media with the party.
#pragma once

#include "common/voip/sig_event.h"

#include <memory>

namespace tarv_os {

class dectradio_confcall;
class dectradio_mastercall;
class dectradio_reg_if;
class master_leg_owner;
struct radio_context;

class leg_conference {
public:
    leg_conference(dectradio_mastercall& leg, master_leg_owner& owner, radio_context& radio,
                   dectradio_reg_if& registration);
    ~leg_conference();

    bool is_on() const { return on_; }
    // Null when the leg to the conference unit has ended.
    const dectradio_confcall* unit_leg() const { return unit_.get(); }

    void open(const party_number& unit);
    void close();
    void party_clears();
    void unit_leg_ended();
    // The party has released. The radio call gets SIG_REL with this cause when the conference ends.
    void release_when_ended(const cause_ie& cause);

    void send_to_unit(event facility); // does nothing outside a conference
    void relay_media(event e); // relays media events between the party and the conference unit

private:
    dectradio_mastercall& leg_;
    master_leg_owner& owner_;
    radio_context& radio_;
    dectradio_reg_if& registration_;
    std::unique_ptr<dectradio_confcall> unit_;
    bool on_ = false;
    std::optional<cause_ie> release_cause_; // set when the party has released
};

} // namespace tarv_os
