// Servlets for files whose lines are commands.
#include "common/lib/str.h"
#include "common/protocol/http/command_servlet.h"

namespace tarv_os {

// Takes the next line that isn't empty. Returns an empty one after the last.
static std::string_view take_command_line(std::string_view& lines) {
    const std::string_view line = str::take_line(lines = str::trim(lines, "\r\n"));
    lines = str::trim(lines, "\r\n");
    return line;
}

// Runs the lines of a file as commands, one by one, and sends their output. "#..." is a comment,
// which is sent, too. "-..." is a command that is shown before its output. A path that begins with
// "!" is itself a command.
class servlet_cmd final : public servlet {
public:
    MEM_CLASS(servlet_cmd, "servlet_cmd")
    using servlet::servlet;

private:
    void login_ok() override {
        if (context.file)
            run_next_line();
        else
            run(str::url_decode(context.head.path.substr(1)));
    }

    void run_next_line() {
        std::string_view line = take_command_line(lines_);
        for (; line.starts_with('#'); line = take_command_line(lines_))
            send(packet(lib_string("%s\r\n", line)), piece::more);
        if (line.empty())
            return send(packet::empty_packet(), piece::last);
        if (line.starts_with('-')) {
            line.remove_prefix(1);
            send(packet(lib_string("##%s\r\n", line)), piece::more);
        }
        run(line);
    }

    void run(std::string_view command) {
        complete_ = false;
        context.cmd_start(packet(command));
    }

    void cmd_read_result(packet output, bool complete) override {
        complete_ = complete;
        const bool last = complete && lines_.empty();
        if (output.empty() && !last) // nothing would be sent, so no send_result would come
            return send_result();
        if (output.empty() && !has_sent_ && context.access_flags & httpfile_flag::needs_output)
            return context.send(
                packet("HTTP/1.1 503 Service Unavailable\r\nContent-Length: 0\r\n\r\n"), {},
                piece::last);
        send(std::move(output), last_if(last));
    }

    void send_result() override { complete_ ? run_next_line() : context.cmd_read(); }

    void send(packet bytes, piece which) {
        has_sent_ = true;
        context.send_response(std::move(bytes), which);
    }

    std::string_view lines_ = content; // command lines that haven't run yet
    bool complete_ = false;            // true once all output of the current line has arrived
    bool has_sent_ = false;
};

// Answers with the output of all lines at once.
class servlet_cmd1 final : public collecting_servlet {
public:
    MEM_CLASS(servlet_cmd1, "servlet_cmd1")
    using collecting_servlet::collecting_servlet;

private:
    void login_ok() override { output({}); }

    void output(packet whole) override {
        page_.join(std::move(whole));
        const std::string_view line = take_command_line(lines_);
        if (line.empty())
            context.send_response(std::move(page_), piece::last);
        else
            context.cmd_start(packet(line));
    }

    std::string_view lines_ = content;
    packet page_ = packet::empty_packet();
};

static const servlet_kind_of<servlet_cmd> cmd_kind(httpfile_type::cmd, {http_method::get});
static const servlet_kind_of<servlet_cmd1> cmd1_kind(httpfile_type::cmd1, {http_method::get});

} // namespace tarv_os
