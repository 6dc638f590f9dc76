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

    void load_password();                         // at the first update
    void set_password(std::string_view password); // stores it and registers anew
    bool has_password() const { return !password_.empty(); }

    void rebuild(); // after a change of its settings; nothing when they don't allow one
    void start();   // the master acts from now on
    void unregister();
    bool exists() const { return registration_ != nullptr; }
    bool is_up() const; // messages reach it, others are dropped

    // ---- Messages to it
    void announce();  // the own name, key and other address
    void configure(); // PARI and early encryption
    void inform();    // the device, its version and its standbys
    void handset_added(const dectendpoint& handset);
    void handset_removed(const dectendpoint& handset);
    void users_complete();
    void send(dect_message message); // any other

    void write_xml(xml_io& xml, xml_io::index info) const; // its state, for the form
    void closed(serial* object);                           // has sent SERIAL_CLOSE

private:
    master_context& master_;
    std::string password_;
    std::unique_ptr<dectmaster_mmreg> registration_;
    std::vector<std::unique_ptr<dectmaster_mmreg>> closing_; // earlier ones
};

} // namespace tarv_os
