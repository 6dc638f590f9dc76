// Speaks with a file provider for one WebDAV request.
#pragma once

#include "common/lib/list.h"
#include "common/os/file_events.h"
#include "common/os/retire.h"
#include "common/os/timer.h"
#include "common/protocol/http/servlet.h"
#include "common/protocol/http/webdav/webdav_share.h"

namespace tarv_os {

class dav_method;

// A piece of the request's body, or its end. With neither: the answer so far is on its way.
struct private_event_data {
    static constexpr event_type type{0x2100, "PRIVATE_DATA"};
    packet data;
    bool complete = false;
    void trace(trace_text& out) const {
        out.print("PRIVATE_DATA(%u%s)", data.length(), complete ? ",complete" : "");
    }
};

// The share owns it. It outlives its request until its handles are closed, and keeps the file of a
// GET for two seconds, since a client that reads in ranges asks for the next one at once.
class webdav_backend final : public serial, public list_element, public retirable {
public:
    MEM_CLASS_DESCRIBED(webdav_backend, "webdav_backend", describe)

    webdav_backend(webdav_share& share, bool traced);
    ~webdav_backend() override;

    // ---- For the servlet
    bool can_go_on_with(const dav_path& wanted) const; // as the next GET of its connection
    void start(servlet_context& request, dav_path path);
    void tell_self(private_event_data e);
    void session_deleted();

    // ---- For the method: what is asked
    webdav_share& share;
    http_head head;
    dav_path path;
    dav_place place;
    bool body_complete = false;
    void ask_for_body();

    // The provider and its handles. What can't be made is answered.
    void tell_provider(event e);
    void open_file(uint32_t flags);
    void open_directory();
    bool has_file() const { return file_.get(); }
    bool file_is_open() const { return has_file() && !file_closing_; }
    void tell_file(event e) { send(file_, std::move(e)); }
    void tell_directory(event e) { send(directory_, std::move(e)); }
    void close_file(); // these two: unless it is closing
    void close_directory();
    // Makes those who keep the path's file without need close it; false when there is none.
    bool close_idle_users();

    enum class transfer : uint8_t { idle, waiting, busy }; // busy: a read or write is out
    transfer transfer_state() const { return transfer_; }
    void enter(transfer state);
    uint32_t file_size = 0; // of the open file
    uint32_t position = 0;

    // The answer. Nothing is sent behind a complete one.
    void answer(std::string_view status, std::string_view fields = ""); // without a body
    void answer_created(std::string_view location);
    void answer_error(file_result result);
    void answer_error() { answer("500 Internal Server Error"); }
    // With date and server. Without a length the body follows in chunks.
    void begin_answer(std::string_view status, std::string_view fields,
                      std::optional<uint32_t> length, std::string_view last_field = "");
    static std::string content_fields(const char* type);
    void answer_with(std::string_view status, std::string_view fields, packet body);
    void send_piece(packet bytes, piece which);

    template <class... Values>
    void note(format_for<Values...> format, const Values&... values) const {
        if (traced_)
            debug::vprintf(format.text, pack_values(values...));
    }

private:
    static void describe(const void* object, packet& into);
    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t) override;
    void on_data(private_event_data& e);
    void on_file_closed(file_event_close&);
    void on_directory_closed(file_event_closedir&);
    void release_file();
    void close_handle(const char* caller);
    void try_delete();
    uint32_t idle_seconds() const;
    std::string header_of(std::string_view status, std::string_view fields,
                          std::optional<uint32_t> length, std::string_view last_field) const;
    void send_header(const std::string& header, packet body, piece which, bool chunked = false);

    const bool traced_;
    p_timer timer_{*this};
    uint32_t sort_order_ = 0;
    servlet_context* request_ = nullptr; // null once its servlet is gone
    ip_addr client_;
    std::unique_ptr<dav_method> method_;
    bool answer_begun_ = false;
    bool send_complete_ = true;

    serial_ref file_, directory_;
    std::optional<webdav_share::open_files::iterator> listed_; // while it has a file
    bool file_closing_ = false, directory_closing_ = false;
    transfer transfer_ = transfer::idle;
    uint32_t last_change_ = 0;     // of the transfer, as a time stamp
    unsigned outstanding_ = 0;     // requests to the provider
    unsigned private_pending_ = 0; // events to itself
};

} // namespace tarv_os
