#include "common/protocol/sip/message/sip_identifiers.h"

#include "common/lib/crypto/cipher.h"
#include "common/os/kernel.h"

#include <numeric>
#include <random>

namespace tarv_os {

std::string sip_make_call_id(const ip_addr& local, const guid& id) {
    return lib_string("%.*H@%a", id.size(), id.data(), local);
}

std::string sip_make_call_id(const ip_addr& local) {
    return sip_make_call_id(local, kernel::create_guid());
}

constexpr uint32_t highest_sequence = 0x7fffffff; // limit of RFC 3261, section 8.1.1.5

uint32_t sip_first_sequence(uint32_t random) {
    constexpr uint32_t near_the_end = 0x7f000000; // 16 million numbers before the highest one
    const uint32_t first = random & highest_sequence;
    return first < near_the_end ? first : first - near_the_end;
}

static uint32_t first_shared = 0, next_shared = 0; // both are 0 until a number is needed

bool sip_has_issued(uint32_t number) {
    // The unsigned differences are also right after the numbers have started again at 1.
    return number - first_shared < next_shared - first_shared;
}

uint32_t sip_next_sequence(uint32_t after) {
    constexpr uint32_t last_shared = 0x7f7fffff; // higher ones are for dialogs that go on then
    if (next_shared == 0)
        first_shared = next_shared = std::max(sip_first_sequence(kernel::get_random()), 1u);
    if (next_shared > last_shared)
        next_shared = 1;
    const uint32_t shared = next_shared++;
    return shared > after || after == highest_sequence ? shared : after + 1;
}

size_t sip_weighted_pick(std::span<const uint16_t> weights) {
    // Not the kernel's generator, because scripts see each of its random values.
    static std::minstd_rand chance;
    const uint64_t sum = std::accumulate(weights.begin(), weights.end(), uint64_t{0});
    if (sum == 0)
        return 0;
    uint64_t drawn = chance() % sum;
    size_t index = 0;
    while (drawn >= weights[index])
        drawn -= weights[index++];
    return index;
}

std::string sip_rc4_crypt(byte_view key, byte_view input, size_t limit) {
    const std::vector<uint8_t> output = rc4(input.first(std::min(input.size(), limit)), key);
    return {output.begin(), output.end()};
}

} // namespace tarv_os
