// Data with which new radios join a Kerberos realm.
#pragma once

#include "common/lib/command_line.h"
#include "common/lib/document/xml.h"
#include "common/lib/ip_addr.h"

#include <array>
#include <string>

namespace tarv_os {

class kerberos_join {
public:
    void read(arguments words); // replaces the earlier data
    enum class password : uint8_t { shown, masked };
    std::string document(password how) const; // the element "join"

private:
    struct server {
        text realm;
        ip_addr address, secondary_address;
        int32_t port = 0, admin_port = 0, secondary_port = 0, secondary_admin_port = 0;

        void read(arguments words, const char* option_prefix);
        void write(xml_io& xml, xml_io::index join) const;
    };
    text realm_, default_realm_, host_, user_, password_; // each may be null
    bool disable_local_ = false, force_ = false, rc4_ = false;
    std::array<server, 2> servers_;
};

} // namespace tarv_os
