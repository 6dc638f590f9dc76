#include "common/os/digest_check.h"

namespace tarv_os {

// Scripts don't compute digests, so clients that a script plays are always accepted.
static bool is_accepted(const module_event_login_digest& login, std::string_view password,
                        const serial& client) {
    return client.watcher || digest_proves(login, password, client);
}

[[maybe_unused]] static auto* const installed_check = the_digest_check = is_accepted;

} // namespace tarv_os
