// Debug lines that an object writes only while its trace is on.
#pragma once

#include "common/os/debug.h"

namespace tarv_os {

// While on, trace("%u calls", count) writes a debug line. While off, nothing is formatted, but the
// arguments are still evaluated: if that is expensive, check `if (trace)` first.
class trace_switch {
public:
    trace_switch() = default;
    explicit trace_switch(bool on) : on_(on) {}
    trace_switch& operator=(bool on) {
        on_ = on;
        return *this;
    }
    operator bool() const { return on_; }

    template <class... Values>
    void operator()(format_for<Values...> format, const Values&... values) const {
        if (on_)
            debug::vprintf(format.text, pack_values(values...));
    }

private:
    bool on_ = false;
};

// A trace whose lines begin with a label, such as "ICE.7: ", and may have any length.
class labelled_trace {
public:
    template <class... Values>
    labelled_trace(bool on, format_for<Values...> label, const Values&... values)
        : label_(on ? lib_string(label, values...) : "") {}
    operator bool() const { return !label_.empty(); }

    template <class... Values>
    void operator()(format_for<Values...> format, const Values&... values) const {
        if (*this)
            debug::print(label_ + lib_vstring(format.text, pack_values(values...)));
    }

private:
    const std::string label_; // empty while it is off
};

} // namespace tarv_os
