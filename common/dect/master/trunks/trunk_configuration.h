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
    uint16_t number = 0; // key of the trunk's stored password
    std::string password;
    const running_trunk* trunk = nullptr; // the trunk that runs this line, if there is one
};

std::vector<trunk_line> read_trunk_lines(std::string_view option); // with numbers and passwords

// The lowest free number of first, first + 2, first + 4 and so on.
uint16_t free_trunk_number(const std::vector<trunk_line>& lines, uint16_t first);

// Keeps the password in a variable; an empty one removes it.
void store_trunk_password(uint16_t number, const std::string& password);

} // namespace tarv_os
