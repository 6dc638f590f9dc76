#include "common/lib/oid.h"

#include <algorithm>

namespace tarv_os {

// Appends a number in base 128, the most significant group first. Returns false if it doesn't fit.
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
    std::vector<uint32_t> arcs;
    each_arc([&](uint32_t arc) { arcs.push_back(arc); });
    return arcs;
}

std::vector<uint32_t> oid::match_prefix(const oid& prefix) const {
    std::vector<uint32_t> arcs;
    if (length > prefix.length && std::ranges::equal(view().first(prefix.length), prefix.view()))
        each_number(view().subspan(prefix.length),
                    [&](uint64_t number) { arcs.push_back(static_cast<uint32_t>(number)); });
    return arcs;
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
