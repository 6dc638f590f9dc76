// A user's session with a remote media server, independent of the protocol.
#pragma once

#include "common/voip/media/remote_media.h"

#include <map>

namespace tarv_os {

class remote_media_session;

// The websocket connection to a server. The module owns it.
class remote_media_link {
public:
    virtual void call(event request, serial& requester) = 0;
    virtual void ask_to_close() = 0; // asks the server to log out, which ends the connection
    virtual void end_now() = 0;

    remote_media_session* session = nullptr; // null once another link has replaced this one

protected:
    remote_media_link() = default;
    remote_media_link(const remote_media_link&) = delete;
    ~remote_media_link();
};

// Common base of real and simulated sessions.
class remote_media_entry : public serial {
public:
    remote_media_entry(const serial& module, const char* name, text id)
        : serial(module, name, 0), id(std::move(id)) {}

    const text id;
};

// Finds sessions by the names with which servers log in. Doesn't own the sessions.
class remote_media_index {
public:
    using by_name = std::map<std::string, remote_media_entry*, std::less<>>;

    bool add(remote_media_entry& entry); // false if another session has the same id
    void remove(const remote_media_entry& entry);
    void rename(remote_media_entry& entry, const text& old_h323, const text& h323);

    // Finds a session by its id, or else the first with that H.323 name.
    remote_media_entry* find(std::string_view name) const;
    const by_name& all() const { return by_id_; }

private:
    bool has(const remote_media_entry& entry) const;

    by_name by_id_;
    // Sessions by their H.323 name and id.
    std::map<std::pair<std::string, std::string>, remote_media_entry*> by_h323_;
};

class remote_media_session : public remote_media_entry {
public:
    MEM_CLASS(remote_media_session, "remote_media_session")

    remote_media_session(const serial& module, remote_media_index& index, text id, text h323,
                         text password);
    ~remote_media_session() override;

    const text& h323() const { return h323_; }
    const text& password() const { return password_; }
    bool closing() const { return closing_; }

    bool connected() const { return link_; }
    void connect(remote_media_link& link, const ip_addr& server);
    // Must be called when a server logs in. If the session already has a link to that server, drops
    // the old link, which must be dead.
    void drop_stale_link(const ip_addr& server);
    void link_ended();

private:
    void serial_event(serial* sender, event& e) override;
    template <class Request>
    void forward(event& e, serial& requester);
    void on_update(remote_media_event_update_session& e);
    void on_close(remote_media_event_close_session&);

    remote_media_index& index_;
    text h323_;
    text password_;
    remote_media_link* link_ = nullptr;
    ip_addr server_;
    bool closing_ = false;
};

} // namespace tarv_os
