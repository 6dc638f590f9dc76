#include "common/protocol/ldap/ldap_filter.h"

#include "common/lib/str.h"

namespace tarv_os {

// ---- Reading

namespace {

// Each read function removes what it reads from the text, and returns false on an error.
class filter_parser {
public:
    explicit filter_parser(std::string_view text) : rest_(text) {}

    bool read_filter(ldap_filter& out, int depth);
    bool at_end() const { return rest_.empty(); }

private:
    bool skip(std::string_view token); // returns false, and skips nothing, if other text follows
    bool read_terms(ldap_filter& out, ldap_filter::kind type, int depth);
    bool read_comparison(ldap_filter& out);
    bool read_values(std::vector<std::string>& out);

    std::string_view rest_;
};

bool filter_parser::skip(std::string_view token) {
    if (!rest_.starts_with(token))
        return false;
    rest_.remove_prefix(token.size());
    return true;
}

bool filter_parser::read_filter(ldap_filter& out, int depth) {
    using enum ldap_filter::kind;
    if (depth > ldap_filter::max_depth || !skip("("))
        return false;
    bool valid;
    if (skip("&"))
        valid = read_terms(out, all_of, depth);
    else if (skip("|"))
        valid = read_terms(out, any_of, depth);
    else if (skip("!"))
        valid = read_terms(out, negation, depth) && out.terms.size() == 1;
    else
        valid = read_comparison(out);
    return valid && skip(")");
}

bool filter_parser::read_terms(ldap_filter& out, ldap_filter::kind type, int depth) {
    out.type = type;
    while (rest_.starts_with('('))
        if (!read_filter(out.terms.emplace_back(), depth + 1))
            return false;
    return true;
}

bool filter_parser::read_comparison(ldap_filter& out) {
    using enum ldap_filter::kind;
    out.attribute = rest_.substr(0, rest_.find_first_of("=<>~:()*"));
    rest_.remove_prefix(out.attribute.size());
    if (skip(">="))
        out.type = at_least;
    else if (skip("<="))
        out.type = at_most;
    else if (skip("~="))
        out.type = approximate;
    else if (skip("="))
        out.type = equal;
    else
        return false;
    if (out.attribute.empty() || !read_values(out.values))
        return false;
    if (out.values.size() == 1)
        return true;
    if (out.type != equal)
        return false;

    const bool only_asterisks = out.values == std::vector<std::string>(2);
    out.type = only_asterisks ? present : substrings;
    if (only_asterisks)
        out.values.clear();
    return true;
}

// Reads up to the closing bracket, and splits at asterisks. Adjacent asterisks count as one.
bool filter_parser::read_values(std::vector<std::string>& out) {
    out.emplace_back();
    while (!rest_.empty() && rest_[0] != ')' && rest_[0] != '(') {
        if (skip("*")) {
            if (out.size() == 1 || !out.back().empty())
                out.emplace_back();
        } else if (skip("\\")) {
            uint8_t byte;
            if (!str::hex_to_bytes(rest_.substr(0, 2), {&byte, 1}))
                return false;
            out.back() += static_cast<char>(byte);
            rest_.remove_prefix(2);
        } else {
            out.back() += rest_[0];
            rest_.remove_prefix(1);
        }
    }
    return true;
}

} // namespace

std::optional<ldap_filter> ldap_filter::parse(std::string_view text) {
    filter_parser parser(str::trim(text));
    ldap_filter filter;
    if (!parser.read_filter(filter, 1) || !parser.at_end())
        return std::nullopt;
    return filter;
}

// ---- Matching

int ldap_compare_values(std::string_view attribute, std::string_view a, std::string_view b) {
    if (str::equal_nocase(attribute, "guid"))
        return a.compare(b);
    if (str::equal_nocase(attribute, "usn") && a.size() != b.size())
        return a.size() < b.size() ? -1 : 1;
    return str::utf8_casecmp(a, b);
}

static std::u32string in_one_case(std::string_view text) {
    std::u32string characters;
    while (!text.empty())
        characters += str::utf8_next(text);
    return characters;
}

static bool has_substrings(std::string_view value, const std::vector<std::string>& parts) {
    const std::u32string whole = in_one_case(value), first = in_one_case(parts.front());
    std::u32string_view rest = whole;
    if (!rest.starts_with(first))
        return false;
    rest.remove_prefix(first.size());
    for (size_t i = 1; i + 1 < parts.size(); ++i) {
        const std::u32string part = in_one_case(parts[i]);
        const size_t at = rest.find(part);
        if (at == rest.npos)
            return false;
        rest.remove_prefix(at + part.size());
    }
    return rest.ends_with(in_one_case(parts.back()));
}

bool ldap_filter::matches(const ldap_entry& entry) const {
    const auto holds = [&](const ldap_filter& term) { return term.matches(entry); };
    const auto has_value = [&](auto fits) {
        return std::ranges::any_of(entry.attributes, [&](const ldap_attribute& each) {
            return str::equal_nocase(each.name, attribute) && fits(each.value);
        });
    };
    const auto order = [&](std::string_view value) {
        return ldap_compare_values(attribute, value, values[0]);
    };

    switch (type) {
    case kind::all_of:
        return std::ranges::all_of(terms, holds);
    case kind::any_of:
        return std::ranges::any_of(terms, holds);
    case kind::negation:
        return std::ranges::none_of(terms, holds);
    case kind::equal:
    case kind::approximate:
        return has_value([&](std::string_view value) { return order(value) == 0; });
    case kind::substrings:
        return has_value([&](std::string_view value) { return has_substrings(value, values); });
    case kind::at_least:
        return has_value([&](std::string_view value) { return order(value) >= 0; });
    case kind::at_most:
        return has_value([&](std::string_view value) { return order(value) <= 0; });
    case kind::present: // every entry has an object class, though none is stored
        return str::equal_nocase(attribute, "objectclass") ||
               has_value([](std::string_view) { return true; });
    }
    return false;
}

const std::string* ldap_filter::required_cn() const {
    if (type == kind::equal && str::equal_nocase(attribute, "cn"))
        return &values[0];
    if (type == kind::all_of)
        for (const ldap_filter& term : terms)
            if (const std::string* cn = term.required_cn())
                return cn;
    return nullptr;
}

} // namespace tarv_os
