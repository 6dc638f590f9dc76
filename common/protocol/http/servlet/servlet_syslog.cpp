#include "common/lib/str.h"
#include "common/os/timer.h"
#include "common/protocol/http/servlet.h"

namespace tarv_os {

// A page that never ends: it shows each line of the log as it comes.
class servlet_syslog final : public servlet {
public:
    MEM_CLASS(servlet_syslog, "servlet_syslog")
    using servlet::servlet;

private:
    static constexpr uint32_t keep_alive_ticks = 6000;
    static constexpr char nothing[] = "<B></B>";
    static constexpr size_t max_waiting = 100000;

    void login_ok() override {
        serial* connection = context.begin_syslog();
        if (!connection)
            return answer("Error: syslog in use");
        timer_.emplace(*connection, 1);
        timer_->start(keep_alive_ticks);
        packet page(
            "<html>\n<head>\n<link rel=\"stylesheet\" href=\"work.css\" type=\"text/css\">\n"
            "<script type=\"text/javascript\">function s() { self.scrollBy(0,100); }"
            "</script>\n</head>\n<body>\n<strong>Syslog</strong>\n<code><pre>\n");
        for (int i = 0; i < 36; ++i) // browsers don't render a page that is too short
            page.put_tail(nothing);
        context.send_response(std::move(page), piece::more);
    }

    // A browser that stops reading misses some lines.
    void cmd_read_result(packet line, bool) override {
        if (waiting_ > max_waiting) {
            has_gap_ = true;
            return;
        }
        std::string shown;
        for (const char c : line.str()) {
            if (c == '&' || c == '<' || c == '>')
                shown += lib_string("&#%03i;", int{c});
            else
                shown += c;
        }
        show(shown + "<script language=\"javascript\">s();</script>");
    }

    void send_result() override {
        waiting_ = 0;
        if (std::exchange(has_gap_, false))
            show("\n...\n");
    }

    void timeout() override { show(nothing); }

    void show(std::string_view html) {
        waiting_ += html.size();
        context.send_response(packet(html), piece::more);
        timer_->start(keep_alive_ticks);
    }

    std::optional<p_timer> timer_;
    size_t waiting_ = 0;   // bytes on their way to the browser
    bool has_gap_ = false; // later lines were dropped
};

static const servlet_kind_of<servlet_syslog> syslog_kind(httpfile_type::syslog, {http_method::get});

} // namespace tarv_os
