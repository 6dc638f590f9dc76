#include "common/pbx/trunk/name_dialling.h"

#include "common/lib/str.h"
#include "common/pbx/trunk/trunk_config.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {

std::optional<sig_party> dial_name(const trunk_config& config, const user_table& users,
                                   const party_number& dialled, bool complete) {
    const std::string_view digits = dialled.digits();
    bool may_become_a_name = config.num_prefix.starts_with(digits);
    if (digits.starts_with(config.num_prefix)) {
        const std::string name =
            config.num_name + std::string(digits.substr(config.num_prefix.size()));
        if (users.find_user_by_h323(name))
            return sig_party{.name = ucs2_text::from_utf8(name)};
        const pbx_user* next = users.next_user_by_h323(name);
        may_become_a_name =
            next && str::equal_nocase(next->identity().h323().substr(0, name.size()), name);
    }
    if (may_become_a_name && !complete)
        return std::nullopt;
    return sig_party{.number = dialled};
}

party_number number_in_name(const trunk_config& config, const ucs2_text& name) {
    constexpr size_t max_digits = 30;
    constexpr uint8_t presentation_allowed[] = {0x00, 0x80};
    const std::string whole = name.utf8();
    if (config.num_name.empty() || !whole.starts_with(config.num_name))
        return {};
    std::string digits = whole.substr(config.num_name.size());
    std::erase_if(digits, [](char c) { return (c < '0' || c > '9') && c != '*' && c != '#'; });
    party_number number(presentation_allowed);
    number.append(config.num_prefix + digits.substr(0, max_digits));
    return number;
}

} // namespace tarv_os
