// The texts that one handset shows for its calls.
#pragma once

#include "common/dect/display/dectdisplay_if.h"
#include "common/dect/display/display_text.h"
#include "common/voip/fty_event.h"
#include "common/voip/sig_event.h"

#include <array>
#include <optional>

namespace tarv_os {

class dectdisplay;

class dectdisplay_call final : public dectdisplay_call_if {
public:
    MEM_CLASS(dectdisplay_call, "dectdisplay_call")

    dectdisplay_call(const dectdisplay& owner, const handset_display& display, uint8_t language,
                     text own_number);

    octets network_event(unsigned call, event& e, std::vector<event>& facilities) override;
    octets handset_event(unsigned call, const event& e, const event& facility) override;
    octets echo_key(unsigned call, uint8_t key) override;
    octets take_display(unsigned call) override;
    octets call_notice(unsigned call) override;
    octets mark_call(unsigned call, bool selected) override;
    octets conference_result(unsigned call, uint32_t result) override;
    octets show_conference(unsigned call) override;
    void set_diversion_mode(bool original_called) override { original_called_ = original_called; }

private:
    static constexpr unsigned max_calls = 7;
    static constexpr unsigned notice = max_calls; // slot for notices, after the slots of the calls
    static constexpr unsigned repeat_limit = 50;

    struct slot {
        std::string digits; // dialled so far
        std::string shown;
        text above_digits; // first line above the dialled digits; none without digits

        void show(std::string_view text) {
            shown = text;
            above_digits = {};
        }
    };

    // Data about a call from an event and its facilities.
    struct call_info {
        std::string name;
        party_number number;
        std::optional<party_number> transferred_to;
        std::optional<fty_event_ct_setup> transfer;
        std::optional<fty_event_diverting_leg2> diversion;
    };
    using shown_slot = std::optional<unsigned>; // slot changed by an event, or none

    shown_slot read_facilities(unsigned call, std::vector<event>& facilities, call_info& info);
    shown_slot show_retrieved(unsigned call);
    shown_slot show_parked(const sig_party& party);
    void read_name(fty_event_name_identification& identified, call_info& info);
    shown_slot show_setup(unsigned call, const sig_event_setup& setup, call_info& info);
    shown_slot show_info(unsigned call, const sig_event_info& info);
    shown_slot end_call(unsigned call, octets* display, const cause_ie& cause, uint8_t signal);

    shown_slot compose(unsigned slot, const call_info& info, const char* style = "");
    void add_party(std::string& lines, std::string_view name, const party_number& number,
                   const char* style) const;
    // Shows a text in the format of idle texts.
    shown_slot put_text(unsigned slot, std::string_view text);
    shown_slot put_text(unsigned slot, uint8_t text_id) {
        return put_text(slot, localised_text(text_id));
    }
    std::string localised_text(uint8_t id) const; // the text in the handset's language
    std::string to_handset_charset(std::string_view utf8) const;
    std::string first_line(const slot& of) const;
    octets shown(shown_slot slot) const;

    const dectdisplay& owner_;
    const handset_display display_;
    const uint8_t language_;
    const text own_number_;

    std::array<slot, max_calls + 1> slots_;
    unsigned current_ = 0;               // the call that the handset shows
    std::optional<unsigned> conference_; // the call shown as a conference
    unsigned repeats_ = 0;               // number of displays sent again since the last change
    bool original_called_ = false;
};

} // namespace tarv_os
