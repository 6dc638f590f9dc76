// Handles through which a WebDAV request accesses a file or a directory.
#pragma once

#include "common/protocol/http/webdav/dav_answer.h"
#include "common/protocol/http/webdav/webdav_share.h"

namespace tarv_os {

// Holds a file or directory object of a file provider. The provider gets the object back once it
// has closed.
class dav_handle {
public:
    explicit dav_handle(serial& user) : user_(user) {}
    dav_handle(const dav_handle&) = delete;

    bool exists() const { return handle_.get(); }
    const void* address() const { return handle_.get(); } // shown in the dump
    void send(event e) { user_.send(handle_, std::move(e)); }
    void return_to_provider();

protected:
    bool adopt(const dav_request& request, serial* made);
    bool begin_closing() { return !std::exchange(is_closing_, true); }
    bool is_closing() const { return is_closing_; }

    serial& user_; // receives the handle's events

private:
    serial_ref handle_;
    serial_ptr<file_provider> provider_;
    bool is_closing_ = false;
};

class dav_directory : public dav_handle {
public:
    using dav_handle::dav_handle;

    // Opens a directory. Returns false if no handle is available.
    bool open(const dav_request& request, uint32_t order, trace_switch trace);
    void close();     // does nothing if it is closing already
    bool on_closed(); // true if the close was not requested
};

class dav_file : public dav_handle {
public:
    dav_file(serial& user, webdav_share& share, const dav_answer& answer, trace_switch trace)
        : dav_handle(user), share_(share), answer_(answer), trace_(trace) {}

    bool open(const dav_request& request, uint32_t flags); // false if no handle is available
    bool is_open() const { return exists() && !is_closing(); }
    void close();     // does nothing if it is closing already
    bool on_closed(); // true if the close was not requested, or interrupts a transfer
    void return_to_provider();

    enum class transfer : uint8_t { idle, waiting, busy }; // busy: a read or write is pending
    transfer state() const { return transfer_; }
    void enter(transfer state);
    uint32_t idle_seconds() const;
    const ip_addr& client() const { return client_; }

    // Size and position for GET, which may continue where the previous GET stopped.
    uint32_t size = 0;
    uint32_t position = 0;

private:
    void record_close_state(const char* from, const char* to);

    webdav_share& share_;
    const dav_answer& answer_;
    const trace_switch trace_;
    ip_addr client_;
    bool is_read_ = false; // true for reading, false for writing
    // Entry in the list of open files; set while there is a handle.
    std::optional<webdav_share::open_files::iterator> listed_;
    transfer transfer_ = transfer::idle;
    uint32_t last_change_ = 0; // time stamp of the last change of state
};

} // namespace tarv_os
