// Callers on a line reach objects without a number: behind a prefix they dial the digits with
// which the object's name ends.
#pragma once

#include "common/voip/party.h"

#include <optional>

namespace tarv_os {

class user_table;
struct trunk_config;

// Whom the digits mean: a name, or themselves. None while further digits may make a name of them.
std::optional<sig_party> dial_name(const trunk_config& config, const user_table& users,
                                   const party_number& dialled, bool complete);

// The way back: the number of who has such a name, and none for anybody else.
party_number number_in_name(const trunk_config& config, const ucs2_text& name);

} // namespace tarv_os
