// Mapping between Q.931 causes and SIP response codes.
#pragma once

#include "common/lib/str.h"

#include <vector>

namespace tarv_os {

// Rows configured by an administrator, which replace rows of a built-in table.
class sip_cause_map {
public:
    struct row {
        uint16_t key = 0, value = 0;
    };

    // Eight hexadecimal digits per row: the value, then the key.
    static sip_cause_map from_hex(str::view digits);
    std::string to_hex() const;

    void add(row added); // ignored if it is all zeros, or if there are forty
    const std::vector<row>& rows() const { return rows_; }

private:
    std::vector<row> rows_;
};

// For the whole process.
extern sip_cause_map sip_q931_map; // from causes to codes
extern sip_cause_map sip_code_map; // from codes to causes

// These search the map first, then the built-in table.
unsigned sip_code_of_cause(uint8_t cause); // always one for which a response can be built
uint8_t sip_cause_of_code(unsigned code);  // 0 if there is none

} // namespace tarv_os
