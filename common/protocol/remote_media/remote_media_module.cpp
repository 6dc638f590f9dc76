#include "common/protocol/remote_media/remote_media_module.h"

#include "common/os/debug.h"

namespace tarv_os {

void* remote_media_module::get_interface(interface_id id) {
    return id == remote_media_provider::id ? static_cast<remote_media_provider*>(this) : nullptr;
}

serial* remote_media_module::adopt(std::unique_ptr<remote_media_entry> session, serial& user) {
    serial* const made = session.get();
    sessions_[made] = std::move(session);
    made->bind(user, 0);
    send(*this, remote_media_event_created{made});
    return made;
}

void remote_media_module::delete_session(serial& session) {
    if (const auto own = sessions_.find(&session); own != sessions_.end())
        index_.remove(*own->second);
    send(*this, serial_event_close{&session});
}

void remote_media_module::module_event(serial* sender, event& e) {
    if (const auto* created = e.as<remote_media_event_created>()) {
        const auto own = sessions_.find(created->session);
        if (own == sessions_.end())
            assertion_failed("REMOTE_MEDIA_CREATED null");
        if (!index_.add(*own->second))
            assertion_failed("REMOTE_MEDIA_CREATED duplicate ID");
    } else if (e.is<remote_media_event_close_session_result>()) {
        delete_session(*sender);
    } else {
        debug::print_event(e);
    }
}

void remote_media_module::serial_close(const serial_event_close& e) {
    if (const auto closing = sessions_.extract(e.closing))
        index_.remove(*closing.mapped());
}

void remote_media_module::delete_sessions() {
    index_ = {};
    sessions_.clear();
    delete_objects();
}

remote_media_session* remote_media_module::find_session(const char* name) const {
    return dynamic_cast<remote_media_session*>(index_.find(str::view(name)));
}

modular_account remote_media_module::lookup(const char* user, bool, uint8_t) {
    constexpr size_t longest_password = 63;
    const remote_media_session* session = find_session(user);
    if (!session)
        return {};
    return {session->id, str::copy(session->password(), longest_password)};
}

} // namespace tarv_os
