// A simulated session. It answers requests itself, so that its users can be tried out without a
// media server.
#pragma once

#include "common/lib/document/xml.h"
#include "common/protocol/remote_media/remote_media_session.h"

namespace tarv_os {

class simulated_remote_media_session final : public remote_media_entry {
public:
    MEM_CLASS(simulated_remote_media_session, "simulated_remote_media_session")

    // The session offers four codecs. Each is a copy of `offered` with its own number and port.
    simulated_remote_media_session(const serial& module, text id, coder_entry offered);

    void xml_info(xml_io& info, xml_io::index simulation) const;

private:
    void serial_event(serial* sender, event& e) override;
    void set_remote(int32_t codec, packet channels);

    std::array<packet, remote_media_codecs> local_, remote_;
};

} // namespace tarv_os
