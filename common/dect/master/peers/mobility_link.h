// The registration at a mobility master, which knows the handsets of several masters.
#pragma once

#include "common/dect/protocol/dect_message.h"
#include "common/lib/document/xml.h"
#include "common/os/event.h"

#include <memory>

namespace tarv_os {

class dectendpoint;
class dectmaster_mmreg;
struct master_context;

class mobility_link {
public:
    explicit mobility_link(master_context& master);
    ~mobility_link();

    void load_password();                         // call at the first update
    void set_password(std::string_view password); // also stores it and registers again
    bool has_password() const { return !password_.empty(); }

    void rebuild(); // call after a change of the settings, which may also end the registration
    void start();   // call when the master starts acting
    void unregister();
    bool exists() const { return registration_ != nullptr; }
    bool is_up() const; // messages are dropped while the registration is down

    // ---- Messages to the mobility master
    void send_identity();    // our name, key and alternate address
    void send_options();     // the settings for PARI and early encryption
    void send_device_info(); // our device name, version and standbys
    void handset_added(const dectendpoint& handset);
    void handset_removed(const dectendpoint& handset);
    void users_complete();
    void send(dect_message message); // sends any other message

    // State of the registration, for the form.
    void write_xml(xml_io& xml, xml_io::index info) const;
    void closed(serial* object); // call when the object has sent SERIAL_CLOSE

private:
    master_context& master_;
    std::string password_;
    std::unique_ptr<dectmaster_mmreg> registration_;
    std::vector<std::unique_ptr<dectmaster_mmreg>> closing_; // earlier registrations
};

} // namespace tarv_os
