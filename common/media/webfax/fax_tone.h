// The calling tone of a fax: 1100 Hz for half a second, then three seconds of silence.
#pragma once

#include "common/lib/bytes.h"

namespace tarv_os {

class fax_tone {
public:
    explicit fax_tone(uint8_t media_type = 0);

    size_t fill(std::span<uint8_t> frame); // returns its size, or 0 if the codec isn't supported

private:
    struct phase {
        byte_view block; // the encoded audio, which is repeated
        size_t length = 0;
    };

    std::array<phase, 2> phases_;
    bool silent_ = false;
    size_t position_ = 0;
};

} // namespace tarv_os
