// The header of a response, or of one part of a multipart response.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace tarv_os {

struct http_response_head {
    explicit http_response_head(std::string_view text);

    std::optional<int> status; // status of the response; empty for a part of a multipart response
    std::optional<int64_t> content_length;
    bool chunked = false;
    bool closes = false;     // the server closes the connection after this response
    bool says_close = false; // stated by a header, not just implied by HTTP/1.0
    bool multipart = false;  // each part follows with its own header
    std::string location;
    std::vector<std::string> challenges; // the values of WWW-Authenticate
    std::vector<std::string> other_lines;

private:
    void read_line(std::string_view line);
};

} // namespace tarv_os
