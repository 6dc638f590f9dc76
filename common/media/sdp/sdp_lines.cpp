#include "common/media/sdp/sdp_lines.h"

namespace tarv_os::sdp {

namespace {

constexpr std::string_view blanks = " \t";

std::string_view without_blanks(std::string_view text) {
    return str::trim(text, blanks);
}

// Returns the next line and removes it from the text. The text ends at a CR that no LF follows.
std::string_view take_line(std::string_view& text) {
    std::string_view line = text.substr(0, text.find('\n'));
    line = line.substr(0, line.find('\r'));
    text.remove_prefix(line.size());
    text.remove_prefix(text.starts_with("\r\n") ? 2 : text.starts_with('\n') ? 1 : text.size());
    return line;
}

constexpr std::pair<std::string_view, attribute_name> attribute_names[] = {
    {"rtpmap:", attribute_name::rtpmap},       {"fmtp:", attribute_name::fmtp},
    {"candidate:", attribute_name::candidate}, {"crypto:", attribute_name::crypto},
    {"ptime:", attribute_name::ptime},         {"fingerprint:", attribute_name::fingerprint},
    {"setup:", attribute_name::setup},         {"ice-lite", attribute_name::ice_lite},
    {"ice-pwd:", attribute_name::ice_pwd},     {"ice-ufrag:", attribute_name::ice_ufrag},
    {"inactive", attribute_name::inactive},    {"recvonly", attribute_name::recvonly},
    {"sendonly", attribute_name::sendonly},    {"gpmd:", attribute_name::gpmd},
    {"sctpmap:", attribute_name::sctpmap},     {"silenceSupp:on", attribute_name::silence_supp_on},
    {"sendrecv", attribute_name::sendrecv},
};

attribute read_attribute(std::string_view line) {
    for (const auto& [text, name] : attribute_names)
        if (const auto value = value_after(text, line))
            return {name, *value, str::to_decimal(*value)};
    return {attribute_name::other, line};
}

void keep_line(part& into, std::string_view type, std::string_view value) {
    if (type.starts_with('a') && into.attributes.size() < part::max_attributes)
        into.attributes.push_back(read_attribute(value));
    else if (type.starts_with('o') && !into.origin)
        into.origin = value;
    else if (type.starts_with('c') && !into.connection)
        into.connection = value;
}

} // namespace

std::optional<lines> split_lines(std::string_view description) {
    lines found;
    part* current = &found.session; // null while a section beyond the maximum is skipped
    while (!description.empty()) {
        const std::string_view line = take_line(description);
        if (line.empty())
            continue;
        const size_t equals = line.find('=');
        if (equals == line.npos)
            return {};
        const std::string_view type = without_blanks(line.substr(0, equals));
        const std::string_view value = without_blanks(line.substr(equals + 1));
        if (type.starts_with('m'))
            current = found.sections.size() < max_sections
                          ? &found.sections.emplace_back(part{.media = value})
                          : nullptr;
        else if (current)
            keep_line(*current, type, value);
    }
    return found;
}

std::optional<std::string_view> value_after(std::string_view beginning, std::string_view text) {
    const std::optional<std::string_view> rest = str::after_prefix(text, beginning);
    return rest ? without_blanks(*rest) : rest;
}

std::string_view tokenizer::next(char delimiter) {
    size_t end = 0;
    while (end < rest_.size() && rest_[end] != delimiter)
        end = rest_[end] == '(' ? std::min(rest_.find(')', end), rest_.size()) : end + 1;
    const std::string_view token = rest_.substr(0, end);
    while (end < rest_.size() && (rest_[end] == delimiter || str::is_one_of(rest_[end], blanks)))
        ++end;
    rest_.remove_prefix(end);
    return without_blanks(token);
}

uint16_t decimal16(std::string_view token) {
    return static_cast<uint16_t>(str::to_decimal(token).value_or(0));
}

} // namespace tarv_os::sdp
