// What a handset dials, from its setup on: collected into one setup when the PBX wants it so, and
// sent as keys once the call stands.
#pragma once

#include "common/dect/master/call/master_call_phase.h"
#include "common/os/part_timer.h"
#include "common/voip/call_end.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

struct master_context;

class handset_dialling {
public:
    // The call is the timer's owner, as part_timer wants it.
    handset_dialling(const master_context& master, serial& call, call_end& pbx);

    // The other party, as dialled or as it called.
    const endpoint_addr& remote() const { return remote_; }
    void set_remote(const party_number& number, ucs2_text name, master_call_phase phase);

    // Each returns whether the event goes on to the PBX at once.
    enum class next : uint8_t { forward, wait };
    next setup(sig_event_setup& setup);
    next info(const sig_event_info& info, master_call_phase phase);

    void pressed(char key); // that came with the media
    void connected();       // in trunk mode the digits follow now
    void stop();            // the call is being cleared

    // For another trunk, with all that was dialled. Nothing unless can_repeat().
    bool can_repeat() const { return repeatable_ && !held_; }
    sig_event_setup repeat();

    // Of the radio, when that is in another region than the master.
    void set_region_prefix(std::string prefix) { region_prefix_ = std::move(prefix); }

private:
    void collect(std::string_view digits, master_call_phase phase);
    next dialled(std::string_view digits, master_call_phase phase);
    void dialled_while_held(std::string_view digits);
    void keypad(std::string_view keys, master_call_phase phase);
    void trunk_keypad(std::string_view keys, master_call_phase phase);
    enum class flash_keys : uint8_t { control_only, with_letter }; // "R" is one too
    void send_keys(std::string_view keys, flash_keys which);
    void send_keypad(std::string_view keys);
    void send_held();

    const master_context& master_;
    call_end& pbx_;
    endpoint_addr remote_;
    std::string region_prefix_;
    bool number_complete_ = false;
    bool has_digits_ = false;
    std::optional<sig_event_setup> held_;
    std::optional<sig_event_setup> repeatable_; // in trunk mode
    bool number_follows_ = false;               // in trunk mode: as keys, after the connect
    std::string keys_after_connect_;            // that are still to come
    part_timer timer_;
};

} // namespace tarv_os
