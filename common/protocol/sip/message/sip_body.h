// A message body to be sent.
#pragma once

#include "common/lib/packet.h"
#include "common/protocol/sip/message/sip_tables.h"

namespace tarv_os {

// Parameters of a Content-Type. Empty parameters are omitted.
struct sip_body_parameters {
    std::string version, charset, type, boundary, cmd;
};

// Usage: SIP_Body body(sip_content_type::pidf, {.charset = "UTF-8"}); body.append_text(document);
class SIP_Body {
public:
    // Any other value of this type means binary data.
    enum class text_kind : uint8_t { plain, html, xml };

    SIP_Body() = default;
    explicit SIP_Body(sip_content_type type, sip_body_parameters parameters = {});
    static SIP_Body of(sip_content_type type, str::view content,
                       sip_body_parameters parameters = {});
    explicit SIP_Body(text_kind kind, sip_body_parameters parameters = {});
    explicit SIP_Body(const packet& content); // creates a body without a content type
    explicit SIP_Body(str::view content);

    // These functions return the number of added bytes.
    size_t append(const packet& bytes);
    size_t append_text(str::view more) { return append_data(more); }
    size_t append_data(byte_view bytes);
    // Appends at most 1024 bytes.
    template <class... Values>
    size_t printf(format_for<Values...> format, const Values&... values) {
        return vprintf(format.text, pack_values(values...));
    }

    bool empty() const { return data.empty(); }
    // Counts the lines in the first `limit` bytes.
    size_t count_lines(size_t limit = str::no_limit) const;
    std::string content_type_text() const; // includes the parameters

    sip_content_type content_type = sip_content_type::none;
    sip_body_parameters parameters;
    packet data;

private:
    size_t vprintf(const char* format, format_values values);
};

} // namespace tarv_os
