// Functions on byte strings: bounded copies, comparisons, character sets, escaping, and the texts of
// addresses and options.
#pragma once

namespace tarv_os {

// Whether the text begins with the lower-case keyword, in any case. With `rest` it gives what
// follows; without, the text must end there.
bool lib_match_prefix(const char* keyword, const char* text, const char** rest = nullptr);

} // namespace tarv_os
