// The store of configuration variables, which survive a restart of the device.
#pragma once

#include "common/lib/bytes.h"
#include "common/os/event.h"

#include <optional>

namespace tarv_os {

struct vars_record {
    uint16_t flags = 0;
    text name; // the variable's name; in a listing, its full key
    octets value;

    // The value as text, up to its first zero byte.
    std::string_view str() const { return text_in(value); }
};

// Notifies a watcher that a variable has changed.
struct vars_notify {
    static constexpr event_type type{0x2200, "DYN-CONFIG"};
    context_t context = 0;             // chosen by the watcher
    std::optional<vars_record> record; // none if the variable was deleted
};

enum class vars_type : uint16_t { plain = 0, text = 1, binary = 2, password = 5, key = 7 };

// A variable's key is the name of a module instance, its own name, and an index or -1.
class vars_api {
public:
    virtual bool create(const char* module, const char* name, int index, byte_view value,
                        vars_type type) = 0; // replaces an existing variable
    bool create_text(const char* module, const char* name, int index, const std::string& value,
                     vars_type type = vars_type::text) { // stored with a terminating zero
        return create(module, name, index, {value.c_str(), value.size() + 1}, type);
    }
    virtual void remove(const char* module, const char* name, int index = -1) = 0;
    virtual std::optional<vars_record> read(const char* module, const char* name,
                                            int index = -1) = 0;

    // Return the record after (right) or before (left) a key, in the order of full keys across all
    // modules.
    virtual std::optional<vars_record> read_next_right(const char* module, const char* name,
                                                       int index = -1) = 0;
    virtual std::optional<vars_record> read_next_left(const char* module, const char* name,
                                                      int index = -1) = 0;

    // Notifies the serial of each later change with vars_notify. deliver() sends it the current
    // value again.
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
