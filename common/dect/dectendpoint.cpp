#include "common/dect/dectendpoint.h"

#include "common/dect/dectuser_if.h"
#include "common/lib/packet.h"
#include "common/lib/str.h"

namespace tarv_os {

static octets cut_bytes(const octets& bytes, size_t longest) {
    return bytes.size() > longest ? octets(bytes.data(), longest) : bytes;
}

dectendpoint::dectendpoint(const source& from)
    : directory_value_(from.directory_value), master_id_(from.master_id), mcid_(from.mcid),
      user_assigned_(from.user_assigned) {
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
    const auto update = [&](auto& own, auto& other, uint16_t change) {
        if (own == other)
            return;
        own = other;
        changes |= change;
    };
    const auto update_text = [&](text& own, text& other, uint16_t change) {
        if (own.view() != other.view()) // a null text equals an empty one
            update(own, other, change);
    };

    update(subscription, read_again.subscription,
           of_subscription(subscription, read_again.subscription));
    update(cki, read_again.cki, handset_change::cki);
    update(cipher_key, read_again.cipher_key, handset_change::cipher_key);
    update(display_name, read_again.display_name,
           display_name.empty() ? display_set : display_changed);
    update(authentication_code, read_again.authentication_code,
           authentication_code.empty() ? ac_set : ac_changed);
    update_text(fc, read_again.fc, handset_change::fc);
    update_text(master_id_, read_again.master_id_, handset_change::master_id);
    update(user_assigned_, read_again.user_assigned_, assignment);
    directory_value_ = std::move(read_again.directory_value_);
    return changes;
}

void dectendpoint::change_ipei(std::string other_ipei) {
    ipei = std::move(other_ipei);
    subscription = {};
    cki.clear();
    cipher_key = {};
    user_assigned_ = false;
}

bool dectendpoint::assign_to(dectuser_if& user) {
    user_ = &user;
    if (!std::exchange(anonymous_, false))
        return false;
    time_stamp_ = 0;
    return true;
}

void dectendpoint::start_removal(uint32_t ticks) {
    being_removed_ = true;
    removal_timer_->start(ticks);
}

void dectendpoint::cancel_removal() {
    being_removed_ = false;
    removal_timer_->stop();
}

void dectendpoint::unassign(std::string shown, std::string code) {
    user_ = nullptr;
    anonymous_ = true;
    user_assigned_ = false;
    fc = {};
    directory_value_ = {};
    authentication_code = std::move(code);
    display_name = std::move(shown);
}

handset_entry dectendpoint::entry() const {
    handset_entry entry{.ipei = ipei,
                        .display = display_name,
                        .pin = authentication_code,
                        .subscription = subscription,
                        .subscribing = is_subscribing(),
                        .cki = cki,
                        .cipher_key = cipher_key,
                        .fc = fc,
                        .anonymous = anonymous_,
                        .time_stamp = anonymous_ ? time_stamp_ : 0,
                        .master_id = master_id_,
                        .mcid = mcid_,
                        .user_assigned = user_assigned_};
    if (user_ && user_->address.number.digit_count())
        entry.e164 = user_->address.number.digits();
    entry.hot_desk = user_ && user_->hot_desk;
    return entry;
}

void dectendpoint::set_subscribing(bool on) {
    subscribing_ = on ? subscription_state::subscribing : subscription_state::idle;
}

} // namespace tarv_os
