// The parameters in the value of an HTTP header line: name=value, name="a value".
#pragma once

#include <optional>
#include <string_view>
#include <vector>

namespace tarv_os {

// The parameters are views into the text, which must outlive this object. Blanks separate
// parameters as well as the separator does.
class header_parameters {
public:
    header_parameters(std::string_view text, char separator);

    // Returns the value of the last parameter with that name, in any case. Quotes around the value
    // are removed, backslashes inside it are kept.
    std::optional<std::string_view> find(std::string_view name) const;
    std::string_view operator[](std::string_view name) const { return find(name).value_or(""); }

private:
    struct parameter {
        std::string_view name, value;
    };
    std::vector<parameter> parameters_;
};

} // namespace tarv_os
