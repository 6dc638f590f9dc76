// Digits dialled at a handset. Collects them into one setup if the PBX wants the whole number at
// once, and sends them as keypad information once the call is connected.
#pragma once

#include "common/dect/master/call/master_call_phase.h"
#include "common/os/callback_timer.h"
#include "common/voip/call_handle.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

struct master_context;

class handset_dialling {
public:
    // `call` gets the time-outs, and must forward them to callback_timer::expire().
    handset_dialling(const master_context& master, serial& call, call_handle& pbx);

    // The other party: the dialled number, or the caller.
    const endpoint_addr& remote() const { return remote_; }
    void set_remote(const party_number& number, ucs2_text name, master_call_phase phase);

    // setup() and info() return whether the event must be sent to the PBX at once.
    enum class next : uint8_t { forward, wait };
    next setup(sig_event_setup& setup);
    next info(const sig_event_info& info, master_call_phase phase);

    void pressed(char key); // key received with the media
    void connected();       // the call is connected: in trunk mode, sends the held digits
    void stop();            // the call is being cleared

    // The setup for another trunk, with all digits dialled so far. Requires can_repeat().
    sig_event_setup repeat();
    bool can_repeat() const { return repeatable_ && !held_; }

    // Sets the prefix for calls from a radio in another region than the master.
    void set_region_prefix(std::string prefix) { region_prefix_ = std::move(prefix); }

private:
    void collect(std::string_view digits, master_call_phase phase);
    next dialled(std::string_view digits, master_call_phase phase);
    void dialled_while_held(std::string_view digits);
    void keypad(std::string_view keys, master_call_phase phase);
    void trunk_keypad(std::string_view keys, master_call_phase phase);
    // Recall keys: only 0x15, or also the letter R.
    enum class flash_keys : uint8_t { control_only, with_letter };
    void send_keys(std::string_view keys, flash_keys which);
    void send_keypad(std::string_view keys);
    void send_held();

    const master_context& master_;
    call_handle& pbx_;
    endpoint_addr remote_;
    std::string region_prefix_;
    bool number_complete_ = false;
    bool has_digits_ = false;
    std::optional<sig_event_setup> held_;
    std::optional<sig_event_setup> repeatable_; // setup with the dialled digits; only in trunk mode
    bool number_follows_ = false; // in trunk mode: the number is sent as keys after the connect
    std::string keys_after_connect_;
    callback_timer timer_;
};

} // namespace tarv_os
