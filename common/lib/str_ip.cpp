#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os::str {

namespace {

// The groups of an IPv6 address as they are read, and where "::" stood among them.
class ip6_groups {
public:
    static constexpr size_t all = 8;

    size_t count() const { return count_; }
    bool has_gap() const { return gap_ <= all; }
    void open_gap() { gap_ = count_; }

    bool add(uint32_t group) {
        if (count_ == all || group > 0xffff)
            return false;
        bytes_[2 * count_] = static_cast<uint8_t>(group >> 8);
        bytes_[2 * count_ + 1] = static_cast<uint8_t>(group);
        ++count_;
        return true;
    }

    // False when groups are missing.
    bool finish(ip_addr& address) const {
        if (!has_gap() && count_ < all)
            return false;
        const auto end = bytes_.begin() + 2 * count_;
        const auto gap = has_gap() ? bytes_.begin() + 2 * gap_ : end;
        address = {};
        std::copy(bytes_.begin(), gap, address.bytes.begin());
        std::copy_backward(gap, end, address.bytes.end());
        return true;
    }

private:
    std::array<uint8_t, 16> bytes_{};
    size_t count_ = 0;
    size_t gap_ = all + 1;
};

} // namespace

static char at(std::string_view text, size_t i) {
    return i < text.size() ? text[i] : '\0';
}

static bool is_digit(char c) {
    return char_classes[static_cast<uint8_t>(c)] & digit;
}

// Four numbers up to 255 with dots between them; 0, or the length.
static size_t read_dotted(std::string_view text, std::array<uint8_t, 4>& address) {
    size_t end = 0;
    for (uint8_t& byte : address) {
        if (&byte != &address[0] && at(text, end++) != '.')
            return 0;
        size_t digits;
        const uint32_t value = to_unsigned(text.substr(end, 4), 10, &digits);
        if (!is_digit(at(text, end)) || digits > 3 || value > 255)
            return 0;
        byte = static_cast<uint8_t>(value);
        end += digits;
    }
    return end;
}

static bool add_dotted(ip6_groups& groups, const std::array<uint8_t, 4>& v4) {
    return groups.add(v4[0] << 8 | v4[1]) && groups.add(v4[2] << 8 | v4[3]);
}

// The address alone, without brackets and prefix; 0, or where it ends.
static size_t read_address(std::string_view text, size_t from, ip_addr& address) {
    ip6_groups groups;
    size_t end = from;
    while (groups.count() < ip6_groups::all) {
        size_t next = end;
        if (at(text, end) == ':' && at(text, end + 1) == ':') {
            if (groups.has_gap() || at(text, end + 2) == ':')
                return 0;
            groups.open_gap();
            next = end += 2;
        } else if (groups.count()) {
            if (at(text, end) != ':')
                break;
            ++next;
        }
        if (hex_value(at(text, next)) < 0)
            break; // a ':' before it is not the address's
        size_t digits;
        const uint32_t group = to_unsigned(text.substr(next), 16, &digits);
        if (at(text, next + digits) != '.') {
            if (!groups.add(group))
                return 0;
            end = next + digits;
            continue;
        }
        std::array<uint8_t, 4> v4;
        digits = read_dotted(text.substr(next), v4);
        if (!digits)
            return 0;
        end = next + digits;
        if (!groups.count() && !groups.has_gap()) {
            address = ip_addr::v4(v4.data());
            return end;
        }
        if (!add_dotted(groups, v4))
            return 0;
        break;
    }
    return groups.finish(address) ? end : 0;
}

ip_text to_ip(view text, ip_prefix prefix) {
    size_t start = 0;
    while (at(text, start) == ' ')
        ++start;
    const bool bracketed = at(text, start) == '[';
    ip_text found;
    size_t end = read_address(text, start + bracketed, found.address);
    if (!end || (bracketed && at(text, end++) != ']'))
        return {};
    if (prefix == ip_prefix::read && at(text, end) == '/') {
        size_t digits;
        found.prefix =
            static_cast<int>(std::min(to_unsigned(text.substr(++end), 0, &digits), 128u));
        end += digits;
    }
    found.valid = true;
    found.end = end;
    return found;
}

ip_text to_ip6_prefix(view text) {
    ip6_groups groups;
    ip_text found{.prefix = 0};
    const auto at_end = [&] { return found.end == text.size() || text[found.end] == '/'; };
    const auto fail = [&] { return ip_text{.prefix = 0, .end = found.end}; };

    if (at(text, 0) == ':' && at(text, 1) != ':')
        return fail();
    bool dotted = false;
    while (!dotted && (!at_end() || !found.end)) {
        if (at(text, found.end) == ':' && at(text, found.end + 1) == ':') {
            if (groups.has_gap())
                return fail();
            groups.open_gap();
            found.end += 2;
            if (at_end())
                break;
        } else if (groups.count() && at(text, found.end++) != ':') {
            return fail();
        }
        size_t digits = 0;
        while (digits < 5 && hex_value(at(text, found.end + digits)) >= 0)
            ++digits;
        if (!digits || digits > 4)
            return fail();
        dotted = at(text, found.end + digits) == '.';
        if (!dotted) {
            if (!groups.add(to_unsigned(text.substr(found.end, digits), 16)))
                return fail();
            found.end += digits;
            continue;
        }
        std::array<uint8_t, 4> v4;
        digits = read_dotted(text.substr(found.end), v4);
        if (!digits)
            return fail();
        if (!groups.count() && !groups.has_gap()) {
            groups.open_gap();
            groups.add(0xffff);
        }
        if (!add_dotted(groups, v4))
            return fail();
        found.end += digits;
        if (!at_end())
            return fail();
    }
    if (!dotted && at(text, found.end) == '/') {
        size_t digits;
        found.prefix = static_cast<int>(to_unsigned(text.substr(++found.end), 10, &digits));
        if (!is_digit(at(text, found.end)) || digits > 3 || found.prefix > 128 ||
            found.end + digits != text.size())
            return fail();
        found.end += digits;
    }
    found.valid = groups.finish(found.address);
    return found.valid ? found : fail();
}

ipv4_text to_ipv4(view text) {
    ipv4_text found;
    size_t end = 0;
    for (uint8_t& byte : found.address) {
        if (&byte != &found.address[0] && at(text, end++) != '.')
            return {};
        size_t digits;
        byte = static_cast<uint8_t>(to_unsigned(text.substr(end), 10, &digits));
        end += digits;
    }
    found.end = end;
    return found;
}

} // namespace tarv_os::str
