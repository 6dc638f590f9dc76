// The files that the web server offers in scripts.
#include "common/protocol/http/httpfile.h"

namespace tarv_os {

static const httpfile static_web_file("static.txt", httpfile_type::static_file, 0, "Content");
static const httpfile websocket_web_file("websocket.xml", httpfile_type::websocket, 0);

} // namespace tarv_os
