#include "common/media/webfax/fax_url.h"

#include "common/lib/enum_words.h"

namespace tarv_os {

constexpr uint8_t final_text = 3, continued_text = 4;
constexpr size_t longest_text = 131;

std::optional<fax_url_part> fax_url_part::read(const packet& control) {
    const std::string bytes = control.str();
    if (bytes.size() < 3 || !bytes[0])
        return {};
    const std::string text = bytes.substr(2, static_cast<uint8_t>(bytes[0]) - 1);
    return fax_url_part{std::string(up_to_zero(text)), bytes[1] == continued_text};
}

std::vector<channel_event_control> fax_url_part::write(std::string_view text) {
    std::vector<channel_event_control> messages;
    for (size_t at = 0; at < text.size(); at += longest_text) {
        const char type = at + longest_text < text.size() ? continued_text : final_text;
        messages.push_back(
            channel_event_control::of(octets(type + std::string(text.substr(at, longest_text)))));
    }
    return messages;
}

channel_event_control fax_url_part::disconnect(std::string_view result) {
    return write("DISC" + std::string(result.substr(0, longest_text - 4))).front();
}

std::string fax_aborted_url(const char* cause, std::string_view description) {
    return lib_string("aborted?cause=%s&description=%s", cause, description);
}

std::string fax_error_url(const char* cause, std::string_view description) {
    return lib_string("error?cause=%s&description=%s", cause, description);
}

std::string fax_progress_url(const fax_report& report) {
    static constexpr enum_words<fax_cause> causes{"unknown",        "no-response", "timeout",
                                                  "bad-connection", "by-remote",   "file-type",
                                                  "remote",         "protocol"};
    const char* cause = causes[report.cause];
    switch (report.status) {
    case fax_status::none:
        break;
    case fax_status::connected:
        return report.remote_identity.empty()
                   ? "connected"
                   : lib_string("connected?remote-subscriber-id=%.30s", report.remote_identity);
    case fax_status::transmitting:
        return lib_string("transmitting?page=%u", report.page) +
               (report.pages >= report.page ? lib_string("&pages=%u", report.pages) : "");
    case fax_status::receiving:
        return lib_string("receiving?page=%u", report.page);
    case fax_status::completed:
        return lib_string("completed?pages=%u", report.pages);
    case fax_status::aborted:
        return fax_aborted_url(cause, report.description);
    case fax_status::error:
        return fax_error_url(cause, report.description);
    }
    return {};
}

} // namespace tarv_os
