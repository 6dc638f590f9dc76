#include "common/lib/oid.h"

#include <algorithm>

namespace tarv_os {

// One number in base 128, most significant group first; false when it doesn't fit.
static bool put_number(oid& to, uint64_t value) {
    int groups = 1;
    for (uint64_t rest = value >> 7; rest; rest >>= 7)
        ++groups;
    if (to.length + groups > static_cast<int>(to.contents.size()))
        return false;
    while (groups--)
        to.contents[to.length++] = (value >> (7 * groups) & 0x7f) | (groups ? 0x80 : 0);
    return true;
}

static std::vector<uint32_t> numbers(std::span<const uint8_t> from) {
    std::vector<uint32_t> all;
    uint32_t value = 0;
    for (uint8_t byte : from) {
        value = value << 7 | (byte & 0x7f);
        if (byte & 0x80)
            continue;
        all.push_back(value);
        value = 0;
    }
    return all;
}

bool oid::set(std::span<const uint32_t> arcs) {
    *this = {};
    if (arcs.size() < 2)
        return arcs.empty();
    bool fits = put_number(*this, uint64_t{40} * arcs[0] + arcs[1]);
    for (size_t i = 2; fits && i < arcs.size(); ++i)
        fits = put_number(*this, arcs[i]);
    if (!fits)
        *this = {};
    return fits;
}

std::vector<uint32_t> oid::decode() const {
    std::vector<uint32_t> arcs = numbers(view());
    if (arcs.empty())
        return arcs;
    const uint32_t first = std::min(arcs[0] / 40, 2u);
    arcs[0] -= 40 * first;
    arcs.insert(arcs.begin(), first);
    return arcs;
}

std::vector<uint32_t> oid::match_prefix(const oid& prefix) const {
    if (length <= prefix.length || !std::ranges::equal(view().first(prefix.length), prefix.view()))
        return {};
    return numbers(view().subspan(prefix.length));
}

bool oid::read(std::span<const uint8_t> encoded) {
    *this = {};
    if (encoded.size() > contents.size())
        return false;
    std::ranges::copy(encoded, contents.begin());
    length = static_cast<uint8_t>(encoded.size());
    return true;
}

bool operator==(const oid& a, const oid& b) {
    return std::ranges::equal(a.view(), b.view());
}

} // namespace tarv_os
