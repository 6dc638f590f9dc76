// The body "application/reginfo+xml" of the event package "reg" (RFC 3680).
#pragma once

#include "common/lib/str.h"
#include "common/os/memory.h"

namespace tarv_os {

enum class reginfo_state : uint32_t { init, active, terminated, none };

// The first registration of a document.
struct reginfo {
    bool decode(str::view body); // returns false if the document has no registration

    reginfo_state state = reginfo_state::none;
    text id;
    text aor;
};

struct reginfo_document {
    reginfo_state state = reginfo_state::init;
    uint32_t version = 0;
    uint32_t id = 0; // id of the registration
    text aor;        // the address of record, with or without angle brackets
    text contact;    // the Contact; only written if the state is active
};

// Returns an empty text if the body would be too long.
std::string reginfo_encode(const reginfo_document& document);

} // namespace tarv_os
