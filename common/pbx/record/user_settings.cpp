#include "common/pbx/record/user_settings.h"

#include "common/lib/document/record_io.h"

namespace tarv_os {

static bool is_written(user_settings::form as, bool is_number, bool is_off) {
    switch (as) {
    case user_settings::form::directory_switches:
        return !is_number;
    case user_settings::form::directory_numbers:
        return is_number;
    case user_settings::form::exported:
        return true;
    case user_settings::form::stored:
        return !(is_number && is_off);
    case user_settings::form::effective:
        return !is_off;
    }
    return false;
}

void user_settings::inherit(const user_settings& from) {
    for_each([&](const char*, auto member, const auto&) {
        if (!(this->*member))
            this->*member = from.*member;
    });
}

void user_settings::change(const user_settings& wanted, const user_settings& inherited) {
    for_each([&](const char*, auto member, const auto& off) {
        if (wanted.*member)
            this->*member = wanted.*member;
        if (this->*member == (inherited.*member).value_or(off))
            (this->*member).reset();
    });
}

bool user_settings::layout(record_io& io, form as) {
    const auto number_text = [](const std::optional<uint32_t>& number) {
        return number ? text(std::to_string(*number)) : text();
    };
    for_each([&]<class Value>(const char* name, auto member, const Value& off) {
        std::optional<Value>& setting = this->*member;
        constexpr bool is_number = std::is_same_v<Value, uint32_t>;
        if (!is_written(as, is_number, !io.reading() && setting == off))
            return;
        if constexpr (is_number)
            io.converted(name, setting, number_text, str::to_decimal);
        else
            io.given(name, setting);
    });
    return true;
}

void user_settings::write_xml(xml_body_node element, form as) const {
    record_io io(element);
    user_settings(*this).layout(io, as);
}

} // namespace tarv_os
