// The password with which a radio registers at its masters, kept in a variable.
#pragma once

#include "common/lib/command_line.h"
#include "common/os/memory.h"

namespace tarv_os {

class master_password {
public:
    const text& value() const { return password_; } // none: not set
    void load();
    // The field "/master-pwd" of the form; true when it has changed the password.
    bool form_field(arguments group);

    static void store(std::string_view password); // only 15 characters count

private:
    text password_;
};

} // namespace tarv_os
