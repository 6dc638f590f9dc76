// The sides of a TLS or DTLS connection. The client begins the handshake.
#pragma once

#include <cstdint>

namespace tarv_os {

enum class tls_role : uint8_t { none, server, client };

} // namespace tarv_os
