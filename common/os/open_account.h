// The account of modules that let everybody in and ask in the session who it is. A login to it has
// proved nothing, and the web server opens no page for it.
#pragma once

namespace tarv_os {

constexpr char open_account[] = "ANONYMOUS";

} // namespace tarv_os
