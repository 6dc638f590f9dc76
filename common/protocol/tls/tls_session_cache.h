// The TLS sessions that may be resumed.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/protocol/tls/tls_context.h"

#include <list>

namespace tarv_os {

// The two ends of a connection, as seen by the side that has `role`.
struct tls_endpoints {
    tls_role role = tls_role::none;
    ip_addr local_addr;
    uint16_t local_port = 0;
    ip_addr remote_addr;
    uint16_t remote_port = 0;
    text domain; // selects the certificate of the local end; null: the device's

    friend bool operator==(const tls_endpoints&, const tls_endpoints&) = default;
};

struct tls_session_cache_item {
    MEM_CLASS(tls_session_cache_item, "tls_session_cache_item")

    uint32_t created = 0; // the date in seconds
    tls_endpoints ends;
    tls_saved_session session;
    tls_peer peer;
};

// Holds the last 256 sessions, each for an hour.
class tls_session_cache {
public:
    MEM_CLASS(tls_session_cache, "tls_session_cache")

    static constexpr size_t max_items = 256;
    static constexpr uint32_t lifetime = 3600; // seconds

    // Does nothing if a session with the same id and ends is stored.
    void add(std::unique_ptr<tls_session_cache_item> item);

    enum class peers : uint8_t { all, trusted };
    // The oldest matching session, or null. Without an id, any id matches. The client's port may
    // differ.
    const tls_session_cache_item* find(const tls_endpoints& ends, byte_view id, peers which);
    void remove(const tls_endpoints& ends, byte_view id);
    void clear() { items_.clear(); }

private:
    void expire();

    std::list<std::unique_ptr<tls_session_cache_item>> items_; // the oldest first
};

} // namespace tarv_os
