// The master's link to its mirror, another master of the same rank of which one acts at a time.
#pragma once

#include "common/dect/protocol/dect_message.h"
#include "common/lib/document/xml.h"
#include "common/os/serial_ptr.h"
#include "common/protocol/ldap/ldap_api.h"

#include <memory>

namespace tarv_os {

class dectmaster_mirror;
struct master_context;

class mirror_link {
public:
    explicit mirror_link(master_context& master);
    ~mirror_link();

    // The words 5 and 6 of the master's first line: the directory's server and its client.
    void connect(const char* directory_server, const char* directory);
    void update();       // the radios' gatekeeper appeared or has a new name
    void renew_access(); // the system has a new password
    void activate();     // by hand; also before the mirror runs
    void release();      // the master is no mirror, or not any more
    bool exists() const { return mirror_ != nullptr; }

    void send(const dect_message& message); // to the other one
    ip_addr peer() const;                   // unspecified while there is no connection
    text peer_name() const;                 // of the one that is registered here, or none
    void write_xml(xml_io& xml, xml_io::index info) const;
    std::string standbys_document() const;
    void closed(serial* object); // has sent SERIAL_CLOSE

private:
    master_context& master_;
    std::unique_ptr<dectmaster_mirror> mirror_;
    serial_ref directory_server_;
    serial_ptr<ldapapi> directory_;
};

} // namespace tarv_os
