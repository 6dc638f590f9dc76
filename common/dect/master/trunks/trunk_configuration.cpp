#include "common/dect/master/trunks/trunk_configuration.h"

#include "common/lib/str.h"
#include "common/os/vars.h"

namespace tarv_os {

static constexpr char module_name[] = "MASTER", password_name[] = "TRUNK-PWD";

static std::string stored_password(uint16_t number) {
    constexpr size_t longest = 31;
    const auto stored =
        the_vars ? the_vars->read(module_name, password_name, number) : std::nullopt;
    return stored ? std::string(stored->str().substr(0, longest)) : std::string();
}

void store_trunk_password(uint16_t number, const std::string& password) {
    if (!the_vars)
        return;
    if (password.empty())
        return the_vars->remove(module_name, password_name, number);
    std::array<char, 32> field{};
    password.copy(field.data(), field.size() - 1);
    the_vars->create(module_name, password_name, number, {field.data(), field.size()},
                     vars_type::password);
}

// Each part of a trunk's configuration requires all parts before it.
static trunk_line read_line(std::string_view& rest) {
    constexpr size_t longest_description = 95;
    const str::ip_text addr = str::to_ip(rest);
    trunk_line line{.addr = addr.address};
    rest.remove_prefix(std::min(addr.end, rest.size()));
    const auto next_part = [&] {
        const bool there = rest.starts_with(',');
        rest.remove_prefix(there);
        return there;
    };
    const auto number = [&] {
        size_t end = 0;
        const uint32_t value = str::to_unsigned(rest, 0, &end);
        rest.remove_prefix(end);
        return static_cast<uint16_t>(value);
    };
    if (next_part())
        line.local_port = number();
    if (next_part())
        line.gk_port = number();
    if (next_part())
        line.primary = number();
    if (next_part()) {
        const size_t end = std::min(rest.find_first_of(",:"), rest.size());
        line.description = str::url_decode(rest.substr(0, end), longest_description);
        rest.remove_prefix(end);
    }
    if (next_part())
        line.number = number();
    return line;
}

uint16_t free_trunk_number(const std::vector<trunk_line>& lines, uint16_t first) {
    uint16_t number = first;
    while (std::ranges::count(lines, number, &trunk_line::number))
        number += 2;
    return number;
}

std::vector<trunk_line> read_trunk_lines(std::string_view option) {
    std::vector<trunk_line> lines;
    for (std::string_view rest = option; !rest.empty();) {
        trunk_line line = read_line(rest);
        if (!ip_addr_is_any(line.addr)) {
            if (line.number)
                line.password = stored_password(line.number);
            lines.push_back(std::move(line));
        }
        str::take_until(rest, ":");
    }
    for (trunk_line& line : lines)
        if (!line.number)
            line.number = free_trunk_number(lines, line.primary ? 1 : 2);
    return lines;
}

} // namespace tarv_os
