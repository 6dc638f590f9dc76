#include "common/media/webfax/fax_dsp.h"

#include "common/os/module.h"

namespace tarv_os {

fax_dsp::~fax_dsp() {
    release(audio_);
    release(modem_);
}

bool fax_dsp::open() {
    constexpr int audio_channel = 17, modem_channel = 18;
    audio_ = modman::create_channel(audio_channel, channel_, 0, "WEBFAX-DSP-CH-RTP", nullptr);
    modem_ = modman::create_channel(modem_channel, channel_, 0, "WEBFAX-DSP-CH-T38", nullptr);
    if (!audio_ || !modem_)
        return false;
    channel_ctrl* control = get_interface<channel_ctrl>(*modem_);
    raw_udptl_ = control && control->get_coders().flag;
    return true;
}

void fax_dsp::connect(const channel_event_connect& e) {
    if (!modem_)
        return;
    channel_.send(*audio_, channel_event_pcm_info{});
    if (!std::exchange(connected_, true))
        channel_.send(*modem_, channel_event_init{{.coder = coder::t38udp}});
    channel_.send(*modem_, e);
    channel_.send(*modem_, channel_event_pcm_info{});
}

void fax_dsp::disconnect() {
    raw_udptl_ = false;
    if (std::exchange(disconnected_, true))
        return;
    for (serial* each : {audio_, modem_})
        if (each)
            channel_.send(*each, channel_event_disconnect{});
}

void fax_dsp::release(const serial* which) {
    if (which)
        channel_.send(modman::manager(), serial_event_close{std::exchange(
                                             which == audio_ ? audio_ : modem_, nullptr)});
}

fax_message fax_dsp::to_modem(fax_message message) {
    if (raw_udptl_)
        message.data = udptl_encode(next_number_++, message, nullptr, channel_.trace);
    return message;
}

fax_messages fax_dsp::from_modem(fax_message message) const {
    if (!raw_udptl_)
        return {std::move(message)};
    return udptl_decode(message.data, channel_.trace).value_or(udptl_datagram{}).primary;
}

} // namespace tarv_os
