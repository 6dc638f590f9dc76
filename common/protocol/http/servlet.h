// Each request is served by one servlet, which reads and answers it through a servlet_context. Each
// kind of servlet registers itself for a type of file:
//
//     static const servlet_kind_of<servlet_static> static_kind(httpfile_type::static_file,
//                                                              {http_method::get,
//                                                              http_method::head});
#pragma once

#include "common/lib/ip_addr.h"
#include "common/os/trace_switch.h"
#include "common/protocol/http/http_response.h"
#include "common/protocol/http/httpfile.h"

namespace tarv_os {

class webdav_share;

// A request over HTTP or TFTP. Over TFTP it only has its file and its answer.
class servlet_context {
public:
    ip_addr client;
    http_head head;
    const httpfile* file = nullptr; // the web file that the path names, if any
    uint16_t access_flags = 0;      // flags of httpfile_flag

    const char* get_query(std::string_view name) const { return head.query.find(name); }
    virtual std::string_view user() const { return {}; } // empty unless a password was checked
    virtual unsigned user_level() const { return 0; }
    virtual std::string_view realm() const { return {}; }
    virtual const trace_switch& servlet_trace() const { return no_trace; }
    virtual const trace_switch& http_trace() const { return no_trace; }

    // The last piece of an answer ends the request. Its servlet is deleted when the call into it
    // has returned.
    virtual void send_response(packet content, piece which) = 0; // the server writes the header
    // Selects the framing of further content, which the servlet sends by send_response().
    enum class later_content : uint8_t { plain, chunked };
    // The servlet writes the header. Header and body may each be null. Neither is framed in chunks.
    virtual void send(packet header, packet body, piece which,
                      later_content later = later_content::plain) = 0;
    // Replaces the answer. It is sent at the next send_response(), or when the request body is
    // complete.
    virtual void set_status(http_status) {}
    virtual void abort_answer() {} // closes the connection, because the answer can't be completed

    virtual void recv_more() {}

    virtual void cmd_start(packet command) = 0; // runs a command, and requests its output
    virtual void cmd_read() {}                  // requests more output, unless already requested
    virtual void cmd_write(packet, piece, uint32_t /*total*/) {}
    // Sends a websocket message to the session of the login.
    virtual void send_message(packet, bool /*close*/) {}
    virtual void trace_command() const {}

    // Returns the owner for the servlet's timer, whose context must not be 0. Null if another
    // request already shows the log.
    virtual serial* begin_syslog() { return nullptr; }
    virtual webdav_share* webdav() { return nullptr; }
    serial_ref last_webdav_backend; // backend of the connection's previous WebDAV request

protected:
    ~servlet_context() = default;

private:
    static constexpr trace_switch no_trace{};
};

// Serves one request. The first call is login_ok().
class servlet {
public:
    explicit servlet(servlet_context& context)
        : trace(context.servlet_trace()), context(context),
          content(context.file ? context.file->content : "") {}
    servlet(const servlet&) = delete;
    virtual ~servlet() = default;

    virtual void login_ok() {}
    // Receives the request body. Bytes that the servlet leaves in `body` are passed again with the
    // next ones.
    virtual void recv_content(packet& /*body*/, bool /*complete*/) {}
    // Returns how many bytes of the body wait to be stored. If there are too many, the client is
    // paused.
    virtual int unstored() const { return 0; }
    virtual void send_result() {} // called when everything sent so far has left the queue
    virtual void cmd_read_result(packet, bool /*complete*/) {}
    virtual void cmd_write_result(packet) {}
    virtual void message(packet, bool /*close*/) {}
    virtual void timeout() {}
    virtual bool idle_close() { return true; } // true if the connection may be closed while idle

protected:
    void answer(std::string_view page) { context.send_response(packet(page), piece::last); }

    const trace_switch& trace;
    servlet_context& context;
    const std::string_view content; // content of the file
};

class servlet_kind {
public:
    // A kind without a list of methods serves every method.
    servlet_kind(httpfile_type type, std::initializer_list<http_method> methods);
    servlet_kind(const servlet_kind&) = delete;
    virtual ~servlet_kind() = default;

private:
    friend std::unique_ptr<servlet> servlet_factory(servlet_context&, httpfile_type, http_method);
    virtual std::unique_ptr<servlet> create(servlet_context& context) const = 0;

    const httpfile_type type_;
    uint32_t methods_ = 0;           // one bit for each method served
    const servlet_kind* const next_; // the kind registered before this one
};

template <class Servlet>
class servlet_kind_of final : public servlet_kind {
public:
    using servlet_kind::servlet_kind;

private:
    std::unique_ptr<servlet> create(servlet_context& context) const override {
        return std::make_unique<Servlet>(context);
    }
};

// Creates the servlet for a type of file and a method. Returns null if no kind serves them.
std::unique_ptr<servlet> servlet_factory(servlet_context& context, httpfile_type type,
                                         http_method method);

} // namespace tarv_os
