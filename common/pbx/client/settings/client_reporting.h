// The user's access to the reporting application, which lists the calls of the company.
#pragma once

namespace tarv_os {

class pbx_client_session;

void report_reporting(pbx_client_session& session); // at login, if configured

} // namespace tarv_os
