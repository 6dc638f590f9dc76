// An endpoint's description of itself in RAS and in call signalling.
#pragma once

#include "common/protocol/h323/h323_vendor.h"

#include <string>
#include <vector>

namespace tarv_os {

struct vendor_description {
    // Describes this device. Without `product`, the text consists of the product's and the device's
    // name, and of the versions that the last update has stored.
    static vendor_description own(const char* product);

    h221_identity maker;
    std::string product;
    std::string version;

    friend bool operator==(const vendor_description&, const vendor_description&) = default;
};

struct endpoint_description {
    bool gateway = false; // true: gateway; false: terminal
    vendor_description vendor;
    std::vector<std::string> prefixes; // prefixes of the numbers that a gateway serves

    friend bool operator==(const endpoint_description&, const endpoint_description&) = default;
};

} // namespace tarv_os
