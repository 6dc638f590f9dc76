// Base classes of servlets that run commands on the request's command stream.
#pragma once

#include "common/protocol/http/command_text.h"

namespace tarv_os {

class command_servlet : public servlet {
protected:
    using servlet::servlet;

    // Runs a command. If it exceeds the limits, the answer is 400.
    bool run(const command_text& command);
    // Answers 400 if the command is too long; true if it fits.
    bool refuse_unless_fitting(const command_text& command);

    // Returns the request's argument "xsl", escaped; empty if it is missing.
    std::string style_sheet() const;
    // Returns the XML line that references the style sheet. A style sheet name that begins with '*'
    // only asks for XML: then the line is empty.
    std::string style_sheet_line() const;
    // The XML declaration and the style sheet line. Empty if the request names no style sheet: then
    // the answer isn't XML.
    std::string xml_head_if_styled() const;
    void answer_error(std::string text); // answers 500 once the request body is complete

    static constexpr uint32_t max_form_kb = 512;
    // True if the body is too long to be buffered. A chunked body doesn't announce its length.
    bool exceeds(uint32_t kb, const packet& body) const {
        return std::max(context.head.content_length, body.length()) > int64_t{kb} * 1024;
    }

    static constexpr char xml_declaration[] = "<?xml version=\"1.0\" encoding=\"utf-8\"?>";
};

// Streams the command's output to the client, at the client's pace.
class streaming_servlet : public command_servlet {
protected:
    using command_servlet::command_servlet;
    virtual std::string output_head() const { return {}; }

    void cmd_read_result(packet output, bool complete) final;
    void send_result() final { context.cmd_read(); }

private:
    bool begun_ = false;
};

// Collects the output of each command, and handles it when it is complete.
class collecting_servlet : public command_servlet {
protected:
    using command_servlet::command_servlet;
    virtual void output(packet whole) = 0;

    void cmd_read_result(packet output, bool complete) final;

private:
    packet collected_ = packet::empty_packet();
};

} // namespace tarv_os
