// A client's displays of special objects, and its lookups of parties.
#pragma once

#include "common/pbx/client/calls/client_ep_request.h"
#include "common/pbx/client/calls/client_gui.h"

#include <map>

namespace tarv_os {

class pbx_client_endpoints {
public:
    explicit pbx_client_endpoints(pbx_client_session& session) : session_(session) {}

    void open_gui(const sig_party& target);
    pbx_client_gui_session* find_gui(uint32_t id) const; // null if not found
    void close_gui(uint32_t id) { guis_.erase(id); }

    void look_up(std::string number, std::string name); // replaces an earlier lookup
    void end_request();                                 // may be called from within the lookup

private:
    pbx_client_session& session_;
    uint32_t next_gui_ = 0;
    std::unique_ptr<pbx_client_ep_request> request_;
    std::map<uint32_t, std::unique_ptr<pbx_client_gui_session>> guis_;
};

} // namespace tarv_os
