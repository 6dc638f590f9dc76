#include "common/pbx/forms/forms.h"

#include "common/os/modular.h"

namespace tarv_os {

forms2* forms_lookup(const modular& module, std::string_view name) {
    return dynamic_cast<forms2*>(module.find_entity(name));
}

forms_button& forms_page::create_button_with_symbol(uint32_t options, std::string_view title,
                                                    uint32_t symbol, forms_user& user) {
    constexpr uint8_t opaque = 100;
    forms_button& button = create_button(options, title, user);
    button.set_symbol(symbol, opaque);
    return button;
}

forms_button* forms_page::add_button(uint32_t options, std::string_view title, uint32_t symbol,
                                     std::vector<button_entry>* entries, forms_user& user) {
    if (!entries)
        return &create_button_with_symbol(options, title, symbol, user);
    entries->push_back({symbol, std::string(title)});
    return nullptr;
}

} // namespace tarv_os
