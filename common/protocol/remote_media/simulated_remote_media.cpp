#include "common/protocol/remote_media/simulated_remote_media.h"

namespace tarv_os {

simulated_remote_media_session::simulated_remote_media_session(const serial& module, text id,
                                                               coder_entry offered)
    : remote_media_entry(module, "SIMULATED_REMOTE_MEDIA_SESSION", std::move(id)) {
    constexpr uint16_t first_port = 50000;
    for (offered.number = 0; offered.number < local_.size(); ++offered.number) {
        offered.port = first_port + offered.number;
        local_[offered.number] = channels{.coders = {offered}}.encode();
    }
}

void simulated_remote_media_session::serial_event(serial* sender, event& e) {
    if (e.is<remote_media_event_channel>()) {
        send_bound(remote_media_event_channel_result{.default_active = true, .channels = local_});
    } else if (auto* connect = e.as<remote_media_event_connect>()) {
        set_remote(connect->codec, std::move(connect->channels));
        send_bound(remote_media_event_connect_result{});
    } else if (const auto* disconnect = e.as<remote_media_event_disconnect>()) {
        set_remote(disconnect->codec, {});
        send(*sender, remote_media_event_disconnect_result{});
    } else if (e.is<remote_media_event_delete>()) {
        remote_ = {};
        send_bound(remote_media_event_delete_result{});
    } else if (e.is<remote_media_event_close_session>()) {
        remote_ = {};
        send_bound(remote_media_event_close_session_result{});
    }
}

void simulated_remote_media_session::set_remote(int32_t codec, packet channels) {
    if (static_cast<size_t>(codec) < remote_.size())
        remote_[codec] = std::move(channels);
}

static void add_side(xml_io& info, xml_io::index channel, const char* name, const packet& media) {
    if (!media)
        return;
    const std::vector<coder_entry> coders = channels::decode(media).coders;
    const coder_entry first = coders.empty() ? coder_entry{} : coders.front();
    const xml_io::index side = info.add_tag(channel, name);
    info.add_attrib_unsigned(side, "coder", first.coder);
    info.add_attrib_printf(side, "addr", "%a", first.addr);
    info.add_attrib_unsigned(side, "port", first.port);
    info.add_attrib_unsigned(side, "pt", first.pt);
}

void simulated_remote_media_session::xml_info(xml_io& info, xml_io::index simulation) const {
    const xml_io::index session = info.add_tag(simulation, "session");
    info.add_attrib(session, "id", id);
    for (size_t codec = 0; codec < local_.size(); ++codec) {
        const xml_io::index channel = info.add_tag(session, "channel");
        info.add_attrib_unsigned(channel, "number", codec);
        add_side(info, channel, "local", local_[codec]);
        add_side(info, channel, "remote", remote_[codec]);
    }
}

} // namespace tarv_os
