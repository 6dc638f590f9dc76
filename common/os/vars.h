// The store of configuration variables, which keeps them over a restart of the device.
#pragma once

#include "common/lib/bytes.h"
#include "common/os/event.h"

#include <optional>

namespace tarv_os {

struct vars_record {
    uint16_t flags = 0;
    text name; // of the variable; where records are listed, its whole key
    octets value;

    // As a text, which ends at a zero byte.
    std::string_view str() const { return text_in(value); }
};

// A variable that is watched has changed.
struct vars_notify {
    static constexpr event_type type{0x2200, "DYN-CONFIG"};
    context_t context = 0;             // what the watcher gave
    std::optional<vars_record> record; // none: it was deleted
};

enum class vars_type : uint16_t { plain = 0, text = 1, binary = 2, password = 5, key = 7 };

// Variables are known by the name of a module instance, their own name, and an index or -1.
class vars_api {
public:
    virtual bool create(const char* module, const char* name, int index, byte_view value,
                        vars_type type) = 0; // or replaces it
    bool create_text(const char* module, const char* name, int index, const std::string& value,
                     vars_type type = vars_type::text) { // stored with its closing zero
        return create(module, name, index, {value.c_str(), value.size() + 1}, type);
    }
    virtual void remove(const char* module, const char* name, int index = -1) = 0;
    virtual std::optional<vars_record> read(const char* module, const char* name,
                                            int index = -1) = 0;

    // The records before and behind a key in the order of whole keys, of any module.
    virtual std::optional<vars_record> read_next_right(const char* module, const char* name,
                                                       int index = -1) = 0;
    virtual std::optional<vars_record> read_next_left(const char* module, const char* name,
                                                      int index = -1) = 0;

    // The serial hears of every later change by vars_notify. deliver() tells it the value again.
    virtual void watch(const char* module, const char* name, int index, serial& watcher,
                       context_t context) = 0;
    virtual void deliver(const char* module, const char* name, int index, serial& watcher,
                         context_t context) = 0;
    virtual void publish(const char* module, const char* name, int index, byte_view value) = 0;

protected:
    ~vars_api() = default;
};

inline constinit vars_api* the_vars = nullptr; // null on a device without a store

} // namespace tarv_os
