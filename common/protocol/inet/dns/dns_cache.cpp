#include "common/protocol/inet/dns/dns_cache.h"

#include "common/os/debug.h"
#include "common/os/kernel.h"

namespace tarv_os {

constexpr unsigned most_names_visited = 20;
constexpr uint64_t longest_cached_stamps = 0x7ffffffe;
constexpr dns_type cached_types[] = {dns_type::a, dns_type::aaaa, dns_type::srv, dns_type::cname,
                                     dns_type::ptr};

// Returns the value that distinguishes a record from others of the same name and type. Null for a
// record that is not cached.
static std::optional<std::string> distinguishing_value(const packet& record) {
    const dns_type type = dns_rr_get_type(record);
    if (type == dns_type::a || type == dns_type::aaaa)
        return lib_string("%a",
                          type == dns_type::a ? dns_rr_get_a(record) : dns_rr_get_aaaa(record));
    if (const std::optional<dns_srv> service = dns_rr_get_srv(record))
        return lib_string("%s:%u", str::to_lower(service->target), service->port);
    const std::optional<std::string> name = dns_rr_get_dname(record);
    return name && type != dns_type::ns ? std::optional(str::to_lower(*name)) : std::nullopt;
}

static packet_list records_of(const dns_bucket* bucket, dns_type type) {
    packet_list records;
    if (bucket)
        for (const auto& entry : bucket->entries)
            if (dns_rr_get_type(entry->record) == type)
                records.add(entry->record);
    return records;
}

static std::string record_xml(const packet& record) {
    return dns_rr_to_xml(std::vector{record}).value_or("");
}

// ---- Changes

uint64_t dns_db::now() {
    return last_stamp_ += static_cast<uint32_t>(kernel::get_timestamp() - last_stamp_);
}

void dns_db::add(packet record) {
    const std::optional<std::string> value = distinguishing_value(record);
    if (!value)
        return;
    const std::string name = dns_rr_get_name(record);
    const uint32_t ttl = dns_rr_get_ttl(record);
    auto found = buckets_.find(name);
    if (found == buckets_.end()) {
        auto made = std::make_unique<dns_bucket>(name);
        const std::string_view kept_name = made->name;
        found = buckets_.emplace(kept_name, std::move(made)).first;
    }
    dns_bucket& bucket = *found->second;
    auto entry = std::ranges::find_if(bucket.entries, [&](const auto& known) {
        return dns_rr_get_type(known->record) == dns_rr_get_type(record) && known->value == value;
    });
    if (entry == bucket.entries.end())
        entry = bucket.entries.insert(
            entry, std::make_unique<dns_entry>(bucket, std::move(record), *value));
    else
        ends_.erase((*entry)->end);

    const bool is_static = ttl == dns_ttl_forever;
    (*entry)->end = ends_.emplace(
        is_static ? never
                  : now() + std::min(uint64_t{ttl} * timestamps_per_second, longest_cached_stamps),
        entry->get());
    if (!is_static && !expiry_timer_.running())
        expiry_timer_.start(ticks_per_second);
}

void dns_db::remove(dns_entry& entry) {
    dns_bucket& bucket = entry.bucket;
    ends_.erase(entry.end);
    bucket.entries.erase(
        std::ranges::find(bucket.entries, &entry, &std::unique_ptr<dns_entry>::get));
    if (bucket.entries.empty())
        buckets_.erase(buckets_.find(bucket.name));
}

void dns_db::serial_timeout(context_t) {
    const uint64_t stamp = now();
    while (!ends_.empty() && ends_.begin()->first <= stamp)
        remove(*ends_.begin()->second);
    if (!ends_.empty() && ends_.begin()->first != never)
        expiry_timer_.start(ticks_per_second);
}

void dns_db::remove_static() {
    while (!ends_.empty() && ends_.rbegin()->first == never)
        remove(*ends_.rbegin()->second);
}

void dns_db::clear() {
    ends_.clear();
    buckets_.clear();
}

// ---- Lookups

const dns_bucket* dns_db::resolve_aliases(std::string_view name) const {
    std::string target(name);
    for (unsigned visited = 1; visited <= most_names_visited; ++visited) {
        const auto found = buckets_.find(target);
        const dns_bucket* bucket = found == buckets_.end() ? nullptr : found->second.get();
        const packet_list aliases = records_of(bucket, dns_type::cname);
        if (aliases.empty())
            return bucket;
        target = *dns_rr_get_dname(aliases[0]);
    }
    debug::printf("DNS(F): reached max recursion=%u", most_names_visited + 1);
    return nullptr;
}

packet_list dns_db::lookup(std::string_view name, dns_type type, packet_list* additional) const {
    packet_list answers = records_of(resolve_aliases(name), type);
    if (type == dns_type::srv && additional)
        for (const packet& service : answers)
            for (const dns_type family : {dns_type::aaaa, dns_type::a})
                for (packet& address : lookup(dns_rr_get_srv(service)->target, family))
                    additional->add(std::move(address));
    return answers;
}

std::string dns_db::dump() const {
    std::string xml;
    for (const auto& [name, bucket] : buckets_)
        for (const dns_type type : cached_types)
            for (const packet& record : records_of(bucket.get(), type))
                xml += record_xml(record);
    return xml;
}

std::string dns_db::static_xml() const {
    std::string xml;
    for (auto at = ends_.lower_bound(never); at != ends_.end(); ++at)
        xml += record_xml(at->second->record);
    return xml;
}

} // namespace tarv_os
