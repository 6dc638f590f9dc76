#include "common/pbx/client/calls/client_makecall.h"

#include "common/os/debug.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/pbx_registration.h"
#include "common/pbx/routing/call_router.h"
#include "common/pbx/users/pbx_user.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

pbx_connector_api* pbx_client_makecall::place(const pbx_registration& phone,
                                              const sig_party& target) {
    const pbx_user& user = phone.user();
    pbx_connector_api* leg =
        user.pbx().router().api_call(phone,
                                     {.cgpn = user.address().number,
                                      .cdpn = user.address().number,
                                      .source_email = user.address().h323,
                                      .dest_email = user.address().h323,
                                      .media = {.channel = any_channel}},
                                     facility_list(fty_event_tarvelonics_remote_control{}));
    if (leg)
        leg->intercepts().make<pbx_client_makecall>(target);
    return leg;
}

pbx_client_makecall::~pbx_client_makecall() {
    watch("_pbx_client_makecall");
}

} // namespace tarv_os
