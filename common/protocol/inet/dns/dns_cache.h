// The cache of resource records, by name and type: A, AAAA, SRV, CNAME and PTR.
#pragma once

#include "common/os/timer.h"
#include "common/protocol/inet/dns_event.h"

#include <list>
#include <map>

namespace tarv_os {

struct dns_bucket;

struct dns_entry {
    MEM_CLASS(dns_entry, "dns_entry")
    dns_bucket& bucket;
    packet record;
    std::string value; // distinguishes records of the same name and type
    // The expiry of the record, as a time stamp that doesn't wrap. Static entries follow all
    // others, in the order in which they were added.
    std::multimap<uint64_t, dns_entry*>::iterator end;
};

// The records of one name.
struct dns_bucket {
    MEM_CLASS(dns_bucket, "dns_bucket")
    std::string name;
    std::list<std::unique_ptr<dns_entry>> entries; // the oldest entry first
};

class dns_db final : public serial {
public:
    MEM_CLASS(dns_db, "dns_db")

    explicit dns_db(const serial& parent) : serial(parent, "DNS_DB", 0) {}

    void add(packet record); // a record that is already known only gets a new time to live
    // Returns the records of a name, following aliases (CNAME); empty if none is known. For SRV
    // records, `additional` gets the addresses of their targets.
    packet_list lookup(std::string_view name, dns_type type,
                       packet_list* additional = nullptr) const;

    void clear();
    void remove_static();
    std::string dump() const;
    std::string static_xml() const;

private:
    struct name_order {
        using is_transparent = void;
        bool operator()(std::string_view a, std::string_view b) const {
            return str::utf8_casecmp(a, b) < 0;
        }
    };
    static constexpr uint64_t never = UINT64_MAX;

    void serial_timeout(context_t) override;
    uint64_t now();
    const dns_bucket* resolve_aliases(std::string_view name) const;
    void remove(dns_entry& entry);

    // Buckets without entries are deleted.
    std::map<std::string_view, std::unique_ptr<dns_bucket>, name_order> buckets_;
    std::multimap<uint64_t, dns_entry*> ends_;
    uint64_t last_stamp_ = 0;
    p_timer expiry_timer_{*this};
};

} // namespace tarv_os
