// Writes a submitted form to the configuration store: sends its lines, then "write" and "activate",
// and answers the form when all results have arrived.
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

// A member of the serial that sends the lines and receives the MODULE_CONFIG_RESULT events.
class config_writer {
public:
    // Sends the lines, then "write" and "activate", to the store or, if there is none, to the
    // requester.
    void write(serial& from, const serial_ref& requester, const std::vector<std::string>& lines,
               serial* store = nullptr);

    bool busy() const;   // results are awaited, and the store still exists
    bool count_result(); // returns true for the last awaited result
    // Sends MODULE_CMD_RESULT to the requester, if that still exists.
    void answer(serial& from, packet data);
    const serial_ref& requester() const { return requester_; }

private:
    void send_line(serial& from, const serial_ref& requester, std::string_view line, serial* store);
    serial_ref requester_;
    serial_ref store_;
    int awaited_ = 0;
};

// Decodes a form value and makes it a single word of a configuration line. Characters that would
// end the word or line, or start an option or a quotation, stay encoded.
std::string config_line_value(std::string_view form_value);

// Makes a value that isn't URL-encoded a single word of a configuration line.
std::string config_line_word(std::string_view value);

} // namespace tarv_os
