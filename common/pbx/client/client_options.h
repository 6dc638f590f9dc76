// Reads arguments of a client's request that are command lines themselves, such as a list of grants
// or diversions.
#pragma once

#include <string>
#include <vector>

namespace tarv_os {

struct client_option {
    std::string name; // empty for a word before the first option
    std::string value;

    bool is_on() const { return value == "true"; }
};

// Reads a line such as "/name Sales%20Team /grp true".
std::vector<client_option> read_client_options(std::string line);

} // namespace tarv_os
