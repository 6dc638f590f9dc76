#include "common/relay/routing/number_mapping.h"

#include "common/lib/str.h"

namespace tarv_os {

namespace {

constexpr uint8_t last_octet = 0x80, ton_bits = 0x70, plan_bits = 0x0f, isdn_plan = 1;
constexpr uint8_t presentation_bits = 0x60, restricted = 0xa0, screening_bits = 0x03;

// The octets before the digits of a number (Q.931, section 4.5.10).
struct number_head {
    uint8_t octet3 = 0;
    std::optional<uint8_t> octet3a;

    static number_head of(const party_number& number, uint8_t otherwise) {
        if (!number)
            return {otherwise};
        const bool has_3a = !(number.octet3() & last_octet) && number.length() > 1;
        return {number.octet3(), has_3a ? std::optional(number.view()[1]) : std::nullopt};
    }
    party_number with(std::string_view digits) const {
        std::string octets(1,
                           static_cast<char>(octet3a ? octet3 & ~last_octet : octet3 | last_octet));
        if (octet3a)
            octets += static_cast<char>(*octet3a);
        return party_number(byte_view(octets += digits));
    }
    void set_presentation(const gk_map& map) {
        if (map.restrict_set)
            octet3a = restricted;
        else if (map.restrict_clear && octet3a)
            *octet3a &= ~presentation_bits;
    }
};

std::string_view digits_from(std::string_view digits, size_t start) {
    return digits.substr(std::min(start, digits.size()));
}

bool fits_pattern(char pattern, char digit) {
    return pattern == digit || pattern == '.' || pattern == '?';
}

// If a map matches, the result begins with the octets in `head`.
party_number through_interface(const gk_map_list& maps, map_direction way,
                               const party_number& number, number_head head) {
    const std::string_view digits = number.digits();
    for (const auto& map : maps) {
        if ((way == map_direction::in && map->ton && *map->ton != number.type()) ||
            !std::ranges::equal(map->in, digits.substr(0, map->in.size()), fits_pattern))
            continue;
        if (way == map_direction::out) {
            const uint8_t ton = map->ton.value_or(0), plan = head.octet3 & plan_bits;
            head.octet3 = ton ? ton | (plan ? plan : isdn_plan) : 0;
        }
        if (map->plan)
            head.octet3 = (head.octet3 & ~plan_bits) | *map->plan;
        return head.with(map->out + std::string(map->whole ? "" : digits.substr(map->in.size())));
    }
    head = number_head::of(number, party_number::unknown);
    head.octet3 &= ~ton_bits;
    return head.with(digits);
}

} // namespace

party_number with_digits(const party_number& number, std::string_view digits) {
    return number_head::of(number, party_number::unknown).with(digits);
}

// ---- Routes

std::optional<map_match> match_map(const gk_map& map, const party_number& number) {
    if (map.restrict_clear && !number.is_restricted())
        return std::nullopt;
    const std::string_view digits = number.digits();
    const size_t compared = std::min(map.in.size(), digits.size());
    map_match found{std::min(map.in.find('.'), compared), digits.size() < map.in.size()};
    for (size_t i = 0; i < compared; ++i) {
        if (!fits_pattern(map.in[i], digits[i]))
            return std::nullopt;
        if (map.in[i] == '?')
            found.captured += digits[i];
    }
    return found;
}

std::optional<map_match> match_map_completely(const gk_map& map, const party_number& number) {
    auto found = match_map(map, number);
    return found && found->incomplete ? std::nullopt : found;
}

rewritten_number rewrite(const gk_map& map, const party_number& number, const map_match& match,
                         uint8_t octet3) {
    constexpr size_t max_post_dial = 31;
    number_head head = number_head::of(number, octet3);
    head.set_presentation(map);
    if (map.screening)
        head.octet3a = (head.octet3a.value_or(last_octet) & ~screening_bits) | *map.screening;

    std::string digits;
    size_t next_captured = 0;
    for (const char digit : map.out) {
        if (digit != '?')
            digits += digit;
        else if (next_captured < match.captured.size())
            digits += match.captured[next_captured++];
    }
    const std::string rest(
        digits_from(number.digits().substr(0, map.whole ? map.in.size() : SIZE_MAX), match.rest));
    if (map.caret)
        return {head.with(digits), (*map.caret + rest).substr(0, max_post_dial)};
    return {head.with(digits + rest)};
}

// A digit may differ from the map's output where the map accepts any digit.
bool matches_backwards(const gk_map& map, const party_number& number) {
    const std::string_view digits = number.digits();
    for (size_t i = 0; i < map.out.size(); ++i)
        if (i == digits.size() ||
            (map.out[i] != digits[i] && (i >= map.in.size() || map.in[i] != '.')))
            return false;
    return true;
}

party_number rewrite_backwards(const gk_map& map, const party_number& number) {
    number_head head = number_head::of(number, party_number::unknown);
    head.set_presentation(map);
    const size_t kept_from = map.in.find('.'); // the map keeps the digits from "." on
    const bool has_rest = !map.whole || kept_from != map.in.npos;
    return head.with(map.in.substr(0, kept_from) +
                     std::string(has_rest ? digits_from(number.digits(), map.out.size()) : ""));
}

// ---- Interfaces

party_number interface_maps::map_cdpn(map_direction way, const party_number& number) const {
    const number_head head{static_cast<uint8_t>(number.octet3() & plan_bits)};
    return through_interface(lists[first_of(way) + 1], way, number, head).if_digits();
}

// The default of octet 3a is 0x80: the number may be shown, and isn't screened.
party_number interface_maps::map_cgpn(map_direction way, const party_number& number) const {
    const number_head head{static_cast<uint8_t>(number.octet3() & plan_bits),
                           number_head::of(number, 0).octet3a.value_or(last_octet)};
    const party_number mapped = through_interface(lists[first_of(way)], way, number, head);
    const bool has_restriction =
        number_head::of(mapped, 0).octet3a.value_or(last_octet) != last_octet;
    return has_restriction ? mapped : mapped.if_digits();
}

std::string interface_maps::text() const {
    std::string all;
    for (size_t i = 0; i < lists.size(); ++i) {
        const bool incoming = i < first_of(map_direction::out);
        if (!lists[i].empty())
            all += lib_string(" /%s", list_names[i]);
        for (const auto& map : lists[i])
            all += lib_string(" %s%s->%s%s%s%s", incoming ? map->ton_text() : "", map->in_text(),
                              incoming ? "" : map->ton_text(), map->out, map->plan ? ":::" : "",
                              map->plan_text());
    }
    return all;
}

} // namespace tarv_os
