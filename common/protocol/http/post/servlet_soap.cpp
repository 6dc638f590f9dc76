#include "common/lib/str.h"
#include "common/protocol/http/command_servlet.h"
#include "common/protocol/http/post/multipart.h"

namespace tarv_os {

// Passes the body as a command to the session of the login. If the requested page itself holds a
// command, the body is a form whose file is appended to that command.
class servlet_soap final : public streaming_servlet {
public:
    MEM_CLASS(servlet_soap, "servlet_soap")
    using streaming_servlet::streaming_servlet;

private:
    static constexpr size_t max_content_without_command = 10;
    static constexpr int max_body = 16384; // limit of the body, above what any session reads

    void recv_content(packet& body, bool complete) override {
        const bool has_command = content.size() > max_content_without_command;
        if (!has_command)
            body.drop_tail(std::max(0, body.length() - max_body));
        else if (exceeds(max_form_kb, body))
            return context.set_status({http_code::bad_request});
        if (!complete)
            return;
        packet command = packet::empty_packet();
        if (!has_command) {
            command.join(std::move(body));
        } else {
            command.put_tail(
                command_text(content).add_word(str::view(context.get_query("cn"))).add(" ").str());
            command.join(multipart_reader(context).exec_post(body, complete));
        }
        context.cmd_start(std::move(command));
    }
};

static const servlet_kind_of<servlet_soap> soap_kind(httpfile_type::soap, {http_method::post});

} // namespace tarv_os
