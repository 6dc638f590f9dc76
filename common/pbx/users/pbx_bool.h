// Switches that filters, diversions, forks and wake-up calls depend on.
#pragma once

#include "common/pbx/named_table.h"

namespace tarv_os {

enum class bool_reason : uint8_t { undefined, manual, automatic };

// The interface of a boolean object.
class pbx_bool_api {
public:
    virtual bool value() const = 0;
    virtual bool_reason reason() const = 0;

protected:
    ~pbx_bool_api() = default;
};

// The value of the boolean object with that name; false while there is none.
class pbx_bool {
public:
    explicit pbx_bool(std::string name) : name_(std::move(name)) {}

    const std::string& name() const { return name_; }
    // The object calls this with null before it ends.
    void define(const pbx_bool_api* object) { object_ = object; }
    bool value() const { return object_ && object_->value(); }
    bool_reason reason() const { return object_ ? object_->reason() : bool_reason::undefined; }

private:
    const std::string name_;
    const pbx_bool_api* object_ = nullptr;
};

inline bool bool_value(const named_table<pbx_bool>& booleans, std::string_view name) {
    const pbx_bool* found = booleans.find(name);
    return found && found->value();
}

} // namespace tarv_os
