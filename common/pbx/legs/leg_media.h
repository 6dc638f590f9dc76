// The media connection between two legs.
//
// The PBX carries no media itself. It chooses the two ends that exchange media events, and the
// stacks negotiate the rest: after CHANNEL_UNPAUSE each stack asks its endpoint again for a media
// address.
#pragma once

namespace tarv_os {

class event;
class pbx_connector_api;

// All operations act on the leg's media end: the leg itself or, if it has no media, the leg that is
// paired with it.
class leg_media {
public:
    explicit leg_media(pbx_connector_api& leg) : leg_(leg) {}

    pbx_connector_api& end() const;
    pbx_connector_api* partner() const; // the end with which it exchanges media

    // Connects the media of two legs. Both leave their former partners. A former partner that only
    // played a tone is released.
    void join(pbx_connector_api& other);
    void join_unpause(pbx_connector_api& other); // join(), and renegotiates their media
    void unjoin();

    void pause();   // disconnects the leg's media, and stops its endpoint from sending
    void unpause(); // renegotiates with its partner, if both have media

    // Passes an event from the leg's channel on to its partner's channel. False if no partner can
    // take it.
    bool pass_on(event& e) const;

    // True if the leg has had media before. Its media must then be renegotiated by unpause() after
    // its call is answered.
    bool needs_new_media() const;
    void set_needs_new_media(bool needs = true) { needs_new_media_ = needs; }

    void leave(); // called when the leg ends; doesn't change the media of its pair

private:
    leg_media& at_media_end() const;

    pbx_connector_api& leg_;
    pbx_connector_api* partner_ = nullptr;
    bool needs_new_media_ = false;
};

} // namespace tarv_os
