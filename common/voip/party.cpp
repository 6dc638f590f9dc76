#include "common/voip/party.h"

#include "common/lib/bytes.h"

#include <vector>

namespace tarv_os {

constexpr size_t max_octets = 255;

party_number::party_number(std::span<const uint8_t> octets) {
    if (!octets.empty())
        replace(0, 0, byte_view(octets).characters());
}

party_number::party_number(uint8_t octet3, std::string_view digits) {
    if (digits.size() >= max_octets)
        return;
    replace(0, 0, byte_view(&octet3, 1).characters());
    replace(1, 0, digits);
}

template <class Character>
static party_number read_digits(std::string octets, std::basic_string_view<Character> text,
                                size_t capacity) {
    for (const Character c : text) {
        const bool dialled = (c >= '0' && c <= '9') || c == '*' || c == '#';
        if (!dialled || octets.size() + 1 >= capacity)
            break;
        octets += static_cast<char>(c);
    }
    return party_number(byte_view(octets));
}

static constexpr std::string_view restricted_header{"\0\xa0", 2};

party_number party_number::from_text(std::string_view text, size_t capacity) {
    switch (text.empty() ? 0 : text[0]) {
    case 'R':
        return read_digits(std::string(restricted_header), text.substr(1), capacity);
    case 'I':
        return read_digits({static_cast<char>(international)}, text.substr(1), capacity);
    case '+':
        return read_digits({static_cast<char>(international_e164)}, text.substr(1), capacity);
    default:
        return read_digits({static_cast<char>(unknown)}, text, capacity);
    }
}

party_number party_number::from_ucs2(std::u16string_view text, size_t capacity) {
    if (text.starts_with(u'R'))
        return read_digits(std::string(restricted_header), text.substr(1), capacity);
    return read_digits({static_cast<char>(unknown)}, text, capacity);
}

std::span<const uint8_t> party_number::view() const {
    return std::span(octets_.data(), octets_.size()).subspan(*this ? 1 : 0);
}

std::string_view party_number::digits() const {
    return byte_view(view().subspan(std::min(length(), has_octet3a() ? 2 : 1))).characters();
}

bool party_number::is_restricted() const {
    return has_octet3a() && (octets_[2] & 0x60) == 0x20;
}

party_number party_number::if_digits() const {
    return digits().empty() ? party_number() : *this;
}

party_number party_number::of_unknown_type() const {
    std::vector<uint8_t> octets(view().begin(), view().end());
    if (!octets.empty())
        octets.front() &= ~type_bits;
    return party_number(octets);
}

party_number party_number::with_plus_as_type() const {
    const bool has_plus = digits().starts_with('+') && digit_count() > 1;
    return has_plus ? party_number(international_e164, digits().substr(1)) : *this;
}

party_number party_number::in_private_plan() const {
    party_number changed(type() | private_plan, digits());
    if (is_restricted())
        changed.set_restricted(true);
    return changed;
}

void party_number::replace(size_t position, size_t count, std::string_view by) {
    std::string made(1, '\0');
    made.append(byte_view(view()).characters()).replace(1 + position, count, by);
    if (made.size() > 1 + max_octets)
        return;
    made[0] = static_cast<char>(made.size() - 1);
    octets_ = octets(made);
}

void party_number::append(std::string_view digits) {
    if (digits.empty())
        return;
    if (*this)
        replace(length(), 0, digits);
    else
        *this = party_number(unknown, digits);
}

void party_number::append(const party_number& other) {
    if (*this)
        append(other.digits());
    else
        *this = other.if_digits();
}

void party_number::prefix(std::string_view digits) {
    if (*this)
        replace(length() - digit_count(), 0, digits);
    else
        append(digits);
}

void party_number::strip_digits(int n) {
    const int count = digit_count();
    replace(length() - count, std::clamp(n, 0, count), "");
}

void party_number::set_restricted(bool on) {
    if (!has_octet3a()) {
        if (!on)
            return;
        const char header[] = {static_cast<char>(octet3() & 0x7f), '\xa0'};
        replace(0, std::min(length(), 1), {header, sizeof header});
        return;
    }
    const auto octet3a = static_cast<char>((octets_[2] & ~0x60) | (on ? 0x20 : 0));
    replace(1, 1, {&octet3a, 1});
}

void party_number::drop_octet3a() {
    if (!*this || octet3() & 0x80)
        return;
    const auto octet3 = static_cast<char>(this->octet3() | 0x80);
    replace(0, has_octet3a() ? 2 : 1, {&octet3, 1});
}

party_number_order party_number_compare(const party_number& a, const party_number& b) {
    const std::string_view digits = a.digits();
    const std::string_view others = b.digits();
    const auto [x, y] = std::ranges::mismatch(digits, others);
    return {.difference = x != digits.end() && y != others.end() ? *x - *y : 0,
            .longer = a.digit_count() - b.digit_count()};
}

prefix_match party_number_prefix_match(const party_number& a, const party_number& b) {
    const party_number_order order = party_number_compare(a, b);
    if (order.difference)
        return prefix_match::none;
    return order.longer >= 0 ? prefix_match::match : prefix_match::more_digits_wanted;
}

sig_party sig_party::from_text(std::string_view text) {
    sig_party made{.number = party_number::from_text(text, 1 + max_octets)};
    // A leading '+' doesn't count as a digit, as names may begin with it.
    if (made.number.digits() == text)
        made.number = made.number.if_digits();
    else
        made = {.name = ucs2_text::from_utf8(text)};
    return made;
}

} // namespace tarv_os
