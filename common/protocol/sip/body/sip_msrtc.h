// The "msrtc" bodies of unified-communications servers: batch subscriptions, the publication of
// call routing, provisioning and roaming.
#pragma once

#include "common/lib/packet.h"
#include "common/lib/str.h"
#include "common/os/memory.h"

#include <vector>

namespace tarv_os {

// A batch subscription, "application/msrtc-adrl-categorylist+xml".
class msrtc_adrl_categorylist_xml {
public:
    msrtc_adrl_categorylist_xml() = default; // creates an empty list
    explicit msrtc_adrl_categorylist_xml(str::view body);

    bool decode_failed() const { return decode_failed_; }
    // Counts from 0; returns an empty text after the last resource.
    text get_resource(size_t n) const;
    text get_category(size_t n) const;

    void add_resource(text uri) { resources_.push_back(std::move(uri)); }
    void add_category(text name) { categories_.push_back(std::move(name)); }
    packet encode() const;

private:
    bool decode_failed_ = false;
    std::vector<text> resources_;
    std::vector<text> categories_;
};

// Creates a rule that forwards calls for `uri` to `target` after `wait_seconds`.
packet msrtc_routing_publish(str::view uri, str::view target, uint32_t wait_seconds);
packet msrtc_provisioning_group_list(const text& subnet = {});
packet msrtc_roaming_self_list();

// The answers of the server are only written to the debug output.
namespace vnd_microsoft_roaming_self {
void decode_response(const packet& body);
}
namespace vnd_microsoft_roaming_provisioning_v2 {
void decode_response(const packet& body);
}

} // namespace tarv_os
