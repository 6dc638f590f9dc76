#include "common/protocol/inet/dns/dns_static.h"

#include "common/os/config_writer.h"
#include "common/protocol/inet/dns_event.h"
#include "common/protocol/inet/dns_idna.h"

namespace tarv_os {

namespace {

struct static_group {
    dns_type type;
    arguments words; // options and values, alternating

    const char* value(size_t number) const { return words[2 * number + 1]; }
};

std::vector<static_group> static_groups(arguments words) {
    static const std::pair<dns_type, std::vector<std::string_view>> forms[] = {
        {dns_type::a, {"/a-name", "/a-addr"}},
        {dns_type::aaaa, {"/aaaa-name", "/aaaa-addr"}},
        {dns_type::srv, {"/srv-name", "/srv-target", "/srv-port", "/srv-prio", "/srv-weight"}}};
    std::vector<static_group> groups;
    for (; !words.empty(); words = words.subspan(1)) {
        for (const auto& [type, options] : forms) {
            size_t size = 0;
            while (size < 2 * options.size() && size + 1 < words.size() &&
                   words[size] == options[size / 2] && words[size + 1][0] != '/')
                size += 2;
            if (size == 2 * options.size())
                groups.push_back({type, words.first(size)});
        }
    }
    return groups;
}

} // namespace

packet_list dns_static_records(arguments options) {
    packet_list records;
    for (const static_group& group : static_groups(options)) {
        const char* name = group.value(0);
        const auto add = [&](std::string_view owner, const dns_data& data) {
            records.add(dns_rr_make(owner, dns_ttl_forever, data));
        };
        const auto number = [&](size_t which) {
            return static_cast<uint16_t>(str::to_unsigned(group.value(which), 10));
        };
        if (group.type == dns_type::srv) {
            add(name, dns_srv{number(3), number(4), number(2), group.value(1)});
            continue;
        }
        const ip_addr address = str::to_ip(str::url_decode(group.value(1))).address;
        if (group.type == dns_type::a)
            add(name, dns_a{ip_addr::v4(address.v4_bytes())});
        else
            add(name, dns_aaaa{address});
        add(dns_reverse_name(address), dns_dname{dns_type::ptr, name});
    }
    return records;
}

std::string dns_static_options(arguments form_fields) {
    std::string line;
    for (const static_group& group : static_groups(form_fields)) {
        // The first value is a host name; an SRV record also names the target.
        const size_t name_count = group.type == dns_type::srv ? 2 : 1;
        for (size_t i = 0; i < group.words.size() / 2; ++i) {
            const std::string value =
                i < name_count ? dns_idna_encode(str::url_decode(group.value(i))) : group.value(i);
            line += lib_string(" %s %s", group.words[2 * i], config_line_word(value));
        }
    }
    return line;
}

} // namespace tarv_os
