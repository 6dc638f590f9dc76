#include "common/relay/routing/gk_map.h"

#include "common/lib/enum_words.h"
#include "common/lib/str.h"

#include <utility>

namespace tarv_os {

namespace {

constexpr std::string_view pseudo_destinations[] = {"*", "MAP", "TRY", "RERT", "DISC"};
static_assert(std::size(pseudo_destinations) + 1 == enum_size<map_destination::kind>());
constexpr std::string_view ton_letters = "uinxsa??";
constexpr std::pair<char, uint8_t> plan_letters[] = {{'u', 0}, {'i', 1}, {'p', 9}};
constexpr std::string_view flag_letters = "fmwnvidlxbhep";
constexpr size_t max_map_digits = 31, max_map_name = 128, max_caret = 63, max_uui = 254;
constexpr size_t max_counter_field = 127;
constexpr uint32_t ms_per_tick = 1000 / ticks_per_second;

bool skip(std::string_view& text, std::string_view expected) {
    const bool there = text.starts_with(expected);
    text.remove_prefix(there ? expected.size() : 0);
    return there;
}

std::string_view take_first(std::string_view& text, size_t length) {
    return std::exchange(text, text.substr(std::min(length, text.size()))).substr(0, length);
}

// Returns the text before one of the characters `ends`, and removes it.
std::string_view take_before(std::string_view& text, std::string_view ends) {
    return take_first(text, text.find_first_of(ends));
}

// Returns the next field and removes it from the text. Returns none after the last field.
std::optional<std::string_view> take_field(std::string_view& text) {
    return skip(text, ",") ? std::optional(take_before(text, ",")) : std::nullopt;
}

// Returns digits and removes them from the text. Between digits, calls `skip_sign` for other
// characters. That function removes the characters that it knows, and returns false for others.
template <class SkipSign>
std::string take_digits(std::string_view& text, std::string_view wildcards, SkipSign skip_sign) {
    std::string digits;
    while (!text.empty()) {
        if (str::is_one_of(text[0], "0123456789*#") || str::is_one_of(text[0], wildcards))
            digits += take_first(text, 1);
        else if (!skip_sign())
            break;
    }
    return digits.substr(0, max_map_digits);
}

bool read_ton(std::string_view& text, gk_map& map) {
    const size_t place = ton_letters.find(str::lower_char(text[0]));
    if (place == ton_letters.npos)
        return false;
    map.ton = place << 4;
    text.remove_prefix(1);
    return true;
}

bool read_mark(std::string_view& text, std::string_view signs, bool& marked) {
    if (!str::is_one_of(text[0], signs))
        return false;
    text.remove_prefix(1);
    return marked = true;
}

bool is_latin1(std::u16string_view name) {
    return std::ranges::all_of(name, [](char16_t unit) { return unit <= 0xff; });
}

// Reads the name and the arrow between `in` and `out`. The name is in Latin-1, or in UTF-8 if
// Latin-1 can't represent it.
void read_name_and_arrow(std::string_view& text, gk_map& map) {
    if (skip(text, ":")) {
        const std::string given = str::url_decode(take_first(text, text.find("->")));
        const std::u16string read = str::utf8_to_ucs2(str::copy_utf8(given, max_map_name));
        map.name = ucs2_text(str::is_utf8(given) && !is_latin1(read)
                                 ? read
                                 : str::latin1_to_ucs2(given.substr(0, max_map_name)));
    }
    skip(text, "->");
}

void read_numbers(std::string_view text, gk_map& map) {
    map.in = take_digits(text, ".?", [&] {
        return read_mark(text, "!", map.whole) || skip(text, "^") || read_ton(text, map);
    });
    read_name_and_arrow(text, map);
    const bool of_route = map.dst.is != map_destination::kind::none;
    map.out = take_digits(text, of_route ? "?" : "", [&] { return read_ton(text, map); });
    if (skip(text, "^"))
        map.caret = take_before(text, ":").substr(0, max_caret);
    if (!skip(text, ":"))
        return;
    if (const std::string name = str::url_decode(take_before(text, ":"), max_map_name);
        !name.empty())
        map.name = ucs2_text::from_utf8(name, max_map_name);
    if (skip(text, ":"))
        map.uui = str::url_decode(take_before(text, ":"), max_uui);
    for (const auto& [letter, plan] : plan_letters)
        if (text.ends_with(letter))
            map.plan = plan;
}

gk_map_list read_cgpn_maps(std::string_view text) {
    gk_map_list maps;
    for (bool more = !text.empty(); more; more = skip(text, ";") || skip(text, ":")) {
        gk_map& map = *maps.emplace_back(std::make_unique<gk_map>());
        map.in = take_digits(text, ".?", [&] {
            return read_mark(text, "rR", map.restrict_clear) || read_mark(text, "!", map.whole);
        });
        read_name_and_arrow(text, map);
        map.out = take_digits(text, "?", [&] {
            if (text.size() < 2 || str::lower_char(text[0]) != 's' ||
                !str::is_one_of(text[1], "0123"))
                return read_mark(text, "rR", map.restrict_set);
            map.screening = take_first(text, 2)[1] - '0';
            return true;
        });
    }
    return maps;
}

void read_destination(std::string_view field, gk_map& map) {
    if (const auto named = map_destination::take(field); named.is != map_destination::kind::none)
        map.dst = named;
    if (skip(field, ":"))
        map.cause = str::to_decimal(field).value_or(0);
}

void read_counter_and_timeout(std::string_view text, gk_map& map) {
    constexpr uint32_t shortest = 500, longest = 6000; // milliseconds
    const std::string_view name = take_field(text).value_or("");
    if (name.size() > max_counter_field)
        return;
    const auto limit = take_field(text);
    map.limit = limit ? static_cast<uint16_t>(str::to_decimal(*limit).value_or(0)) : UINT16_MAX;
    if (map.limit)
        map.counter = str::copy_utf8(str::url_decode(name), gk_map::max_counter_name);
    if (const uint32_t wait = str::to_decimal(take_field(text).value_or("")).value_or(0))
        map.dial_timeout = static_cast<uint16_t>(std::clamp(wait, shortest, longest) / ms_per_tick);
}

} // namespace

map_destination map_destination::take(std::string_view& text) {
    for (size_t i = 1; i < std::size(pseudo_destinations); ++i) {
        if (const auto rest = str::after_prefix(text, pseudo_destinations[i])) {
            text = *rest;
            return {static_cast<kind>(i)};
        }
    }
    const std::string_view id = take_before(text, ",:");
    return id.empty() ? map_destination() : of(str::to_id8(id));
}

std::string map_destination::text() const {
    return is == kind::interface ? lib_string("%I", id)
                                 : std::string(pseudo_destinations[static_cast<size_t>(is)]);
}

void map_flags::set_letters(std::string_view letters) {
    for (const char letter : letters)
        if (str::is_one_of(letter, flag_letters))
            bits_ |= 1u << (letter - 'a');
    if (has(map_flag::final))
        bits_ |= 1u << (static_cast<char>(map_flag::stop) - 'a');
}

std::string map_flags::letters(std::string_view order) const {
    std::string set;
    std::ranges::copy_if(order, std::back_inserter(set), [&](char c) { return has_letter(c); });
    return set;
}

std::unique_ptr<gk_map> gk_map::read(std::string_view text, map_destination dst, uint32_t cause) {
    auto map = std::make_unique<gk_map>();
    map->dst = dst;
    map->cause = cause;
    read_numbers(take_before(text, ","), *map);
    take_field(text); // skips a time, which isn't used
    map->cgpn_maps = read_cgpn_maps(take_field(text).value_or(""));
    map->text = take_field(text).value_or("");
    read_destination(take_field(text).value_or(""), *map);
    if (map->dst.is != map_destination::kind::disc)
        map->cause = 0;
    map->flags.set_letters(take_field(text).value_or(""));
    read_counter_and_timeout(text, *map);
    return map;
}

std::string gk_map::route_text(const std::optional<std::string>& other_cgpn_maps) const {
    const auto number_if = [](bool written, uint32_t n) {
        return written ? std::to_string(n) : "";
    };
    return lib_string("%s->%s:%E:%E,,%s,%s,%s%s%s,%s,%E,%s,%s", in_text(), out_text(), name.utf8(),
                      uui, other_cgpn_maps.value_or(cgpn_maps_text()), text, dst.text(),
                      cause ? ":" : "", number_if(cause, cause), flags.letters(flag_letters),
                      counter, number_if(!counter.empty(), limit),
                      number_if(dial_timeout != default_dial_timeout, dial_timeout * ms_per_tick));
}

std::string latin1_or_utf8(const ucs2_text& name) {
    return is_latin1(name.view()) ? str::ucs2_to_latin1(name.view()) : name.utf8();
}

std::string gk_map::cgpn_name_text(const ucs2_text& name) {
    return lib_string("%128E", latin1_or_utf8(name));
}

std::string gk_map::cgpn_maps_text() const {
    std::string all;
    for (const auto& map : cgpn_maps) {
        all += lib_string("%s%s%s:%s->%s%s", all.empty() ? "" : ";", map->restrict_clear ? "R" : "",
                          map->in_text(), cgpn_name_text(map->name), map->restrict_set ? "R" : "",
                          map->out);
        if (map->screening)
            all += lib_string("s%u", *map->screening);
    }
    return all;
}

std::string gk_map::ton_text() const {
    return ton ? std::string(ton_letters.substr(*ton >> 4, 1)) : "";
}

std::string gk_map::plan_text() const {
    for (const auto& [letter, value] : plan_letters)
        if (plan == value)
            return {letter};
    return {};
}

} // namespace tarv_os
