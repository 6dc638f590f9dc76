// The n-fold of RFC 3961, section 5.1: a text stretched or shrunk to any number of bytes.
#pragma once

#include "common/lib/bytes.h"

#include <vector>

namespace tarv_os {

std::vector<uint8_t> nfold(byte_view text, size_t length);

} // namespace tarv_os
