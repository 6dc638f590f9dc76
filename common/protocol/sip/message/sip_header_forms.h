// Forms shared by many headers: one number, one text, a value with parameters.
#pragma once

#include "common/protocol/sip/message/sip_message.h"
#include "common/protocol/sip/message/sip_text.h"

namespace tarv_os {

// Returns the n-th value of a header, cut to the length limit. Empty if there is none. The result
// points into the message.
inline std::string_view sip_read_header(const SIPMessage& message, sip_header row, size_t n = 0) {
    return message.header(row, n).substr(0, sip_header_limit);
}

// Base of header classes that belong to a single row.
template <sip_header Row>
struct sip_header_in : SIP_Generic_Parameter {
    static constexpr sip_header row = Row;
    sip_header get_header_index() const final { return Row; }
};

template <sip_header Row>
struct sip_number_header : sip_header_in<Row> {
    explicit sip_number_header(const SIPMessage& message)
        : value(sip_number_or_zero(message.header(Row))), present(message.has_header(Row)) {}
    explicit sip_number_header(uint32_t number) : value(number), present(true) {}

    std::string encode() const override { return std::to_string(value); }
    uint32_t value_or(uint32_t otherwise) const { return present ? value : otherwise; }

    uint32_t value = 0;
    bool present = false;
};

template <sip_header Row, size_t ReadLimit = sip_header_limit>
struct sip_text_header : sip_header_in<Row> {
    explicit sip_text_header(const SIPMessage& message, size_t n = 0)
        : text(message.header(Row, n).substr(0, ReadLimit)) {}
    explicit sip_text_header(str::view value) : text(value.substr(0, sip_header_limit)) {}

    std::string encode() const override { return text; }

    std::string text;
};

// Finds parameters by name, without regard to case. If a name occurs twice, the first value counts.
struct sip_parameter_list {
    struct parameter {
        std::string name;
        std::string value; // the value without quotes; empty for a flag
    };

    bool has_param(str::view name) const;
    // Returns an empty text if there is no such parameter.
    std::string get_param(str::view name) const;

    std::vector<parameter> parameters;

protected:
    // Reads up to `most` parameters of "head;name=value;...", and returns the head.
    std::string_view read_parameters(std::string_view text, size_t most);
};

} // namespace tarv_os
