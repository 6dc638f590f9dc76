// Reads the body of a form with a file (RFC 2388). Parts after the file are ignored. Browsers send
// one for a submit button with a name.
#pragma once

#include "common/protocol/http/servlet.h"

namespace tarv_os {

class multipart_reader {
public:
    struct field {
        std::string name;
        std::string value; // first line of the field, or the name of the file
    };

    explicit multipart_reader(const servlet_context& request);

    // Consumes what it can of the body, and returns the next bytes of the file. Returns null before
    // the file begins, and keeps the file's last bytes back until the body is complete.
    packet exec_post(packet& body, bool body_complete);

    bool has_file() const { return state_ == state::file; }
    bool file_complete() const { return file_complete_; }
    // Before the file is complete, this is an estimate: the rest of the body, as if no part
    // followed the file. It is 0 for a chunked body, whose length isn't known in advance.
    uint32_t file_length() const {
        return chunked_ && !file_complete_ ? 0 : static_cast<uint32_t>(file_length_);
    }
    const field& file() const { return part_; }
    const std::vector<field>& fields() const { return fields_; } // fields before the file

private:
    enum class state : uint8_t { skipping, part_header, value, file, no_file };

    bool read_line(packet& body);
    void read_line(std::string_view line);
    void read_part_header(std::string_view line);
    packet read_file(packet& body, bool body_complete);
    int find_boundary(const packet& body) const;

    const trace_switch& trace_;
    const std::string delimiter_;
    const std::string end_of_file_; // the delimiter with the line end before it
    const bool chunked_;
    const int32_t length_; // length of the whole body, or the largest number if it is chunked
    int32_t taken_ = 0;    // length of the parts before the file
    // Length of the file. While the parts before the file are read, this is the length of
    // everything that follows, without the last boundary.
    int64_t file_length_;
    int64_t file_taken_ = 0;
    packet last_bytes_; // end of the file, kept until the body is complete
    bool file_complete_ = false;
    state state_;
    bool in_long_line_ = false;
    field part_;
    bool part_is_file_ = false;
    std::vector<field> fields_;
};

} // namespace tarv_os
