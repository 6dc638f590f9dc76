// Mapping between Q.931 causes and SIP response codes.
#pragma once

#include "common/lib/str.h"

#include <vector>

namespace tarv_os {

// Rows configured by an administrator. They take precedence over the rows of the built-in tables.
class sip_cause_map {
public:
    struct row {
        uint16_t key = 0, value = 0;
    };

    // Reads rows of eight hexadecimal digits: four for the value, then four for the key.
    static sip_cause_map from_hex(str::view digits);
    std::string to_hex() const;

    void add(row added); // ignores a row of zeros, and rows after the fortieth
    const std::vector<row>& rows() const { return rows_; }

private:
    std::vector<row> rows_;
};

// Shared by all SIP modules.
extern sip_cause_map sip_q931_map; // maps Q.931 causes to response codes
extern sip_cause_map sip_code_map; // maps response codes to Q.931 causes

// These functions search the configured rows first, then the built-in table.
unsigned sip_code_of_cause(uint8_t cause); // always a code with a known reason phrase
uint8_t sip_cause_of_code(unsigned code);  // returns 0 if there is no cause for the code

} // namespace tarv_os
