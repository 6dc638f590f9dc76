#include "common/protocol/sip/provider/sip_cause_map.h"

#include "common/protocol/sip/message/sip_tables.h"

#include <algorithm>

namespace tarv_os {

sip_cause_map sip_q931_map;
sip_cause_map sip_code_map;

constexpr size_t max_cause_rows = 40;

constexpr sip_cause_map::row sip_q931_to_sip_table[] = {
    {1, 404},  {2, 404},  {3, 404},  {16, 603}, {17, 486},  {18, 408}, {19, 480},
    {20, 480}, {21, 603}, {22, 410}, {23, 410}, {27, 502},  {28, 484}, {29, 501},
    {31, 480}, {34, 503}, {44, 503}, {88, 415}, {102, 408},
};

constexpr sip_cause_map::row sip_to_q931_table[] = {
    {400, 41},  {401, 21},  {403, 44}, {404, 1},  {405, 63}, {406, 79},  {408, 102}, {410, 22},
    {413, 127}, {414, 127}, {415, 79}, {480, 18}, {481, 41}, {482, 42},  {484, 28},  {486, 17},
    {487, 127}, {488, 88},  {500, 41}, {501, 79}, {503, 41}, {504, 102}, {600, 17},  {603, 21},
};

sip_cause_map sip_cause_map::from_hex(str::view digits) {
    constexpr size_t half = 4, whole = 2 * half;
    const auto number_at = [&](size_t position) {
        return static_cast<uint16_t>(str::to_unsigned(digits.substr(position, half), 16));
    };
    sip_cause_map map;
    for (size_t n = 0; n < std::min(digits.size() / whole, max_cause_rows); ++n)
        map.add({.key = number_at(n * whole + half), .value = number_at(n * whole)});
    return map;
}

std::string sip_cause_map::to_hex() const {
    std::string digits;
    for (const row& each : rows_)
        digits += lib_string("%04x%04x", each.value, each.key);
    return digits;
}

void sip_cause_map::add(row added) {
    if ((added.key || added.value) && rows_.size() < max_cause_rows)
        rows_.push_back(added);
}

static std::optional<uint16_t> value_in(std::span<const sip_cause_map::row> rows, unsigned key) {
    const auto found = std::ranges::find(rows, key, &sip_cause_map::row::key);
    return found == rows.end() ? std::nullopt : std::optional(found->value);
}

unsigned sip_code_of_cause(uint8_t cause) {
    constexpr uint16_t decline = 603, first_failure = 300;
    const uint16_t wanted = value_in(sip_q931_map.rows(), cause).value_or(0);
    if (wanted >= first_failure && sip_reason_phrase(wanted))
        return wanted;
    return value_in(sip_q931_to_sip_table, cause).value_or(decline);
}

uint8_t sip_cause_of_code(unsigned code) {
    const std::optional<uint16_t> wanted = value_in(sip_code_map.rows(), code);
    return static_cast<uint8_t>(wanted ? *wanted : value_in(sip_to_q931_table, code).value_or(0));
}

} // namespace tarv_os
