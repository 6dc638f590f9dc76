// A handset's legs to the masters. Each leg is in one leg_place. The legs in a place are ordered by
// age.
#pragma once

#include "common/dect/radio/interface/master_leg.h"

namespace tarv_os {

enum class leg_place : uint8_t {
    active,     // the handset's current call
    conference, // to the conference unit; the handset then hears this leg
    held,
    waiting,     // signalled to the handset as call waiting
    postponed,   // kept until the call can be signalled to the handset
    transferred, // transferred away: the handset no longer takes part
    released     // released, but not yet confirmed by the master
};

// Owns the legs.
class leg_set {
public:
    // Adds or moves a leg as the newest of its place.
    radio_master_leg& add(std::unique_ptr<radio_master_leg> leg, leg_place place);
    void move(const radio_master_leg& leg, leg_place to);
    // add_beside() and move_beside() put a leg into the place of `other`, as the next newer one.
    // move_behind_all() makes a leg the oldest of a place.
    radio_master_leg& add_beside(std::unique_ptr<radio_master_leg> leg,
                                 const radio_master_leg& other);
    void move_beside(const radio_master_leg& leg, const radio_master_leg& other);
    void move_behind_all(const radio_master_leg& leg, leg_place to);
    std::unique_ptr<radio_master_leg> remove(const radio_master_leg& leg);

    bool has(const radio_master_leg* leg) const; // accepts a pointer to a deleted leg
    bool has(const radio_master_leg* leg, leg_place place) const;
    leg_place place_of(const radio_master_leg& leg) const; // the leg must be in this set

    radio_master_leg* active() const { return newest(leg_place::active); }
    radio_master_leg* conference() const { return newest(leg_place::conference); }
    radio_master_leg* media_leg() const { return conference() ? conference() : active(); }

    // Returns null if no leg is in that place.
    radio_master_leg* oldest(leg_place place) const;
    radio_master_leg* newest(leg_place place) const;
    radio_master_leg* before_newest(leg_place place) const;
    size_t count(leg_place place) const;
    bool any(std::initializer_list<leg_place> places) const;

    // Oldest first. Returns copies: handling a leg may change its place.
    std::vector<radio_master_leg*> all(leg_place place) const;
    std::vector<radio_master_leg*> from_newest(leg_place place) const;

    unsigned free_number() const; // lowest number that no leg uses

private:
    struct entry {
        std::unique_ptr<radio_master_leg> leg;
        leg_place place;
    };
    std::vector<entry>::const_iterator find(const radio_master_leg* leg) const;
    entry take(const radio_master_leg& leg);

    std::vector<entry> entries_; // oldest first in each place
};

} // namespace tarv_os
