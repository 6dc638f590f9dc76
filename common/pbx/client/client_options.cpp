#include "common/pbx/client/client_options.h"

#include "common/lib/command_line.h"
#include "common/lib/str.h"

namespace tarv_os {

// Only %XX is decoded: clients write the '+' of a number as it is.
static std::string decode_value(std::string_view value) {
    std::string encoded;
    for (const char each : value)
        each == '+' ? encoded += "%2B" : encoded += each;
    return str::url_decode(encoded);
}

std::vector<client_option> read_client_options(std::string line) {
    const command_words split = lib_tokenize(line.data(), line.size());
    std::vector<client_option> options;
    for (size_t at = 0; const auto group = str::args_next(split.words, at, {});) {
        const bool is_option = *group->first == '/';
        options.push_back(
            {is_option ? group->first + 1 : "", decode_value(group->value.value_or(""))});
    }
    return options;
}

} // namespace tarv_os
