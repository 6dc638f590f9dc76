// In trunk mode an endpoint has no registration of its own: it uses that of a trunk, over which it
// tells the PBX where the handset is.
#include "common/dect/master/handsets/dectmaster_ep.h"
#include "common/dect/master/handsets/idle_displays.h"
#include "common/dect/master/master_context.h"
#include "common/dect/master/trunks/registration_pace.h"
#include "common/dect/master/trunks/trunk_table.h"
#include "common/lib/oid.h"

namespace tarv_os {

// Operations travel in Facility elements of Q.931.
constexpr int32_t element_key = 0;

static packet facility_element(byte_view bytes) {
    packet made;
    made.put_tail(bytes);
    made.set_sort_key(element_key);
    return made;
}

// ---- The trunk

bool dectmaster_ep::take_trunk() {
    const running_trunk* in_use = master_.trunks.next_in_use();
    if (!in_use) {
        enter(ep_state::registering);
        registered_address_ = {};
        if (handset_)
            monitors.tell(&dectmaster_ep_monitor::registration_down, ras_event_registration_down{});
        master_.displays.set_not_registered(*this);
        return false;
    }
    const dectmaster_ep& trunk = *in_use->endpoint;
    signaling_ = trunk.signaling_;
    listener_ = trunk.listener_;
    enter(ep_state::registered);
    registered_address_ = trunk.registered_address_;
    offer_registration_up({.addr = registered_address_});
    return is_registered(); // an observer may have ended it
}

void dectmaster_ep::registered_over_trunk() {
    enter(ep_state::registered);
    if (!handset_)
        return;
    send_location_registration();
    if (master_.options.pbx_kind() == pbx_type::wex)
        master_.users.store_handset_master_id(*handset_, master_.options.id);
    master_.displays.clear(*this, key_not_registered);
}

void dectmaster_ep::refresh_registration(bool start, bool force) {
    const bool registers = state_ == ep_state::registering || state_ == ep_state::registered;
    if (!master_.trunk_mode() || !registers) {
        if (start)
            start_registration();
        return;
    }
    const running_trunk* trunk = master_.trunks.at(stack());
    const bool stands = trunk && trunk->state == trunk_line_state::active;
    if ((!force && stands) || take_trunk())
        registered_over_trunk();
}

void dectmaster_ep::send_location_registration(signaling* over) {
    static_assert(maker_enterprise_number >= 1 << 7 && maker_enterprise_number < 1 << 14);
    constexpr uint8_t maker[] = {0x80 | maker_enterprise_number >> 7,
                                 maker_enterprise_number & 0x7f};
    // Invoke 55 of the maker's operation 1.6.1, with an empty sequence.
    constexpr uint8_t invoke[] = {0x91,     0xa1, 0x11, 0x02, 0x01, 0x37, 0x06,
                                  0x0a,     0x2b, 0x06, 0x01, 0x04, 0x01, maker[0],
                                  maker[1], 0x01, 0x06, 0x01, 0x30, 0x00};
    signaling* const on = over ? over : signaling_.get();
    if (!on)
        return;
    const dectuser_if* user = handset_ ? handset_->get_user() : nullptr;
    master_.self.send(*on,
                      sig_event_facility{.facilities = {{facility_element(invoke)}},
                                         .cgpn = user ? user->address.number : party_number()});
    if (master_.options.pbx_kind() == pbx_type::wex)
        master_.pace.sent();
}

// ---- What the PBX says

void dectmaster_ep::facility_received(const sig_event_facility& e) {
    static constexpr uint8_t status_inquiry[] = {0x91, 0x01};
    // Invoke 55 of the message-waiting operation 0.4.0.745.1.3; the count follows.
    static constexpr uint8_t messages_waiting[] = {
        0x91, 0xa1, 0x17, 0x02, 0x01, 0x37, 0x06, 0x06, 0x04, 0x00, 0x85, 0x69, 0x01,
        0x03, 0x30, 0x0a, 0xa2, 0x03, 0x0a, 0x01, 0x01, 0xa3, 0x03, 0x02, 0x01};
    const auto element = std::ranges::find(e.facilities, element_key, &packet::sort_key);
    const std::string received = element == e.facilities.end() ? "" : element->str();
    const auto begins_with = [&](byte_view what) {
        return received.starts_with(what.characters());
    };
    if (begins_with(status_inquiry))
        send_status();
    else if (begins_with(messages_waiting) && received.size() > std::size(messages_waiting))
        monitors.tell(&dectmaster_ep_monitor::mwi_set,
                      static_cast<uint8_t>(received[std::size(messages_waiting)]));
}

void dectmaster_ep::send_status() {
    if (!master_.trunk_mode() || !signaling_ || master_.options.pbx_kind() != pbx_type::zuk)
        return;
    const running_trunk* own = what_ == serves::trunk ? master_.trunks.at(stack()) : nullptr;
    const bool in_use = own && own->state == trunk_line_state::active && master_.role.acting();
    const uint8_t status[] = {0x91, 0x00, in_use};
    master_.self.send(*signaling_.get(),
                      sig_event_facility{.facilities = {{facility_element(status)}}});
}

} // namespace tarv_os
