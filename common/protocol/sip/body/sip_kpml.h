// The bodies "application/kpml-request+xml" and "application/kpml-response+xml" (RFC 4730).
#pragma once

#include "common/lib/packet.h"
#include "common/os/memory.h"

#include <vector>

namespace tarv_os {

struct kpml_request {
    struct regex {
        text tag;
        text pattern;
    };
    static constexpr size_t max_regexes = 5; // further patterns are ignored

    void decode(const packet& body); // keeps the default values if the body has no digit pattern

    uint32_t inter_digit_timer = 4000; // in milliseconds
    uint32_t critical_digit_timer = 1000;
    uint32_t extra_digit_timer = 500;
    text persist;
    std::vector<regex> regexes;
};

constexpr uint32_t kpml_success = 200;

// Creates a response. Digits and tag may be empty. Returns an empty text if the response would be
// too long.
std::string kpml_response_encode(uint32_t code, const text& digits, const text& tag);

} // namespace tarv_os
