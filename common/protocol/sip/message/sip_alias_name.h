// A name in an alias list is the bytes of its UCS-2 characters, as they lie in memory.
#pragma once

#include <cstring>
#include <string>
#include <string_view>

namespace tarv_os {

inline std::string sip_alias_value_of(std::u16string_view name) {
    return {reinterpret_cast<const char*>(name.data()), name.size() * sizeof(char16_t)};
}

inline std::u16string sip_alias_name_in(std::string_view value) {
    std::u16string name(value.size() / sizeof(char16_t), u'\0');
    std::memcpy(name.data(), value.data(), name.size() * sizeof(char16_t));
    return name;
}

} // namespace tarv_os
