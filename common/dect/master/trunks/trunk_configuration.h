// The trunks to the PBX on the master's command line, where their descriptions are URL-encoded:
//     /trunks ADDR,LOCAL-PORT,GK-PORT,PRIMARY,DESCRIPTION,NUMBER:ADDR...
#pragma once

#include "common/lib/ip_addr.h"

#include <string>
#include <vector>

namespace tarv_os {

struct running_trunk;

struct trunk_line {
    ip_addr addr;
    uint16_t local_port = 0;
    uint16_t gk_port = 0;
    bool primary = false;
    std::string description;
    uint16_t number = 0; // under which its password is stored
    std::string password;
    const running_trunk* trunk = nullptr; // that serves it, once the trunk table has one
};

std::vector<trunk_line> read_trunk_lines(std::string_view option); // with numbers and passwords

// The first of every second number from `first` on that none of the lines has.
uint16_t free_trunk_number(const std::vector<trunk_line>& lines, uint16_t first);

// The passwords are kept in the store of variables; an empty one is none.
void store_trunk_password(uint16_t number, const std::string& password);

} // namespace tarv_os
