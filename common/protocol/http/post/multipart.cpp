#include "common/protocol/http/post/multipart.h"

#include "common/lib/header_parameters.h"
#include "common/lib/str.h"

namespace tarv_os {

constexpr int max_multipart_line = 8191;
constexpr size_t max_multipart_value = 1023;
constexpr size_t max_multipart_fields = 49;

multipart_reader::multipart_reader(const servlet_context& request)
    : trace_(request.http_trace()), delimiter_("--" + request.head.boundary),
      end_of_file_("\r\n" + delimiter_), chunked_(request.head.chunked),
      length_(chunked_ ? INT32_MAX : request.head.content_length),
      file_length_(int64_t{length_} - std::ssize("\r\n" + delimiter_ + "--\r\n")),
      state_(request.head.boundary.empty() ? state::no_file : state::skipping) {}

packet multipart_reader::exec_post(packet& body, bool body_complete) {
    if (state_ != state::file)
        trace_("post_content_cnt=%i", taken_ + body.length());
    while (state_ != state::file && state_ != state::no_file)
        if (!read_line(body))
            return {};
    if (state_ == state::file)
        trace_("file: fl=%i fc=%i dl=%i", file_length_, file_taken_ + body.length(), body.length());
    if (state_ == state::file && !file_complete_)
        return read_file(body, body_complete);
    body = {};
    return {};
}

// The file ends at a boundary, after which other parts may follow. If none does, the length of the
// whole body also tells where the file ends.
packet multipart_reader::read_file(packet& body, bool body_complete) {
    const int64_t missing = file_length_ - file_taken_;
    const int before_boundary = find_boundary(body);
    const bool has_boundary = body.length() - before_boundary >= std::ssize(end_of_file_);
    if (!last_bytes_ && has_boundary) {
        last_bytes_ = body.take_head(before_boundary);
        file_length_ = file_taken_ + before_boundary;
    }
    if (last_bytes_) {
        body = {};
        file_complete_ = body_complete;
        return body_complete ? std::move(last_bytes_) : packet();
    }
    if (body.length() >= missing && !body_complete)
        return {};
    packet bytes = packet::empty_packet();
    bytes.join(body.take_head(body_complete ? static_cast<int>(missing) : before_boundary));
    file_taken_ += bytes.length();
    file_complete_ = file_taken_ == file_length_;
    return bytes;
}

// Returns the position of the boundary after the file, or the length of the body. At the end of the
// body, the boundary may be incomplete.
int multipart_reader::find_boundary(const packet& body) const {
    const std::string text = body.str();
    size_t at = text.find('\r');
    while (at != text.npos && !end_of_file_.starts_with(text.substr(at, end_of_file_.size())))
        at = text.find('\r', at + 1);
    return static_cast<int>(std::min(at, text.size()));
}

// Only the beginning of an overlong line is read.
bool multipart_reader::read_line(packet& body) {
    int length, end;
    const bool whole = body.find_eol(length, end);
    if (!whole && length <= max_multipart_line)
        return false;
    const packet line = body.take_head(whole ? length + end : length);
    taken_ += line.length();
    file_length_ -= line.length();
    if (!std::exchange(in_long_line_, !whole))
        read_line(line.copy_head(std::min(length, max_multipart_line)).str());
    return true;
}

void multipart_reader::read_line(std::string_view line) {
    if (state_ == state::part_header)
        return read_part_header(line);
    if (line.starts_with(delimiter_)) {
        const bool closes = line.substr(delimiter_.size()).starts_with("--");
        state_ = closes ? state::no_file : state::part_header;
        part_ = {};
    } else if (state_ == state::value) {
        if (!part_.name.empty() && fields_.size() < max_multipart_fields)
            fields_.push_back({part_.name, std::string(line.substr(0, max_multipart_value))});
        state_ = state::skipping;
    }
}

void multipart_reader::read_part_header(std::string_view line) {
    if (line.empty()) {
        state_ = !part_is_file_ ? state::value : file_length_ < 0 ? state::no_file : state::file;
        trace_("post_part");
        if (state_ == state::file)
            trace_("postheader: fl=%i cl=%i header=%i", file_length_, length_, taken_);
    } else if (const auto value = str::after_prefix(line, "Content-Disposition:")) {
        for (std::string_view rest = *value; trace_ && !rest.empty();)
            trace_("argv=%s", str::take_word(rest));
        const header_parameters parameters(*value, ';');
        part_ = {std::string(parameters["name"]), std::string(parameters["filename"])};
        part_is_file_ = parameters.find("filename").has_value();
        if (part_is_file_ && part_.name.empty())
            part_.name = "filename";
    }
}

} // namespace tarv_os
