#include "common/media/media_channel.h"

#include "common/lib/format.h"
#include "common/os/module.h"

namespace tarv_os {

std::string media_user::media_owner_name() const {
    return lib_string("%s.%u(%s)", owner_.name(), owner_.level(),
                      owner_.owner() ? owner_.owner()->instance_name() : "");
}

void media_channel::media_connected() {
    connected_since_ = kernel::get_timestamp();
}

uint8_t channel_coder_to_media_coder(uint16_t coder) {
    switch (coder) {
    case coder::undefined:
        return media_type::none;
    case coder::g711a:
        return media_type::g711a;
    case coder::g711u:
        return media_type::g711u;
    case coder::g723_53:
    case coder::g723_63:
        return media_type::g723;
    case coder::g729:
    case coder::g729a:
    case coder::g729b:
    case coder::g729ab:
        return media_type::g729;
    case coder::g726_40:
    case coder::g726_32:
    case coder::g726_24:
    case coder::g726_16:
        return media_type::g726;
    case coder::t38tcp:
        return media_type::t38tcp;
    case coder::t38udp:
        return media_type::t38udp;
    case coder::g722:
        return media_type::g722;
    case coder::xparent:
        return media_type::transparent;
    default:
        return media_type::unknown;
    }
}

} // namespace tarv_os
