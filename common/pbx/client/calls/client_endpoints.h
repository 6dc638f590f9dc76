// What a client wants to see of others beside calls: the displays of special objects, and how
// somebody can be reached.
#pragma once

#include "common/pbx/client/calls/client_ep_request.h"
#include "common/pbx/client/calls/client_gui.h"

#include <map>

namespace tarv_os {

class pbx_client_endpoints {
public:
    explicit pbx_client_endpoints(pbx_client_session& session) : session_(session) {}

    void open_gui(const sig_party& target);
    pbx_client_gui_session* find_gui(uint32_t id) const; // null for none
    void close_gui(uint32_t id) { guis_.erase(id); }

    void ask(std::string number, std::string name); // in place of an earlier question
    void end_request();                             // also from within it

private:
    pbx_client_session& session_;
    uint32_t next_gui_ = 0;
    std::unique_ptr<pbx_client_ep_request> request_;
    std::map<uint32_t, std::unique_ptr<pbx_client_gui_session>> guis_;
};

} // namespace tarv_os
