#include "common/protocol/http/http_access.h"

#include "common/lib/format.h"
#include "common/lib/str.h"

namespace tarv_os {

constexpr size_t max_access_entries = 10;

// ---- Addresses

// Removes the next address from the list, valid or not.
static ip_addr take_filter_address(std::string_view& list) {
    // An IPv6 address contains colons. If it ends with "::", a third one ends the entry.
    const size_t gap = list.find(":::");
    const str::ip_text address = str::to_ip(gap == list.npos ? list : list.substr(0, gap + 2));
    list.remove_prefix(std::min(list.find_first_of(",:", address.end), list.size()));
    return address.address;
}

void http_address_filter::read(std::string_view list) {
    while (!list.empty()) {
        const ip_addr addr = take_filter_address(list);
        const bool has_mask = list.starts_with(',');
        list.remove_prefix(has_mask);
        add(addr, has_mask ? take_filter_address(list) : ip_addr{});
        str::take_until(list, ":");
    }
}

void http_address_filter::add(const ip_addr& addr, const ip_addr& mask) {
    if (ip_addr_is_any(addr) || entries_.size() == max_access_entries)
        return;
    entry& added = entries_.emplace_back(entry{addr, mask});
    if (ip_addr_is_any(mask))
        added.mask.bytes.fill(0xff);
}

void http_address_filter::add_first(const ip_addr& addr, const ip_addr& mask) {
    const std::vector<entry> others = std::exchange(entries_, {});
    add(addr, mask);
    for (const entry& each : others)
        add(each.addr, each.mask);
}

bool http_address_filter::admits(const ip_addr& peer) const {
    return entries_.empty() || std::ranges::any_of(entries_, [&](const entry& each) {
               return ip_addr_match_mask(peer, each.addr, each.mask);
           });
}

void http_address_filter::write(xml_io& document, xml_io::index parent) const {
    for (const entry& each : entries_) {
        const xml_io::index element = document.add_tag(parent, "filter");
        document.add_attrib_ip(element, "addr", each.addr);
        document.add_attrib_ip(element, "mask", each.mask);
    }
}

// ---- Paths

void http_public_paths::read(std::string_view list) {
    entries_.clear();
    while (!list.empty() && entries_.size() < max_access_entries) {
        std::string_view rights = str::take_until(list, ":");
        const std::string path = str::url_decode(str::take_until(rights, ","));
        if (!path.empty())
            entries_.push_back({path, str::contains(rights, "r"), str::contains(rights, "w")});
    }
}

bool http_public_paths::entry::covers(std::string_view wanted) const {
    if (const auto below = str::after_prefix(wanted, path))
        return below->empty() || path.ends_with('/') || below->find_last_of("/\\") == 0;
    return str::after_prefix(path, wanted) == "/";
}

bool http_public_paths::grants(std::string_view decoded_path, path_right right,
                               const trace_switch& trace) const {
    for (const entry& each : entries_) {
        if (!(right == path_right::read ? each.read : each.write) || !each.covers(decoded_path))
            continue;
        trace("webdav: path=%s match=%s rights=%i", decoded_path, each.path,
              each.read + 2 * each.write);
        return true;
    }
    return false;
}

void http_public_paths::write(xml_io& document, xml_io::index parent) const {
    for (const entry& each : entries_) {
        const xml_io::index element = document.add_tag(parent, "cf-public");
        document.add_attrib(element, "path", each.path);
        document.add_flag(element, "read", each.read);
        document.add_flag(element, "write", each.write);
    }
}

// ---- The form

std::string http_access_form::filter_address_text(const std::string& field) {
    const str::ip_text address = str::to_ip(str::url_decode(field));
    malformed_filter_ |= !address && !field.empty();
    return address ? lib_string("%#a", address.address) : "";
}

static bool breaks_path_list(char c) {
    return str::is_control(c) || str::contains(" \",:", {&c, 1});
}

void http_access_form::read(arguments field, config_lines& lines) {
    const std::string_view name = field[0];
    const std::string value = field.size() > 1 ? field[1] : "";
    const auto end_row = [&](std::string& list, const char* option, const std::string& entry) {
        if (value == "0" && list.empty())
            lines.rem += option;
        if (!entry.starts_with(','))
            list += (list.empty() ? option + std::string(" ") : ":") + entry;
    };
    if (name == "/path") {
        path_ = str::percent_escape(value, breaks_path_list);
    } else if (name == "/read") {
        read_ = true;
    } else if (name == "/write") {
        write_ = true;
    } else if (name == "/next") {
        end_row(public_paths_, " /cf_public",
                lib_string("%s,%s%s", path_, read_ ? "r" : "", write_ ? "w" : ""));
        path_.clear();
        read_ = write_ = false;
    } else if (name == "/addr") {
        addr_ = filter_address_text(value);
    } else if (name == "/mask") {
        mask_ = filter_address_text(value);
    } else if (name == "/filter-next") {
        if (!malformed_filter_)
            end_row(filter_, " /filter", lib_string("%s,%s", addr_, mask_));
        addr_ = mask_ = "";
    }
}

void http_access_form::finish(config_lines& lines) const {
    lines.add += public_paths_;
    if (!malformed_filter_)
        lines.add += filter_ + " /filter-addr /filter-mask";
}

} // namespace tarv_os
