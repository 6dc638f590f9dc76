// Name of the account of modules that let everybody in and ask in the session who the user is. A
// login to it proves nothing, so the web server opens no page for it.
#pragma once

namespace tarv_os {

constexpr char open_account[] = "ANONYMOUS";

} // namespace tarv_os
