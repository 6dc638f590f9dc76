#include "common/protocol/remote_media/remote_media_session.h"

#include "common/protocol/remote_media/remote_media_call.h"

namespace tarv_os {

remote_media_link::~remote_media_link() {
    if (session)
        session->link_ended();
    watch("_remote_media_connection");
}

// ---- The index

bool remote_media_index::add(remote_media_entry& entry) {
    if (!by_id_.emplace(entry.id.view(), &entry).second)
        return false;
    if (const auto* session = dynamic_cast<remote_media_session*>(&entry))
        rename(entry, {}, session->h323());
    return true;
}

bool remote_media_index::has(const remote_media_entry& entry) const {
    const auto found = by_id_.find(entry.id.view());
    return found != by_id_.end() && found->second == &entry;
}

void remote_media_index::remove(const remote_media_entry& entry) {
    if (!has(entry))
        return;
    if (const auto* session = dynamic_cast<const remote_media_session*>(&entry))
        by_h323_.erase({session->h323().c_str(), entry.id.c_str()});
    by_id_.erase(entry.id.c_str());
}

void remote_media_index::rename(remote_media_entry& entry, const text& old_h323, const text& h323) {
    if (!has(entry))
        return;
    by_h323_.erase({old_h323.c_str(), entry.id.c_str()});
    if (h323)
        by_h323_[{h323.c_str(), entry.id.c_str()}] = &entry;
}

remote_media_entry* remote_media_index::find(std::string_view name) const {
    if (name.empty())
        return nullptr;
    if (const auto found = by_id_.find(name); found != by_id_.end())
        return found->second;
    const auto first = by_h323_.lower_bound({std::string(name), ""});
    return first != by_h323_.end() && first->first.first == name ? first->second : nullptr;
}

// ---- Sessions

remote_media_session::remote_media_session(const serial& module, remote_media_index& index, text id,
                                           text h323, text password)
    : remote_media_entry(module, "REMOTE_MEDIA_SESSION", std::move(id)), index_(index),
      h323_(std::move(h323)), password_(std::move(password)) {}

remote_media_session::~remote_media_session() {
    if (link_)
        link_->end_now();
    watch("_remote_media_session");
}

void remote_media_session::connect(remote_media_link& link, const ip_addr& server) {
    link_ = &link;
    link.session = this;
    server_ = server;
    send_bound(remote_media_event_start{});
}

void remote_media_session::drop_stale_link(const ip_addr& server) {
    if (!link_ || server != server_)
        return;
    remote_media_link& old = *link_;
    old.session = nullptr;
    link_ended();
    old.ask_to_close();
}

void remote_media_session::link_ended() {
    link_ = nullptr;
    send_bound(remote_media_event_stop{});
    if (closing_)
        send_bound(remote_media_event_close_session_result{});
}

void remote_media_session::serial_event(serial* sender, event& e) {
    if (!for_remote_media_request(e,
                                  [&]<class Request>(Request&) { forward<Request>(e, *sender); }))
        dispatch<&remote_media_session::on_update, &remote_media_session::on_close>(*this, e);
}

template <class Request>
void remote_media_session::forward(event& e, serial& requester) {
    using result = typename remote_media_method<Request>::result;
    if (link_ && !closing_)
        link_->call(std::move(e), requester);
    else
        send(requester, result{remote_media_result::not_connected});
}

void remote_media_session::on_update(remote_media_event_update_session& e) {
    index_.rename(*this, std::exchange(h323_, e.h323), e.h323);
    password_ = e.password;
}

void remote_media_session::on_close(remote_media_event_close_session&) {
    closing_ = true;
    if (link_)
        link_->ask_to_close();
    else
        send_bound(remote_media_event_close_session_result{});
}

} // namespace tarv_os
