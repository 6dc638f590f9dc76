// The master's link to its mirror, a master of the same rank. Only one of the two acts at a time.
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

    // Takes arguments 5 and 6 of the master's first command line: the directory's server and
    // client.
    void connect(const char* directory_server, const char* directory);
    void update();       // call when the radios' gatekeeper was created or renamed
    void renew_access(); // call after a change of the system's password
    void activate();     // for an administrator; works even before the mirror runs
    void release();      // call when the master isn't configured as a mirror
    bool exists() const { return mirror_ != nullptr; }

    void send(const dect_message& message); // sends the message to the other mirror
    ip_addr peer() const;                   // unspecified while there is no connection
    text peer_name() const;                 // name of the mirror registered at this master
    void write_xml(xml_io& xml, xml_io::index info) const;
    std::string standbys_document() const;
    void closed(serial* object); // call when the object has sent SERIAL_CLOSE

private:
    master_context& master_;
    std::unique_ptr<dectmaster_mirror> mirror_;
    serial_ref directory_server_;
    serial_ptr<ldapapi> directory_;
};

} // namespace tarv_os
