#include "common/lib/header_parameters.h"

#include "common/lib/str.h"

namespace tarv_os {

// Takes a quoted value from `rest`, which starts after the opening quote.
static std::string_view take_quoted(std::string_view& rest) {
    size_t end = 0;
    while (end < rest.size() && rest[end] != '"')
        end += rest[end] == '\\' ? 2 : 1;
    const std::string_view value = rest.substr(0, end);
    rest.remove_prefix(std::min(end + 1, rest.size()));
    return value;
}

header_parameters::header_parameters(std::string_view text, char separator) {
    const std::string between{separator, ' ', '\t', '\r'};
    const std::string name_ends = between + '=';
    while (!text.empty()) {
        const size_t end = text.find_first_of(name_ends);
        const bool has_value = end != text.npos && text[end] == '=';
        const std::string_view name = str::take_until(text, name_ends);
        if (!has_value)
            continue;
        const bool quoted = text.starts_with('"');
        text.remove_prefix(quoted);
        parameters_.push_back({name, quoted ? take_quoted(text) : str::take_until(text, between)});
    }
}

std::optional<std::string_view> header_parameters::find(std::string_view name) const {
    for (auto at = parameters_.rbegin(); at != parameters_.rend(); ++at)
        if (str::equal_nocase(at->name, name))
            return at->value;
    return {};
}

} // namespace tarv_os
