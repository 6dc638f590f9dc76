// The display service of a radio: formats what its handsets show of their calls.
#pragma once

#include "common/os/event.h"

#include <memory>
#include <vector>

namespace tarv_os {

// Properties of a handset that determine how texts are formatted.
struct displaying_handset {
    uint8_t lines = 0; // 0: unknown
    uint8_t columns = 0;
    uint8_t language = 0;
    uint8_t char_coding = 0;
    text number; // number of the handset's user
};

// The display of one handset: a text for each of its calls, numbered from 0 to 6, and one for
// notices. Operations return the text to show, which may be empty; none leaves the display
// unchanged.
class dectdisplay_call_if {
public:
    virtual ~dectdisplay_call_if() = default;

    // Handle a call event from the network or from the handset. network_event() gets decoded
    // facilities. It also changes the event's own display text, where the handset needs another
    // one.
    virtual octets network_event(unsigned call, event& e, std::vector<event>& facilities) = 0;
    virtual octets handset_event(unsigned call, const event& e, const event& facility) = 0;

    virtual octets echo_key(unsigned call, uint8_t key) = 0; // recall_key or a dialled character
    virtual octets take_display(unsigned call) = 0;          // also makes this the current call
    virtual octets call_notice(unsigned call) = 0;           // first line of the call's text
    virtual octets mark_call(unsigned call, bool selected) = 0;
    virtual octets conference_result(unsigned call, uint32_t result) = 0;
    virtual octets show_conference(unsigned call) = 0;
    // Selects the party that is shown for a diverted call: the one originally called, or the one
    // that has diverted the call.
    virtual void set_diversion_mode(bool original_called) = 0;
};

class dectdisplay_if {
public:
    virtual std::unique_ptr<dectdisplay_call_if>
    create_display_record(const displaying_handset& handset) = 0;
    // A text for the idle display of a handset, in UTF-8; empty if the handset can't show texts.
    virtual octets idle_text(std::string_view text, const displaying_handset& handset) = 0;

protected:
    ~dectdisplay_if() = default;
};

} // namespace tarv_os
