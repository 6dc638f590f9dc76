#include "common/pbx/websocket/pbx_websocket_subscription.h"

#include "common/lib/str.h"
#include "common/os/debug.h"
#include "common/pbx/record/user_parts.h"
#include "common/pbx/users/user_presence.h"
#include "common/pbx/websocket/pbx_websocket_session.h"

namespace tarv_os {

bool endpoint_order::operator()(const sig_party& a, const sig_party& b) const {
    const int names = str::ucs2_n_casecmp(a.name, b.name);
    return names ? names < 0
                 : std::ranges::lexicographical_compare(a.number.view(), b.number.view());
}

void pbx_websocket_subscription::start(pbx_user& user) {
    monitor_ = monitor_presence(user, *this, endpoint_);
    trace("created");
}

void pbx_websocket_subscription::close() {
    trace("deleted");
    monitor_.reset();
    watch("_PBX_WEBSOCKET_SUBSCRIPTION");
}

void pbx_websocket_subscription::trace(const char* what) const {
    debug::print(lib_string("PBX_WEBSOCKET_SUBSCRIPTION(%S, %n) %s", endpoint_.name.view(),
                            endpoint_.number, what));
}

void pbx_websocket_subscription::add_subscriber() {
    ++subscribers_;
    if (reported_)
        send(rights_);
}

// ---- Reports

void pbx_websocket_subscription::monitor_state(const endpoint_addr&, bool, uint32_t rights) {
    rights_ = rights;
    if (reported_)
        send(0);
    reported_.reset();
}

void pbx_websocket_subscription::presence_flags(uint32_t rights) {
    if (std::exchange(rights_, rights) != rights && reported_)
        send(rights_);
}

void pbx_websocket_subscription::presence_update(
    const std::vector<fty_event_presence_notify>& entries) {
    state& now = reported_.emplace(state());
    if (!entries.empty()) {
        now.activity = entries.front().activity;
        now.note = entries.front().note;
    }
    for (const fty_event_presence_notify& entry : entries) {
        if (str::after_prefix(entry.contact, user_presence::phones))
            now.phone = entry.status;
        else if (str::after_prefix(entry.contact, user_presence::chats))
            now.im = entry.status;
    }
    send(rights_);
}

void pbx_websocket_subscription::send(uint32_t rights) const {
    websocket_message out("EndpointPresence");
    const auto add = [&](const char* name, document_text value) {
        if (!value.view().empty())
            out.document.add_string(out.top, name, value);
    };
    add("name", endpoint_.name.utf8());
    add("number", endpoint_.number ? lib_string("%n", endpoint_.number) : "");
    if (rights & pbx_right::online) {
        add("phoneStatus", presence_status_name(reported_->phone));
        add("imStatus", presence_status_name(reported_->im));
    }
    if (rights & pbx_right::activity) {
        add("activity", presence_activity_name(reported_->activity));
        if (rights & pbx_right::note)
            add("note", reported_->note);
    }
    session_.send(out);
}

} // namespace tarv_os
