// A client that has logged in to the master. There is nothing yet that it could ask as one.
#pragma once

#include "common/os/modular.h"

namespace tarv_os {

class dectmaster_session final : public modular_session {
public:
    MEM_CLASS(dectmaster_session, "dectmaster_session")
    packet cmd(packet request) override;
};

} // namespace tarv_os
