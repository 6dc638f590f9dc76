#include "common/protocol/http/command_servlet.h"

#include "common/lib/str.h"

namespace tarv_os {

bool command_servlet::refuse_unless_fitting(const command_text& command) {
    if (command.fits())
        return true;
    context.set_status({http_code::bad_request});
    return false;
}

bool command_servlet::run(const command_text& command) {
    const bool fits = refuse_unless_fitting(command);
    if (fits)
        context.cmd_start(packet(command.str()));
    return fits;
}

std::string command_servlet::style_sheet() const {
    return str::xml_escape(context.get_query("xsl"));
}

std::string command_servlet::style_sheet_line() const {
    const std::string name = style_sheet();
    if (!context.get_query("xsl") || name.starts_with('*'))
        return {};
    return lib_string("<?xml-stylesheet type=\"text/xsl\" href=\"%s\"?>\n", name);
}

std::string command_servlet::xml_head_if_styled() const {
    return style_sheet().empty() ? "" : xml_declaration + style_sheet_line();
}

void command_servlet::answer_error(std::string text) {
    context.set_status({http_code::server_error, std::move(text)});
}

void streaming_servlet::cmd_read_result(packet output, bool complete) {
    if (output.empty() && !complete) // nothing would be sent, so no send_result would come
        return context.cmd_read();
    if (!std::exchange(begun_, true))
        output.put_head(output_head());
    context.send_response(std::move(output), last_if(complete));
}

void collecting_servlet::cmd_read_result(packet output, bool complete) {
    collected_.join(std::move(output));
    if (complete)
        this->output(std::exchange(collected_, packet::empty_packet()));
    else
        context.cmd_read();
}

} // namespace tarv_os
