#include "common/protocol/http/command_servlet.h"

namespace tarv_os {

// Runs the command of its file with the query, or the fields of a posted form, as options.
class servlet_mod_cmd final : public streaming_servlet {
public:
    MEM_CLASS(servlet_mod_cmd, "servlet_mod_cmd")
    using streaming_servlet::streaming_servlet;

private:
    // Twice the limit of a command, so the command of a form that is cut off here is refused.
    static constexpr int max_form = 16384;

    void login_ok() override {
        if (context.head.method != http_method::post)
            start();
    }

    void recv_content(packet& body, bool complete) override {
        form_.join(std::exchange(body, {}).copy_head(max_form - form_.length()));
        if (!complete)
            return;
        context.head.query = http_query::of_form(form_.str());
        start();
    }

    void start() {
        if (context.get_query("cmd"))
            context.trace_command();
        run(command_text::of_file(context).add_user(context));
    }

    std::string output_head() const override {
        const std::string sheet = style_sheet_line();
        const bool declared =
            (!sheet.empty() || context.get_query("xml")) && !context.get_query("no-header");
        return declared ? xml_declaration + ("\n" + sheet) : sheet;
    }

    packet form_;
};

static const servlet_kind_of<servlet_mod_cmd> mod_cmd_kind(httpfile_type::mod_cmd,
                                                           {http_method::get, http_method::post});

} // namespace tarv_os
