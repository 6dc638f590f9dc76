// The calls of one handset at the masters: each leg has one place, and in it an age.
#pragma once

#include "common/dect/radio/interface/master_leg.h"

namespace tarv_os {

enum class leg_place : uint8_t {
    active,     // the handset's current call
    conference, // to the unit that mixes the handset's calls; then the handset hears this leg
    held,
    waiting,   // the handset hears that there is another call
    postponed, // until the handset can learn of the call
    joined,    // transferred, and no more the handset's
    released   // until the master has confirmed it
};

// Owns the legs.
class leg_set {
public:
    // As the youngest there.
    radio_master_leg& add(std::unique_ptr<radio_master_leg> leg, leg_place place);
    void move(const radio_master_leg& leg, leg_place to);
    // In the place of the other and next to it, one step younger; and as the oldest of a place.
    radio_master_leg& add_beside(std::unique_ptr<radio_master_leg> leg,
                                 const radio_master_leg& other);
    void move_beside(const radio_master_leg& leg, const radio_master_leg& other);
    void move_behind_all(const radio_master_leg& leg, leg_place to);
    std::unique_ptr<radio_master_leg> remove(const radio_master_leg& leg);

    bool has(const radio_master_leg* leg) const; // the leg isn't looked at: it may be gone
    bool has(const radio_master_leg* leg, leg_place place) const;
    leg_place place_of(const radio_master_leg& leg) const; // of one that is here

    radio_master_leg* active() const { return newest(leg_place::active); }
    radio_master_leg* conference() const { return newest(leg_place::conference); }
    radio_master_leg* heard() const { return conference() ? conference() : active(); }

    // Null for none.
    radio_master_leg* oldest(leg_place place) const;
    radio_master_leg* newest(leg_place place) const;
    radio_master_leg* before_newest(leg_place place) const;
    size_t count(leg_place place) const;
    bool any(std::initializer_list<leg_place> places) const;

    // The oldest first. Copies: what is done to a leg may change its place.
    std::vector<radio_master_leg*> all(leg_place place) const;
    std::vector<radio_master_leg*> from_newest(leg_place place) const;

    unsigned free_number() const; // the lowest that no leg has

private:
    struct entry {
        std::unique_ptr<radio_master_leg> leg;
        leg_place place;
    };
    std::vector<entry>::const_iterator find(const radio_master_leg* leg) const;
    entry take(const radio_master_leg& leg);

    std::vector<entry> entries_; // in each place the oldest first
};

} // namespace tarv_os
