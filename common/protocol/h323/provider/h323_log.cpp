#include "common/protocol/h323/provider/h323_log.h"

#include "common/lib/str.h"
#include "common/voip/alias_list.h"

namespace tarv_os {

std::string h323_log_entry::line() const {
    std::string line = lib_string("%s(%#a:%u)", what, peer.ip, peer.port);
    if (!gatekeeper_id.empty())
        line += lib_string(",GK-ID=%U", gatekeeper_id);
    for (const alias_entry& alias : alias_list_entries(aliases)) {
        if (alias.type == alias_type::h323)
            line += ",H323=" + str::ucs2_to_utf8(alias.name());
        else if (alias.type == alias_type::e164)
            line += ",E164=" + alias.value;
    }
    if (!reason.empty())
        line += lib_string(",Reason=%s", reason);
    std::ranges::replace_if(
        // A peer chooses its name, which must not start a new line.
        line, [](char c) { return c == '\r' || c == '\n'; }, ' ');
    return line;
}

} // namespace tarv_os
