#include "common/lib/str.h"
#include "common/os/module.h"
#include "common/protocol/http/command_servlet.h"
#include "common/protocol/http/post/multipart.h"

namespace tarv_os {

// Passes a form and its file, in one command, to the module that the path begins with.
class servlet_post_mod final : public collecting_servlet {
public:
    MEM_CLASS(servlet_post_mod, "servlet_post_mod")
    using collecting_servlet::collecting_servlet;

private:
    void recv_content(packet& body, bool complete) override {
        const char* max_kb = context.get_query("maxsize");
        if (exceeds(max_kb ? str::to_unsigned(max_kb) : max_form_kb, body))
            return refuse("File too large");
        if (!complete)
            return;
        std::string_view path = context.head.domain;
        const std::string module(str::take_until(path, "/"));
        if (!modman::find(module.c_str()))
            return refuse("Unknown target");

        multipart_reader form(context);
        packet file = form.exec_post(body, complete);
        command_text command("mod post ");
        command.add_word(module).add(" ").add_word(path);
        for (const auto& [name, value] : form.fields())
            command.add_option(name, str::url_encode(value));
        if (form.has_file())
            command.add_option(form.file().name, str::url_encode(form.file().value));
        if (!refuse_unless_fitting(command))
            return;
        file.put_head(command.add("\n").str());
        context.cmd_start(std::move(file));
    }

    void refuse(const char* why) {
        debug::printf("servlet_post_mod: %s", why);
        const std::string head = xml_head_if_styled();
        answer_error(head.empty() ? "" : head + lib_string("<info error='%s'/> ", why));
    }

    void output(packet whole) override {
        whole.put_head(xml_head_if_styled());
        context.send_response(std::move(whole), piece::last);
    }
};

static const servlet_kind_of<servlet_post_mod> post_mod_kind(httpfile_type::post_mod,
                                                             {http_method::post});

} // namespace tarv_os
