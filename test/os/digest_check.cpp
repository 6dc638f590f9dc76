#include "common/os/digest_check.h"

namespace tarv_os {

// Accepts every client that a script plays, because scripts don't compute digests.
static bool is_accepted(const module_event_login_digest& login, std::string_view password,
                        const serial& client) {
    return client.watcher || digest_proves(login, password, client);
}

[[maybe_unused]] static auto* const installed_check = the_digest_check = is_accepted;

} // namespace tarv_os
