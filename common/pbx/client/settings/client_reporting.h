// The user's access to the reporting application, which lists the calls of the company.
#pragma once

namespace tarv_os {

class pbx_client_session;

// Called at login. Does nothing unless a reporting application is configured.
void report_reporting(pbx_client_session& session);

} // namespace tarv_os
