#include "common/lib/str.h"

namespace tarv_os {

bool lib_match_prefix(const char* keyword, const char* text, const char** rest) {
    for (; *keyword; ++keyword, ++text) {
        const bool same_letter = *text >= 'A' && *text <= 'Z' && *text + 0x20 == *keyword;
        if (*keyword != *text && !same_letter)
            return false;
    }
    if (rest)
        *rest = text;
    return rest || !*text;
}

} // namespace tarv_os
