// An argument of a client that is a command line of its own, as the lists of grants and diversions
// are.
#pragma once

#include <string>
#include <vector>

namespace tarv_os {

struct client_option {
    std::string name; // empty for a word that stands before any option
    std::string value;

    bool is_on() const { return value == "true"; }
};

// "/name Sales%20Team /grp true"
std::vector<client_option> read_client_options(std::string line);

} // namespace tarv_os
