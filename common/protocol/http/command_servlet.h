// The bases of the servlets that run commands on the request's command stream.
#pragma once

#include "common/protocol/http/command_text.h"

namespace tarv_os {

class command_servlet : public servlet {
protected:
    using servlet::servlet;

    // A command that doesn't fit is not run, and the answer is 400.
    bool run(const command_text& command);
    bool refuse_unless_fitting(const command_text& command); // whether it fits

    // The argument "xsl", escaped; empty without one.
    std::string style_sheet() const;
    // The line that names it; none for a name that begins with '*', which only asks for XML.
    std::string style_sheet_line() const;
    // For answers that are XML only where a style sheet is named.
    std::string xml_head_if_styled() const;
    void answer_error(std::string text); // as a 500, when the body has come

    // Whether the body is too long to be kept whole. One in chunks doesn't tell its length before.
    static constexpr uint32_t max_form_kb = 512;
    bool exceeds(uint32_t kb, const packet& body) const {
        return std::max(context.head.content_length, body.length()) > int64_t{kb} * 1024;
    }

    static constexpr char xml_declaration[] = "<?xml version=\"1.0\" encoding=\"utf-8\"?>";
};

// Passes the output of its command on as the answer, as fast as the client takes it.
class streaming_servlet : public command_servlet {
protected:
    using command_servlet::command_servlet;
    virtual std::string output_head() const { return {}; }

    void cmd_read_result(packet output, bool complete) final;
    void send_result() final { context.cmd_read(); }

private:
    bool begun_ = false;
};

// Hears the output of each command when it is complete.
class collecting_servlet : public command_servlet {
protected:
    using command_servlet::command_servlet;
    virtual void output(packet whole) = 0;

    void cmd_read_result(packet output, bool complete) final;

private:
    packet collected_ = packet::empty_packet();
};

} // namespace tarv_os
