#include "common/dect/radio/context/master_password.h"

#include "common/dect/setting_options.h"
#include "common/lib/str.h"
#include "common/os/vars.h"

namespace tarv_os {

using password_field = std::array<char, 16>; // zero-terminated

void master_password::load() {
    if (const auto stored = the_vars ? the_vars->read("RADIO", "MASTERPWD") : std::nullopt)
        password_ = stored->str();
}

void master_password::store(std::string_view password) {
    password_field field{};
    password.copy(field.data(), field.size() - 1);
    if (the_vars)
        the_vars->create("RADIO", "MASTERPWD", -1, byte_view(field.data(), field.size()),
                         vars_type::password);
}

bool master_password::form_field(arguments group) {
    const bool given = group.size() > 1;
    if (given ? group[1] == hidden_password : !password_)
        return false;
    if (given) {
        password_ = str::url_decode(group[1]).substr(0, std::tuple_size_v<password_field> - 1);
        store(password_);
    } else {
        password_ = {};
        if (the_vars)
            the_vars->remove("RADIO", "MASTERPWD");
    }
    return true;
}

} // namespace tarv_os
