#include "common/protocol/tls/tls_session_cache.h"

#include "common/os/kernel.h"

#include <algorithm>

namespace tarv_os {

void tls_session_cache::add(std::unique_ptr<tls_session_cache_item> item) {
    const bool known = std::ranges::any_of(items_, [&](const auto& old) {
        return old->ends == item->ends && old->session.id == item->session.id;
    });
    if (known)
        return;
    items_.push_back(std::move(item));
    if (items_.size() > max_items)
        items_.pop_front();
}

// A date that was set back makes every session too old.
void tls_session_cache::expire() {
    if (items_.empty())
        return;
    const auto now = static_cast<uint32_t>(kernel::get_date());
    while (!items_.empty() && now - items_.front()->created > lifetime)
        items_.pop_front();
}

static bool fits(const tls_endpoints& stored, const tls_endpoints& wanted) {
    return stored.role == wanted.role && stored.remote_addr == wanted.remote_addr &&
           stored.local_addr == wanted.local_addr &&
           (wanted.role == tls_role::server ? stored.local_port == wanted.local_port
                                            : stored.remote_port == wanted.remote_port);
}

const tls_session_cache_item* tls_session_cache::find(const tls_endpoints& ends, byte_view id,
                                                      peers which) {
    expire();
    const auto found = std::ranges::find_if(items_, [&](const auto& item) {
        return fits(item->ends, ends) && (id.empty() || std::ranges::equal(item->session.id, id)) &&
               (which == peers::all || item->peer_trusted);
    });
    return found == items_.end() ? nullptr : found->get();
}

void tls_session_cache::remove(const tls_session_cache_item* item) {
    std::erase_if(items_, [&](const auto& kept) { return kept.get() == item; });
}

} // namespace tarv_os
