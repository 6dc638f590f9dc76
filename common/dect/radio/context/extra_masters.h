// Additional masters at which a radio registers: the option "/add", and its rows in the form.
//
//     /add 192.0.2.1,192.0.2.2,BUILDING-2,secret:2001:db8::1,,BUILDING-3,secret
#pragma once

#include "common/lib/command_line.h"
#include "common/lib/ip_addr.h"
#include "common/os/config_writer.h"

#include <string>
#include <vector>

namespace tarv_os {

struct extra_master {
    ip_addr addr;
    ip_addr alternate;
    std::string name; // the gatekeeper identifier
    std::string password;

    friend bool operator==(const extra_master&, const extra_master&) = default;
};

class extra_masters {
public:
    const std::vector<extra_master>& all() const { return masters_; }

    // Call begin() and end() around the parsing of a command line, which may lack the option.
    void begin() { read_.clear(); }
    void read(std::string_view value);
    bool end(); // true if the masters have changed

    // form_field() handles a field of the form, in which each row ends with "/add". Returns false
    // for a field of another option.
    void begin_form();
    bool form_field(arguments group, std::string& line);

private:
    void finish_row(std::string& line);

    std::vector<extra_master> masters_;
    std::vector<extra_master> read_;
    extra_master row_;
    bool first_row_ = true;
};

} // namespace tarv_os
