// What an engine of DTLS and its parts tell in the trace.
#pragma once

#include "common/lib/format.h"

namespace tarv_os {

class dtls_trace {
public:
    dtls_trace(const char* name, uint16_t id, bool on) : name_(name), id_(id), on_(on) {}

    template <class... Values>
    void trace(format_for<Values...> format, const Values&... values) const {
        if (on_)
            print(format.text, pack_values(values...));
    }

private:
    void print(const char* format, format_values values) const;

    const text name_;
    const uint16_t id_;
    const bool on_;
};

} // namespace tarv_os
