#include "common/pbx/client/calls/client_endpoints.h"

#include "common/os/debug.h"

namespace tarv_os {

void pbx_client_endpoints::open_gui(const sig_party& target) {
    const uint32_t id = next_gui_++;
    guis_[id] = std::make_unique<pbx_client_gui_session>(session_, id, target);
}

pbx_client_gui_session* pbx_client_endpoints::find_gui(uint32_t id) const {
    const auto found = guis_.find(id);
    return found == guis_.end() ? nullptr : found->second.get();
}

void pbx_client_endpoints::look_up(std::string number, std::string name) {
    if (request_)
        request_->abort();
    request_ =
        std::make_unique<pbx_client_ep_request>(session_, std::move(number), std::move(name));
    request_->start();
}

void pbx_client_endpoints::end_request() {
    retire(std::move(request_));
    watch("_pbx_client_ep_request"); // scripts see the end of a lookup before the client's answer
}

} // namespace tarv_os
