// Callers on a line can reach objects without a number: after a prefix they dial the digits with
// which the object's name ends.
#pragma once

#include "common/voip/party.h"

#include <optional>

namespace tarv_os {

class user_table;
struct trunk_config;

// The party that the digits mean: a name, or the dialled number itself. None while further digits
// may complete a name.
std::optional<sig_party> dial_name(const trunk_config& config, const user_table& users,
                                   const party_number& dialled, bool complete);

// The number that callers on the line would dial for an object's name. Empty if they can't reach
// the name.
party_number number_in_name(const trunk_config& config, const ucs2_text& name);

} // namespace tarv_os
