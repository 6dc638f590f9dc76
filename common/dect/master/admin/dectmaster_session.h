// Session of a client that has logged in to the master. Web pages query the module itself instead.
#pragma once

#include "common/os/modular.h"

namespace tarv_os {

class dectmaster_session final : public modular_session {
public:
    MEM_CLASS(dectmaster_session, "dectmaster_session")
    packet cmd(packet request) override;
};

} // namespace tarv_os
