// Executes a WebDAV request with the help of a file provider.
#pragma once

#include "common/lib/list.h"
#include "common/os/retire.h"
#include "common/os/timer.h"
#include "common/protocol/http/webdav/dav_file.h"

namespace tarv_os {

class dav_method;

// An event that the backend sends to itself. It contains a piece of the request's body, or marks
// its end. Without either, it reports that everything sent so far has left the queue.
struct private_event_data {
    static constexpr event_type type{0x2100, "PRIVATE_DATA"};
    packet data;
    bool complete = false;
    void trace(trace_text& out) const {
        out.print("PRIVATE_DATA(%u%s)", data.length(), complete ? ",complete" : "");
    }
};

// Executes one request. The share owns the backend, which outlives the request until its handles
// are closed. After a GET it keeps the file open for two seconds, because a client that reads in
// ranges soon requests the next one.
class webdav_backend final : public serial, public list_element, public retirable {
public:
    MEM_CLASS_DESCRIBED(webdav_backend, "webdav_backend", describe)

    webdav_backend(webdav_share& share, bool traced);
    ~webdav_backend() override;

    // ---- For the servlet
    // True if the open file can serve the connection's next GET.
    bool can_continue_with(const dav_path& wanted) const;
    void start(servlet_context& request, dav_path path);
    void send_to_self(private_event_data e);
    int unstored() const; // bytes of the request's body that wait to be stored
    void session_deleted();

    // ---- For the method
    const dav_request& request() const { return request_; }
    uint32_t sort_order() const { return sort_order_; } // configured sort order of folder listings
    void ask_for_body();
    void send_to_provider(event e); // without a provider, the answer is an error

    webdav_share& share;
    const trace_switch tracing;
    dav_answer answer{request_.head, tracing};
    dav_file file{*this, share, answer, tracing};
    dav_directory directory{*this};

private:
    static void describe(const void* object, packet& into);
    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t) override;
    void on_data(private_event_data& e);
    void on_file_closed(file_event_close&);
    void on_directory_closed(file_event_closedir&);
    void close_handle(const char* caller);
    void try_delete();

    p_timer timer_{*this};
    dav_request request_;
    std::unique_ptr<dav_method> method_;
    uint32_t sort_order_ = 0;
    unsigned outstanding_ = 0;     // requests that the provider hasn't answered yet
    unsigned private_pending_ = 0; // events that the backend has sent to itself
};

} // namespace tarv_os
