// Between which two legs the media of a call flow.
//
// The PBX carries none itself. It says which two ends hear of each other, and the stacks agree on
// the rest: after CHANNEL_UNPAUSE each asks its endpoint anew where media shall go.
#pragma once

namespace tarv_os {

class event;
class pbx_connector_api;

// Each operation is about the leg's media end: the leg itself or, if it is none, its pair.
class leg_media {
public:
    explicit leg_media(pbx_connector_api& leg) : leg_(leg) {}

    pbx_connector_api& end() const;
    pbx_connector_api* partner() const; // the end that it is joined with

    // Both leave their former partners. One that only played a tone is released.
    void join(pbx_connector_api& other);
    void join_unpause(pbx_connector_api& other); // and has them agree anew
    void unjoin();

    void pause();   // unjoins it, and has its endpoint send nothing
    void unpause(); // has it agree anew with its partner; nothing without two ends

    // What its channel has said, for the partner's. False when there is none to hear it.
    bool pass_on(event& e) const;

    // Whether the answer to its call must be followed by an unpause: it has had media before.
    bool needs_new_media() const;
    void set_needs_new_media(bool on = true) { needs_new_media_ = on; }

    void leave(); // at its end; the media of its pair stay as they are

private:
    leg_media& of_end() const;

    pbx_connector_api& leg_;
    pbx_connector_api* partner_ = nullptr;
    bool needs_new_media_ = false;
};

} // namespace tarv_os
