#include "common/relay/service/enum_record.h"

#include "common/lib/command_line.h"
#include "common/lib/str.h"
#include "common/protocol/inet/dns_record.h"

#include <regex.h>

namespace tarv_os {

namespace {

// Returns the position after the "]" of the bracket expression that starts at `at`. The expression
// may contain classes such as [:digit:].
size_t after_brackets(std::string_view pattern, size_t at) {
    at += 1 + pattern.substr(at + 1).starts_with('^');
    for (bool first = true; at < pattern.size() && (first || pattern[at] != ']');
         first = false, ++at)
        if (pattern[at] == '[' && at + 1 < pattern.size() && str::is_one_of(pattern[at + 1], ":.="))
            at = std::min(pattern.find(std::string{pattern[at + 1], ']'}, at + 2), pattern.size()) +
                 1;
    return at + 1;
}

bool counts_are_small(std::string_view bounds) { // `bounds` is a text such as "{2,5"
    constexpr uint32_t longest_number = 31;
    for (size_t at = 0; at < bounds.size(); ++at)
        if (str::is_one_of(bounds[at], "{,") &&
            str::to_decimal(bounds.substr(at + 1)).value_or(0) > longest_number)
            return false;
    return true;
}

// The pattern comes from an untrusted DNS server, so only simple patterns are allowed. For nested
// repetitions or many anchors, the C library would use gigabytes. For a repeated group that can be
// empty, it may never return.
bool is_harmless(std::string_view pattern) {
    constexpr unsigned max_anchors = 4;
    unsigned anchors = 0;
    char before = 0; // first character of the previous element
    for (size_t at = 0; at < pattern.size();) {
        const char c = pattern[at];
        size_t end = at + 1;
        if (c == '\\') { // refuse back-references, and anchors that only this library knows
            if (end < pattern.size() && str::is_one_of(pattern[end], "0123456789bB<>`'"))
                return false;
            ++end;
        } else if (c == '[') {
            end = after_brackets(pattern, at);
        } else if (str::is_one_of(c, "*+?{")) {
            if (c == '{')
                end = std::min(pattern.find('}', at), pattern.size()) + 1;
            const bool is_nested = str::is_one_of(before, "*+?{");
            const bool repeats_group = before == ')' && c != '?';
            if (is_nested || repeats_group || !counts_are_small(pattern.substr(at, end - at)))
                return false;
        } else if (str::is_one_of(c, "^$") && ++anchors > max_anchors) {
            return false;
        }
        before = c;
        at = end;
    }
    return true;
}

constexpr size_t max_groups = 4; // the whole match and three groups

std::optional<std::string> substituted(std::string_view replacement, const std::string& number,
                                       std::span<const regmatch_t, max_groups> groups) {
    std::string made;
    for (size_t at = 0; at < replacement.size(); ++at) {
        if (replacement[at] != '\\' || at + 1 == replacement.size() ||
            !str::is_digit(replacement[at + 1])) {
            made += replacement[at];
            continue;
        }
        const size_t group = replacement[++at] - '0';
        if (group == 0 || group >= max_groups || groups[group].rm_so < 0)
            return std::nullopt;
        made += number.substr(groups[group].rm_so, groups[group].rm_eo - groups[group].rm_so);
    }
    return made;
}

// Applies a rule of the form "!PATTERN!REPLACEMENT!" to the number.
std::optional<std::string> apply_rule(const std::string& rule, const std::string& number) {
    std::array<size_t, 3> marks{};
    for (size_t from = 0; size_t & mark : marks) {
        if ((mark = rule.find('!', from)) == rule.npos)
            return std::nullopt;
        from = mark + 1;
    }
    const std::string pattern = rule.substr(marks[0] + 1, marks[1] - marks[0] - 1);
    regex_t compiled;
    if (!is_harmless(pattern) || regcomp(&compiled, pattern.c_str(), REG_EXTENDED) != 0)
        return std::nullopt;
    std::array<regmatch_t, max_groups> groups;
    const bool matches = regexec(&compiled, number.c_str(), groups.size(), groups.data(), 0) == 0;
    regfree(&compiled);
    if (!matches)
        return std::nullopt;
    return substituted(std::string_view(rule).substr(marks[1] + 1, marks[2] - marks[1] - 1), number,
                       groups);
}

std::optional<enum_target> parse_uri(const std::string& uri, std::string_view scheme) {
    constexpr size_t max_uri = 255, max_digits = 30, max_user = 63, max_host = 127;
    const auto rest = str::after_prefix(uri, std::string(scheme) + ':');
    const size_t at = rest ? rest->find('@') : uri.npos;
    if (at == uri.npos || uri.size() > max_uri || str::value_word(uri) != uri)
        return std::nullopt;
    const std::string_view user = rest->substr(0, at);
    const std::string_view host = rest->substr(at + 1, rest->find(';', at) - at - 1);
    const bool is_number = std::ranges::all_of(user, str::is_digit);
    const size_t longest_user = is_number ? max_digits : max_user;
    if (host.empty() || host.size() > max_host || user.size() > longest_user)
        return std::nullopt;

    enum_target found;
    (is_number ? found.number : found.user) = user;
    const str::ip_text literal = str::to_ip(host);
    const std::string_view after = host.substr(literal.end);
    const bool is_address = literal && !ip_addr_is_unspecified(literal.address) &&
                            (after.empty() || after.starts_with(':'));
    if (!is_address) {
        found.host = host;
        return found;
    }
    found.addr = literal.address;
    if (!after.empty())
        found.port = static_cast<uint16_t>(str::to_decimal(after.substr(1)).value_or(0));
    return found;
}

} // namespace

std::optional<enum_target> enum_naptr_select(const packet_list& records, std::string_view scheme,
                                             const std::string& number) {
    for (const packet& record : records) {
        const auto naptr = dns_rr_get_naptr(record);
        if (!naptr || !str::contains(str::to_upper(naptr->services), scheme))
            continue;
        const bool is_final = str::contains(str::to_upper(naptr->flags), "U");
        const auto uri = is_final ? apply_rule(naptr->regexp, number) : std::nullopt;
        return uri ? parse_uri(*uri, scheme) : std::nullopt;
    }
    return std::nullopt;
}

} // namespace tarv_os
