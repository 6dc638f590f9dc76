#include "common/dect/protocol/dect_message.h"

namespace tarv_os {

bool users_batch::add(handset_entry handset) {
    constexpr std::string_view alone = "<users cmd=\"add\"></users>";
    constexpr std::string_view around =
        "<users cmd=\"overwrite\" first=\"true\" last=\"true\"></users>";
    const size_t bytes =
        write_dect_message(users_handsets{.command = users_command::add, .handsets = {handset}})
            .length() -
        alone.size();
    const bool fits = around.size() + bytes_ + bytes <= max_dect_message;
    if (full() || (!fits && !message_.handsets.empty()))
        return false;
    bytes_ += bytes;
    message_.handsets.push_back(std::move(handset));
    return true;
}

} // namespace tarv_os
