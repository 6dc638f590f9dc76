// The body of a form with a file (RFC 2388). The file must be its last part: its length is what the
// parts in front of it and the closing boundary leave of the body's.
#pragma once

#include "common/protocol/http/servlet.h"

namespace tarv_os {

class multipart_reader {
public:
    struct field {
        std::string name;
        std::string value; // its first line; of the file its name
    };

    explicit multipart_reader(const servlet_context& request);

    // Takes what it can from the body, and gives the next bytes of the file. None until the file
    // has begun, and for its last bytes until the body is complete.
    packet exec_post(packet& body, bool body_complete);

    bool has_file() const { return state_ == state::file; }
    bool file_complete() const { return file_complete_; }
    uint32_t file_length() const { return static_cast<uint32_t>(file_length_); }
    const field& file() const { return part_; }
    const std::vector<field>& fields() const { return fields_; } // in front of the file

private:
    enum class state : uint8_t { skipping, part_header, value, file, no_file };

    bool take_line(packet& body);
    void read_line(std::string_view line);
    void read_part_header(std::string_view line);

    const trace_switch& trace_;
    const std::string delimiter_;
    const int32_t length_; // of the whole body
    int32_t taken_ = 0;    // of that, in front of the file
    int64_t file_length_;  // until the file begins: were it to begin now
    int64_t file_taken_ = 0;
    bool file_complete_ = false;
    state state_;
    bool in_long_line_ = false;
    field part_;
    bool part_is_file_ = false;
    std::vector<field> fields_;
};

} // namespace tarv_os
