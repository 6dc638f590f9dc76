// The addresses of an interface and the groups that it has joined, with the detection of duplicates
// and their lifetimes (RFC 4862, sections 5.4 and 5.5).
#pragma once

#include "common/lib/document/xml.h"
#include "common/protocol/inet/ip6/nd/held_packets.h"
#include "common/protocol/inet/ip6/nd/nd_link.h"

namespace tarv_os {

struct ip6_laddr {
    MEM_CLASS(ip6_laddr, "ip6_laddr")
    enum flag : uint8_t { from_mac = 1, configured = 2, advertised = 4 };
    enum class state : uint8_t { group, tentative, preferred, deprecated };

    ip_addr address;
    state now = state::group;
    uint8_t flags = 0;
    nd_lifetimes lifetimes;
    uint32_t created = 0; // the uptime at which the lifetimes begin
    int slot = -1;

    std::optional<uint64_t> last_probe; // time of the last probe; null before the first
    uint32_t probes_left = 0;

    bool is_valid() const { return now == state::preferred || now == state::deprecated; }
};

class local_addresses {
public:
    class observer {
    public:
        virtual void link_local_is_ready(nd_clock& now) = 0;
        virtual void address_has_aged(nd_clock& now) = 0;

    protected:
        ~observer() = default;
    };

    local_addresses(nd_link& link, held_packets& held, observer& routers)
        : link_(link), held_(held), observer_(routers) {}

    // Adds an address, which is tentative at first. An equal one is replaced.
    void add(const ip_addr& address, uint8_t flags, nd_lifetimes lifetimes, nd_clock& now);
    void add_from_prefix(const ip_addr& prefix, uint8_t flags, nd_lifetimes lifetimes,
                         nd_clock& now);
    void join_group(const ip_addr& group);
    void remove_all();

    // Applies an advertised prefix. Returns false if the rest of the option must be ignored.
    bool apply_prefix(const nd_prefix& advertised, nd_clock& now);
    // Handles a duplicate of a tentative address.
    void on_duplicate(const ip_addr& address, const char* message);
    void step(nd_clock& now);

    bool has(const ip_addr& address) const { return find(address); }
    bool is_tentative(const ip_addr& address) const;
    bool has_link_local() const; // true if there is a preferred link-local address
    const ip_addr& in_slot(int slot) const { return slots_.at(slot); }
    std::optional<ip_addr> select_source(const ip_addr& dst) const;
    // Chooses the source address towards `dst`. May also choose a tentative address.
    std::optional<ip_addr> source_after_dad(const ip_addr& dst) const;

    std::string text(nd_clock& now) const;
    void add_xml(xml_io& xml, xml_io::index parent, nd_clock& now) const;

private:
    ip6_laddr* find(const ip_addr& address) const;
    void remove(const ip6_laddr& entry);
    void detect(ip6_laddr& entry, nd_clock& now);
    void make_valid(ip6_laddr& entry, nd_clock& now);
    void age(ip6_laddr& entry, nd_clock& now);
    void fill_slots();

    nd_link& link_;
    held_packets& held_;
    observer& observer_;
    std::list<std::unique_ptr<ip6_laddr>> entries_; // the oldest address first
    std::array<ip_addr, ip6_address_slots> slots_;
};

} // namespace tarv_os
