// Account name of modules that accept every login and ask for the user's identity in the session. A
// login to this account proves nothing, so the web server opens no page for it.
#pragma once

namespace tarv_os {

constexpr char open_account[] = "ANONYMOUS";

} // namespace tarv_os
