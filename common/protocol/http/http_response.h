// Headers and bodies of the answers that the server itself generates.
#pragma once

#include "common/protocol/http/http_head.h"

namespace tarv_os {

// An answer sent instead of the requested content.
struct http_status {
    http_code code;
    std::string text; // body that a servlet provides; its last character is not sent

    // `fields` are additional header lines.
    std::string header(const http_head& request, std::string_view fields) const;
    std::string_view body() const;
};

// The Location line that redirects a plain HTTP request to the same resource over TLS.
std::string http_secure_location(http_code code, const http_head& request, uint32_t https_port);

// The header line about caching, without its line end.
const char* http_cache_field(uint16_t file_flags);

// The header for a servlet's content. Without a length, the content follows in chunks.
std::string http_content_header(const http_head& request, uint16_t file_flags,
                                std::optional<int> length);
bool http_redirects(const http_head& request); // true if the answer is a 302 without content

enum class piece : uint8_t { more, last };
constexpr piece last_if(bool last) {
    return last ? piece::last : piece::more;
}

// Puts content into a chunk; null if there is nothing to send.
packet http_chunk(packet content, piece which);

} // namespace tarv_os
