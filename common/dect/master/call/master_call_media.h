// Media addresses and statistics of the two sides of a master call.
#pragma once

#include "common/lib/document/xml_body.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

struct master_call_media {
    enum class side : uint8_t { radio, pbx };

    struct leg {
        ip_addr addr;
        uint16_t port = 0;
        sig_event_media_info::direction flow;
        const char* protocol = nullptr; // string literal, or null
        const char* mode = nullptr;

        void read_address(const packet& channels);
        void write_xml(xml_body_node parent) const;
    };
    leg radio, pbx;

    void record(side reporter, const sig_event_media_info& info);
};

} // namespace tarv_os
