// Texts between the call layer and a fax channel. They look like URLs, but without URL encoding.
#pragma once

#include "common/media/t30/t30.h"
#include "common/voip/channel_event.h"

namespace tarv_os {

// One CHANNEL_CONTROL has a length, a type, and a text or a part of it.
struct fax_url_part {
    std::string text;
    bool more = false; // more parts follow

    static std::optional<fax_url_part> read(const packet& control); // none if it is empty
    static std::vector<channel_event_control> write(std::string_view text);
    // The result is sent in one message.
    static channel_event_control disconnect(std::string_view result);
};

std::string fax_progress_url(const fax_report& report); // describes progress or a failure
std::string fax_aborted_url(const char* cause, std::string_view description);
std::string fax_error_url(const char* cause, std::string_view description);

} // namespace tarv_os
