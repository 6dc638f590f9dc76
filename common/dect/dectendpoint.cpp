#include "common/dect/dectendpoint.h"

#include "common/dect/dectuser_if.h"
#include "common/lib/packet.h"
#include "common/lib/str.h"

namespace tarv_os {

static octets cut_bytes(const octets& bytes, size_t longest) {
    return bytes.size() > longest ? octets(bytes.data(), longest) : bytes;
}

dectendpoint::dectendpoint(const source& from)
    : directory_value(from.directory_value), master_id(from.master_id), mcid(from.mcid) {
    ipei = from.ipei.substr(0, 15);
    display_name = str::copy_utf8(from.display_name, 96);
    authentication_code = from.authentication_code.substr(0, 15);
    subscription = cut_bytes(from.subscription, 32);
    cki = from.cki.substr(0, 7);
    cipher_key = cut_bytes(from.cipher_key, 16);
    fc = from.fc;
}

uint16_t dectendpoint::update_from(dectendpoint& read_again) {
    using namespace handset_change;
    uint16_t changes = 0;
    const auto take = [&](auto& own, auto& other, uint16_t change) {
        if (own == other)
            return;
        own = other;
        changes |= change;
    };
    const auto take_text = [&](text& own, text& other, uint16_t change) {
        if (own.view() != other.view()) // none is as good as empty
            take(own, other, change);
    };

    take(subscription, read_again.subscription,
         subscription.empty()              ? subscription_added
         : read_again.subscription.empty() ? subscription_removed
                                           : subscription_changed);
    take(cki, read_again.cki, handset_change::cki);
    take(cipher_key, read_again.cipher_key, handset_change::cipher_key);
    take(display_name, read_again.display_name,
         display_name.empty() ? display_set : display_changed);
    take(authentication_code, read_again.authentication_code,
         authentication_code.empty() ? ac_set : ac_changed);
    take_text(fc, read_again.fc, handset_change::fc);
    take_text(master_id, read_again.master_id, handset_change::master_id);
    take(user_assigned, read_again.user_assigned, assignment);
    directory_value = std::move(read_again.directory_value);
    return changes;
}

handset_entry dectendpoint::entry() const {
    handset_entry entry{.ipei = ipei,
                        .display = display_name,
                        .pin = authentication_code,
                        .subscription = subscription,
                        .subscribing = subscribing == subscription_state::subscribing,
                        .cki = cki,
                        .cipher_key = cipher_key,
                        .fc = fc,
                        .anonymous = anonymous,
                        .time_stamp = anonymous ? time_stamp : 0,
                        .master_id = master_id,
                        .mcid = mcid,
                        .user_assigned = user_assigned};
    if (user && user->address.number.digit_count())
        entry.e164 = user->address.number.digits();
    entry.hot_desk = user && user->hot_desk;
    return entry;
}

void dectendpoint::set_subscribing(bool on) {
    subscribing = on ? subscription_state::subscribing : subscription_state::idle;
}

void dectendpoint::write_export_line(packet& into) const {
    into.put_tail(byte_view(ipei + ";\r\n"));
}

} // namespace tarv_os
