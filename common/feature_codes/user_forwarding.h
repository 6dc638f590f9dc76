// Call forwarding of a user.
#pragma once

#include "common/feature_codes/feature_user.h"
#include "common/lib/document/xml.h"

namespace tarv_os {

enum class forwarding : uint8_t { unconditional, busy, no_reply }; // as H.450.3 numbers them
constexpr forwarding all_forwardings[] = {forwarding::unconditional, forwarding::busy,
                                          forwarding::no_reply};

// Either the network stores the forwarding targets and forwards the calls, or the targets are
// stored here, and the network is asked to reroute each call.
class user_forwarding {
public:
    explicit user_forwarding(const feature_user& user) : user_(user) {}

    bool is_on(forwarding when) const { return on_[static_cast<size_t>(when)]; }
    bool marks_dial_tone() const;

    // ---- By the phone
    std::string target(forwarding when) const; // empty if none
    void sync_forwarding();                    // reads the stored targets
    // Returns false if the forwarding is refused.
    bool set(forwarding when, const std::string& number);
    void end(forwarding when);
    void end_all(); // called after the stored targets were deleted

    // ---- By the network; `asking` is notified of the result
    void cf_interrogate();
    void cf_activate(dtmffty_call& asking, forwarding when, const std::string& number);
    void cf_deactivate(dtmffty_call& asking, forwarding when);
    // Forwards the calls for the user's group to the user.
    void forward_group(dtmffty_call& asking, bool on);

    void write_xml(xml_io& xml, xml_io::index element) const;

private:
    void change(forwarding when, bool on);
    void show_forwarding(const party_number& target);
    void ask_for(dtmffty_call& asking, event change, const party_number& target = {});
    void cf_results(dtmffty_call& request, const std::vector<event>& results,
                    const party_number& target);
    fty_party group() const { return {{}, ucs2_text::from_utf8(user_.settings.group)}; }

    const feature_user& user_;
    std::array<bool, std::size(all_forwardings)> on_{};
    // True if the user has a group whose calls aren't forwarded to the user.
    bool group_not_forwarded_ = false;
};

} // namespace tarv_os
