// One SIP request or response, received or being built.
#pragma once

#include "common/lib/packet.h"
#include "common/os/memory.h"
#include "common/protocol/sip/message/sip_tables.h"

#include <vector>

namespace tarv_os {

class SIP_Body;

// A header value that can be written into a message.
class SIP_Generic_Parameter {
public:
    virtual sip_header get_header_index() const = 0;
    virtual std::string encode() const = 0;
    virtual ~SIP_Generic_Parameter() = default;
};

// The values of one header, in their order: for (std::string_view via : message.headers(row)).
class sip_header_values {
public:
    static constexpr size_t capacity = 21; // further values are ignored

    void add(std::string_view value) { values_.at(size_++) = value; }
    size_t size() const { return size_; }
    bool empty() const { return size_ == 0; }
    std::string_view operator[](size_t n) const { return values_.at(n); }
    auto begin() const { return values_.begin(); }
    auto end() const { return values_.begin() + size_; }

private:
    std::array<std::string_view, capacity> values_;
    size_t size_ = 0;
};

// The whole body, or one part of a multipart body.
struct sip_body_part {
    sip_content_type type = sip_content_type::none;
    std::string text;
    std::string content_id; // empty if the part has no Content-ID
};

struct sip_message_options {
    bool compact = false; // send one-letter header names
    bool trace = false;   // write messages and memory counters to the debug output
};

// Memory used by all existing messages.
struct sip_message_allocations {
    unsigned messages = 0;
    unsigned alloc_size = 0; // sum of the buffer sizes of all messages
    unsigned alloc_size_max = 0;
};

// The start line and all header values are in one buffer of a fixed size. Returned values are
// zero-terminated, and valid as long as the message, unless their row is replaced. The To value is
// also invalid after add_to_tag or set_to_display_name. CR and LF in stored texts become blanks, so
// that no value can start a new line.
class SIPMessage {
public:
    MEM_CLASS(SIPMessage, "SIPMessage");

    enum class message_kind : uint8_t { request, response, unknown };
    static constexpr size_t max_size = 8192;

    // Creates a buffer for `length` characters; 0 stands for the maximum.
    explicit SIPMessage(size_t length = 0, sip_message_options options = {});
    SIPMessage(const SIPMessage&) = delete;
    SIPMessage& operator=(const SIPMessage&) = delete;
    ~SIPMessage();

    static const sip_message_allocations& allocations();
    size_t size() const { return buffer_.size(); }
    size_t used() const { return used_; }
    // Frees unused memory. Returned values become invalid, now and when the buffer grows again.
    void shrink_to_fit();

    // ---- Reading

    message_kind kind() const { return kind_; }
    bool is_request() const { return kind_ == message_kind::request; }
    bool is_response() const { return kind_ == message_kind::response; }
    std::string_view request_uri() const { return header(sip_header::request_uri); }
    unsigned response_code() const; // returns 0 for a request
    std::string_view call_id() const { return header(sip_header::call_id); }
    size_t fingerprint() const { return fingerprint_; } // hash of all received bytes

    // These functions return whole lines, including commas.
    const char* get_header(sip_header row, size_t n = 0) const; // null if there is no such header
    // Returns an empty text if there is no such header.
    std::string_view header(sip_header row, size_t n = 0) const;
    sip_header_values headers(sip_header row) const;
    size_t count_header(sip_header row) const;
    // Also true for an empty header.
    bool has_header(sip_header row) const { return count_header(row) > 0; }

    // ---- Building. Without enough room nothing is added: false, and a debug line.

    void set_request_line(sip_method method, str::view uri);
    // `code` must be known to sip_reason_phrase(). If `reason` is empty, the standard phrase is
    // used.
    void set_status_line(unsigned code, str::view reason = {});

    bool add_header(sip_header row, str::view value);    // also adds an empty value
    bool add_header(sip_header row, const char* value) { // adds nothing if the value is null
        return value && add_header(row, str::view(value));
    }
    // Adds nothing if the value is null.
    bool add_header(sip_header row, const std::same_as<text> auto& value) {
        return add_header(row, value.or_null());
    }
    bool add_parameter(const SIP_Generic_Parameter& parameter);
    // Overwrites the first value of the header if the new one fits. Otherwise replaces all its
    // values.
    bool replace_header(sip_header row, str::view value);
    bool replace_parameter(const SIP_Generic_Parameter& parameter);
    void copy_header(const SIPMessage& source, sip_header row); // copies all values of the header

    // Sets Authorization or Proxy-Authorization. It is sent before all other headers, and stored
    // outside of the buffer.
    void set_auth_header(sip_header row, str::view value);
    // Sets complete header lines that are sent after all other headers. Use sip_raw_header_line()
    // for fields from a peer.
    void set_raw_headers(str::view lines);

    // These functions change the To header. They return false if there is none.
    bool add_to_tag(uint32_t tag);
    bool set_to_display_name(str::view name); // also returns false if the name is empty

    // ---- The body

    // set_body() and set_body_text() also add Content-Type and Content-Length. For an empty body
    // they add nothing, and return false.
    bool set_body(const SIP_Body& body);
    bool set_body_text(str::view body, str::view content_type = {}); // default content type: SDP
    size_t append_body_data(byte_view bytes);       // returns the new length of the body
    size_t append_body_packet(const packet& bytes); // returns the number of added bytes

    const packet& get_body() const { return body_; }

    // Finds the body, or the part of a multipart body, with this type. Returns null if there is
    // none. The result is valid until the body changes. A body without Content-Type counts as SDP.
    const sip_body_part* find_body_part(sip_content_type wanted) const;
    const char* get_body_part(sip_content_type wanted) const; // returns the text of the part

    // ---- On the wire

    // Reads a received message. Returns false if it has no readable start line. The sort key of the
    // packet must be the length of the header block without the empty line after it, or 0 if the
    // block ends at the first empty line.
    bool decode(packet received);
    bool validate() const; // writes the first missing header to the debug output
    // Returns false, and writes nothing, if the message is invalid or too long.
    bool encode(packet& into);

    bool verified = false; // true when DNS has confirmed the caller's domain

private:
    struct stored_value {
        uint16_t offset = 0, length = 0; // position of the value in the buffer
        uint16_t next = 0;               // index of the next value of this header
    };
    struct row_values {
        uint16_t first = 0, last = 0; // indexes of the first and last value of a header
        uint8_t count = 0;
    };

    void trace_allocations() const;
    void resize_buffer(size_t size);
    bool has_stored(sip_header row) const;
    bool has_room(sip_header row, size_t length) const;
    void store(size_t offset, std::string_view value);
    void link(sip_header row, size_t offset, size_t length);
    void link_in_place(sip_header row, std::string_view value);
    bool parse(size_t length);
    bool parse_start_line(std::string_view line);
    std::string header_text() const;
    bool add_body(packet bytes, std::string_view content_type);
    std::vector<sip_body_part> split_body() const;

    sip_message_options options_;
    message_kind kind_ = message_kind::unknown;
    std::vector<char> buffer_;
    size_t room_; // requested buffer size
    size_t used_ = 0, fingerprint_ = 0;
    std::array<row_values, sip_header_count> rows_{};
    std::vector<stored_value> values_;

    sip_header auth_row_ = sip_header::authorization;
    std::string auth_text_;
    std::optional<std::string> to_override_;
    std::string raw_headers_;

    packet body_;
    // Parts of the body; created when first needed.
    mutable std::optional<std::vector<sip_body_part>> parts_;
};

// Returns the Content-Length in a header block that begins with the start line. 0 if there is none;
// at most 0xffffffff. The decoder reads the same value.
uint32_t sip_content_length(std::string_view header_block);

// Creates a complete line "name: value" from fields that a peer has chosen. Returns an empty text
// for headers that route or frame a request, because peers must not set those (RFC 3261, section
// 19.1.5).
std::string sip_raw_header_line(str::view name, str::view value);

} // namespace tarv_os
