// The way of a submitted form into the configuration store: its lines, "write" and "activate" go
// out one by one, and the form is answered when all their results are back.
//
//     packet on_form(arguments words, serial& requester) {
//         if (!writer_.busy())
//             writer_.write(*this, requester, {"change X0 /name " + config_line_value(words[1])});
//         return {};
//     }
//     void on_config_result(module_event_config_result&) {
//         if (writer_.count_result())
//             writer_.answer(*this, xml_info());
//     }
#pragma once

#include "common/lib/packet.h"

namespace tarv_os {

// A member of the serial that sends the lines and gets the MODULE_CONFIG_RESULTs.
class config_writer {
public:
    // The lines, then "write" and "activate", to the store or, without one, to the requester.
    void write(serial& from, const serial_ref& requester, const std::vector<std::string>& lines,
               serial* store = nullptr);
    // A single line, which is counted like the others.
    void send_line(serial& from, const serial_ref& requester, std::string_view line,
                   serial* store = nullptr, context_t context = 0);

    bool busy() const;                      // results are awaited, from somebody who is still there
    bool count_result();                    // whether this was the last one
    void answer(serial& from, packet data); // MODULE_CMD_RESULT to the requester, unless it is gone
    const serial_ref& requester() const { return requester_; }

private:
    serial_ref requester_;
    serial_ref store_;
    int awaited_ = 0;
};

// A value of a form, decoded, as one word of a line. What would end the word or the line, or make
// an option or a quotation of it, stays encoded.
std::string config_line_value(std::string_view form_value);

// The same for a value that is not to be decoded.
std::string config_line_word(std::string_view value);

} // namespace tarv_os
