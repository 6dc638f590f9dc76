#include "common/lib/header_parameters.h"
#include "common/lib/str.h"
#include "common/protocol/http/command_servlet.h"

namespace tarv_os {

// Runs each line of the form's field "cmd" as a command, and then shows its own page.
class servlet_cfgform final : public collecting_servlet {
public:
    MEM_CLASS(servlet_cfgform, "servlet_cfgform")
    using collecting_servlet::collecting_servlet;

private:
    void recv_content(packet& body, bool complete) override {
        if (exceeds(max_form_kb, body))
            return context.set_status({http_code::bad_request});
        if (!complete)
            return;
        form_ = std::exchange(body, {}).str();
        rest_ = form_;
        boundary_ = str::take_line(rest_);
        while (!rest_.empty() && !read_part_header())
            while (take_value_line()) {
            }
        output({});
    }

    bool read_part_header() { // true for the part of the field "cmd"
        const trace_switch& trace = context.http_trace();
        bool found = false;
        for (std::string_view line; !(line = str::take_line(rest_)).empty();) {
            int number = 0;
            for (std::string_view words = line; trace && !words.empty();)
                trace("%i: <%s>", number++, str::take_word(words));
            found |= str::equal_nocase(header_parameters(line, ';')["name"], "cmd");
        }
        if (found)
            trace("qs cmd found");
        return found;
    }

    // Returns the next line of the field; null at the end of the part. The last boundary is
    // followed by "--".
    std::optional<std::string_view> take_value_line() {
        if (rest_.empty())
            return {};
        const std::string_view line = str::take_line(rest_);
        return line.starts_with(boundary_) ? std::nullopt : std::optional(line);
    }

    void output(packet) override {
        while (const auto line = take_value_line())
            if (!line->empty())
                return context.cmd_start(packet(*line));
        answer(content);
    }

    std::string form_;
    std::string_view rest_, boundary_; // views into form_
};

static const servlet_kind_of<servlet_cfgform> cfgform_kind(httpfile_type::cfgform,
                                                           {http_method::post});

} // namespace tarv_os
