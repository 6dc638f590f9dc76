#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os::str {

namespace {

// Collects the groups of an IPv6 address, and the position of "::" among them.
class ip6_groups {
public:
    static constexpr size_t all = 8;

    size_t count() const { return count_; }
    bool has_gap() const { return gap_ <= all; }
    bool is_empty() const { return !count_ && !has_gap(); }
    void open_gap() { gap_ = count_; }

    bool add(uint32_t group) {
        if (count_ == all || group > 0xffff)
            return false;
        bytes_[2 * count_] = static_cast<uint8_t>(group >> 8);
        bytes_[2 * count_ + 1] = static_cast<uint8_t>(group);
        ++count_;
        return true;
    }

    bool add(const std::array<uint8_t, 4>& v4) {
        return add(v4[0] << 8 | v4[1]) && add(v4[2] << 8 | v4[3]);
    }
    void add_mapped_prefix() { // adds the groups before an IPv4 address: ::ffff:
        open_gap();
        add(0xffff);
    }

    // Builds the address. Returns false if groups are missing.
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

// Reads four numbers up to 255 separated by dots. Returns the length, or 0 if the text is
// malformed.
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

// Reads an address without brackets and prefix, starting at found.end, which advances as far as the
// text is valid.
static bool read_address(std::string_view text, size_t max_digits, ip_text& found) {
    ip6_groups groups;
    size_t& end = found.end;
    while (groups.count() < ip6_groups::all) {
        size_t next = end;
        if (at(text, end) == ':' && at(text, end + 1) == ':') {
            if (groups.has_gap() || at(text, end + 2) == ':')
                return false;
            groups.open_gap();
            next = end += 2;
        } else if (groups.count()) {
            if (at(text, end) != ':')
                break;
            ++next;
        }
        size_t digits = 0;
        while (hex_value(at(text, next + digits)) >= 0)
            ++digits;
        if (!digits)
            break; // the address ends before the ':' that was just read
        if (at(text, next + digits) == '.') {
            std::array<uint8_t, 4> v4;
            digits = read_dotted(text.substr(next), v4);
            if (!digits)
                return false;
            if (groups.is_empty())
                groups.add_mapped_prefix();
            if (!groups.add(v4))
                return false;
            end = next + digits;
            break;
        }
        if (digits > max_digits || !groups.add(to_unsigned(text.substr(next, digits), 16)))
            return false;
        end = next + digits;
    }
    return groups.finish(found.address);
}

ip_text to_ip(view text, ip_prefix prefix) {
    ip_text found;
    while (at(text, found.end) == ' ')
        ++found.end;
    const bool bracketed = at(text, found.end) == '[';
    found.end += bracketed;
    if (!read_address(text, no_limit, found))
        return {};
    if (bracketed && at(text, found.end++) != ']')
        return {};
    if (prefix == ip_prefix::read && at(text, found.end) == '/') {
        size_t digits;
        const uint32_t bits = to_unsigned(text.substr(++found.end), 0, &digits);
        found.prefix = static_cast<int>(std::min(bits, 128u));
        found.end += digits;
    }
    found.valid = true;
    return found;
}

ip_text to_ip6_prefix(view text) {
    ip_text found{.prefix = 0};
    found.valid = read_address(text, 4, found);
    const std::string_view rest = text.substr(found.end);
    if (found && rest.empty())
        return found;
    if (found && rest[0] == '/') {
        const bool dotted = text.substr(0, found.end).find('.') != text.npos;
        if (dotted)
            return found; // ignore the prefix length
        size_t digits;
        found.prefix = static_cast<int>(to_unsigned(rest.substr(1), 10, &digits));
        if (is_digit(at(rest, 1)) && digits <= 3 && found.prefix <= 128 &&
            digits + 1 == rest.size())
            return found;
    }
    return {.prefix = 0, .end = found.end};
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
