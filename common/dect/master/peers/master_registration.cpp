#include "common/dect/master/peers/master_registration.h"

#include "common/dect/master/context/master_context.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

void master_registration::start(const char* name, std::string_view role,
                                const dect_registration_target& at) {
    voip_provider* const provider = master_.neighbours.radios;
    if (exists() || !provider)
        return;
    signaling_config config =
        dect_registration(name, user_, at, dect_alias(role, dect_device_id()));
    config.context = context_;
    signaling_ = provider->create_voip_signaling(config);
    key_ = at.key;
    if (signaling_)
        user_.send(*signaling_, ras_event_start{});
}

void master_registration::update_key(const octets& key) {
    if (signaling_ && std::exchange(key_, key) != key)
        user_.send(*signaling_, ras_event_update_key{.key = bounded_octets<32>(byte_view(key))});
}

void master_registration::unregister() {
    if (signaling_)
        user_.send(*signaling_, ras_event_unregister{});
}

void master_registration::close() {
    signaling* const ended = signaling_.take();
    if (ended && master_.neighbours.radios)
        user_.send(*master_.neighbours.radios, serial_event_close{.closing = ended});
}

void master_registration::send(packet message) {
    if (signaling_)
        user_.send(*signaling_, ras_event_tarvelonics_data{.data = std::move(message)});
}

} // namespace tarv_os
