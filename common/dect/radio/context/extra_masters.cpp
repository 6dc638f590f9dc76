#include "common/dect/radio/context/extra_masters.h"

#include "common/dect/setting_options.h"
#include "common/lib/format.h"
#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os {

constexpr size_t longest_text = 31;

// ---- The option

// Reads an address up to its real end: an IPv6 address contains colons, which also separate
// masters.
static ip_addr take_address(std::string_view& rest) {
    const auto read = str::to_ip(rest);
    rest.remove_prefix(read ? read.end : 0);
    return read.address;
}

static bool skip_comma(std::string_view& rest) {
    const bool there = rest.starts_with(',');
    rest.remove_prefix(there);
    return there;
}

static std::string take_text(std::string_view& rest) {
    const size_t end = std::min(rest.find_first_of(",:"), rest.size());
    const std::string encoded(rest.substr(0, end));
    rest.remove_prefix(end);
    return str::copy_utf8(str::url_decode(encoded), longest_text);
}

void extra_masters::read(std::string_view value) {
    for (bool more = true; more; value.remove_prefix(more)) {
        extra_master master;
        master.addr = take_address(value);
        if (skip_comma(value))
            master.alternate = take_address(value);
        if (skip_comma(value))
            master.name = take_text(value);
        if (skip_comma(value))
            master.password = take_text(value);
        if (!master.name.empty())
            read_.push_back(std::move(master));
        more = value.starts_with(':');
    }
}

bool extra_masters::end() {
    const bool same = std::ranges::is_permutation(masters_, read_);
    masters_ = std::move(read_);
    return !same;
}

// ---- The form

void extra_masters::begin_form() {
    row_ = {};
    first_row_ = true;
}

bool extra_masters::form_field(arguments group, std::string& line) {
    const std::string_view field = group[0];
    const std::string value = group.size() > 1 ? str::url_decode(group[1]) : std::string();
    if (field == "/add.name")
        row_.name = str::copy_utf8(value, longest_text);
    else if (field == "/add.pwd")
        row_.password = str::copy_utf8(value, longest_text);
    else if (field == "/add.ip")
        row_.addr = str::to_ip(value).address;
    else if (field == "/add.alt-ip")
        row_.alternate = str::to_ip(value).address;
    else if (field == "/add")
        finish_row(line);
    else
        return false;
    return true;
}

// Adds the row of a form to the option, unless the row is empty.
void extra_masters::finish_row(std::string& line) {
    extra_master row = std::exchange(row_, {});
    if (row.name.empty() || ip_addr_is_unspecified(row.addr))
        return;
    if (row.password == hidden_password) {
        // If either the name or the address of a master stays, so does its password.
        const auto likeness = [&](const extra_master& known) {
            return 2 * (known.addr == row.addr) + (known.name == row.name);
        };
        const auto known = std::ranges::max_element(masters_, {}, likeness);
        row.password = known != masters_.end() && likeness(*known) ? known->password : "";
    }
    const std::string alternate =
        ip_addr_is_unspecified(row.alternate) ? "" : lib_string("%a", row.alternate);
    line += lib_string("%s%a,%s,%E,%E", std::exchange(first_row_, false) ? " /add " : ":", row.addr,
                       alternate, row.name, row.password);
}

} // namespace tarv_os
