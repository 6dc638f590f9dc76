// The display service of a radio: what the handsets that it serves show of their calls.
#pragma once

#include "common/os/event.h"

#include <memory>
#include <vector>

namespace tarv_os {

// What the service has to know of a handset.
struct displaying_handset {
    uint8_t lines = 0; // 0: unknown
    uint8_t columns = 0;
    uint8_t language = 0;
    uint8_t char_coding = 0;
    text number; // of its user
};

// The display of one handset. It keeps a text for each of its calls, numbered from 0 to 6, and one
// for notices. What an operation returns is for the handset to show, also when it is empty; none
// leaves the display as it is.
class dectdisplay_call_if {
public:
    virtual ~dectdisplay_call_if() = default;

    // A call event from the network's side, with its facilities decoded, or from the handset's. A
    // text in them that this display shows, or needs in another form, is changed there.
    virtual octets network_event(unsigned call, event& e, std::vector<event>& facilities) = 0;
    virtual octets handset_event(unsigned call, const event& e, const event& facility) = 0;

    static constexpr uint8_t recall_key = 21;
    virtual octets echo_key(unsigned call, uint8_t key) = 0; // or a character that was dialled
    virtual octets take_display(unsigned call) = 0;          // which is the current one from now on
    virtual octets call_notice(unsigned call) = 0;           // its first line
    virtual octets mark_call(unsigned call, bool selected) = 0;
    virtual octets conference_result(unsigned call, uint32_t result) = 0;
    virtual octets show_conference(unsigned call) = 0;
    // Of a call that was diverted, whom it was meant for is shown rather than who diverted it.
    virtual void set_diversion_mode(bool original_called) = 0;
};

class dectdisplay_if {
public:
    virtual std::unique_ptr<dectdisplay_call_if>
    create_display_record(const displaying_handset& handset) = 0;
    // A text for the idle display of a handset, in UTF-8; empty when it can't show any.
    virtual octets idle_text(std::string_view text, const displaying_handset& handset) = 0;

protected:
    ~dectdisplay_if() = default;
};

} // namespace tarv_os
