// Host names with characters outside ASCII (RFC 3490).
#pragma once

#include "common/lib/str.h"

namespace tarv_os {

// The ASCII form of a name, of at most `limit` characters. An ASCII name stays unchanged, whatever
// its length.
std::string dns_idna_encode(str::view name, size_t limit = 1023);

} // namespace tarv_os
