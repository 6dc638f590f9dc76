#include "common/media/stun_classic.h"

#include "common/lib/format.h"
#include "common/os/kernel.h"

#include <algorithm>

namespace tarv_os {

namespace {

constexpr uint16_t classic_request = 0x0001;
constexpr uint16_t classic_response = 0x0101;
constexpr uint16_t attr_change_request = 0x0003;
constexpr uint16_t attr_header_length = 4, change_length = 4;

bool read_address_attribute(byte_reader& in, stun_address_attribute& out) {
    uint16_t family = 0;
    byte_view address;
    if (!(in.u16(out.type) && in.u16(out.length) && in.u16(family) && in.u16(out.port) &&
          in.bytes(4, address)))
        return false;
    out.address = ip_addr::v4(address.data());
    return family == stun_address_attribute::ipv4;
}

} // namespace

stun_transaction stun_classic_transaction() {
    const guid drawn = kernel::create_guid();
    stun_transaction made{};
    const std::string digits = lib_string("%.*H", made.size() / 2, drawn.data());
    std::copy_n(digits.begin(), made.size(), made.begin());
    return made;
}

packet stun_classic_request(const stun_transaction& transaction, stun_change change) {
    const bool changes = change != stun_change::nothing;
    std::vector<uint8_t> message;
    byte_writer out(message);
    out.u16(classic_request)
        .u16(changes ? attr_header_length + change_length : 0)
        .bytes(transaction);
    if (changes)
        out.u16(attr_change_request).u16(change_length).u32(static_cast<uint32_t>(change));
    return packet(message);
}

packet stun_classic_request() {
    return stun_classic_request(stun_classic_transaction(), stun_change::nothing);
}

std::optional<stun_classic_response> stun_read_classic_response(const packet& message) {
    const std::string bytes = message.str();
    byte_reader in(bytes);
    stun_classic_response response;
    uint16_t type = 0, length = 0;
    if (!(in.u16(type) && in.u16(length) && in.copy(response.transaction)) ||
        type != classic_response)
        return {};
    for (stun_address_attribute attribute; read_address_attribute(in, attribute);)
        response.attributes.push_back(attribute);
    return response;
}

stun_mapping stun_read_mapped_address(const packet& message) {
    if (const auto response = stun_read_classic_response(message))
        for (const stun_address_attribute& attribute : response->attributes)
            if (attribute.type == stun_address_attribute::mapped_address)
                return {.address = attribute.address, .port = attribute.port};
    return {};
}

} // namespace tarv_os
