// The codecs that phones list.
#pragma once

#include "common/voip/media/coder.h"
#include "test/stories/story.h"

namespace tarv_os {

// Gives each phone of a story its own list. All lists have G.711 A-law, since phones without a
// common codec can't talk.
class phone_codecs : chance {
public:
    // The lists don't change what else happens in the story.
    explicit phone_codecs(unsigned seed) : chance(seed + 100) {}

    static inline const std::vector<uint16_t> all{coder::g711a, coder::g722, coder::g711u,
                                                  coder::g729a};

    std::vector<uint16_t> next() { // the preferred codec comes first
        std::vector<uint16_t> codecs;
        for (uint16_t each : all)
            if (codecs.empty() || one_in(2))
                codecs.insert(codecs.begin() + static_cast<ptrdiff_t>(below(codecs.size() + 1)),
                              each);
        std::string names;
        for (uint16_t each : codecs)
            names += lib_string(" %s", coder_name(each));
        tell("  with" + names);
        return codecs;
    }
};

} // namespace tarv_os
