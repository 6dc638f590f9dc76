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

// If the date was set back, every session counts as too old.
void tls_session_cache::expire() {
    if (items_.empty())
        return;
    const auto now = static_cast<uint32_t>(kernel::get_date());
    while (!items_.empty() && now - items_.front()->created > lifetime)
        items_.pop_front();
}

static bool fits(const tls_session_cache_item& item, const tls_endpoints& ends, byte_view id) {
    const tls_endpoints& own = item.ends;
    return own.role == ends.role && own.remote_addr == ends.remote_addr &&
           own.local_addr == ends.local_addr && own.domain == ends.domain &&
           (ends.role == tls_role::server ? own.local_port == ends.local_port
                                          : own.remote_port == ends.remote_port) &&
           (id.empty() || std::ranges::equal(item.session.id, id));
}

const tls_session_cache_item* tls_session_cache::find(const tls_endpoints& ends, byte_view id,
                                                      peers which) {
    expire();
    const auto found = std::ranges::find_if(items_, [&](const auto& item) {
        return fits(*item, ends, id) && (which == peers::all || item->peer.trusted);
    });
    return found == items_.end() ? nullptr : found->get();
}

void tls_session_cache::remove(const tls_endpoints& ends, byte_view id) {
    std::erase_if(items_, [&](const auto& item) { return fits(*item, ends, id); });
}

} // namespace tarv_os
