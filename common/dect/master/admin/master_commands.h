// Administration commands that show and manage radios, calls and endpoints. The master itself
// handles the commands of the configuration page.
#pragma once

#include "common/dect/master/form/kerberos_join.h"
#include "common/lib/packet.h"

namespace tarv_os {

class xml_io;
struct master_context;

class master_commands {
public:
    explicit master_commands(master_context& master) : master_(master) {}

    packet run(arguments words); // "?\r\n" for an unknown command

private:
    // ---- master_commands.cpp
    packet endpoints(arguments words);
    packet xml_calls(arguments words);
    packet submit_call(arguments words);
    packet unregister(arguments words);
    packet trace_filter(arguments words);
    packet broadcast_registrations(arguments words);

    // ---- radio_commands.cpp
    packet show_add_popup(arguments words);
    packet xml_radios(arguments words);
    void add_radio(arguments words);
    void remove_radio(arguments words);
    std::string proposed_id(const char* radio) const;

    master_context& master_;
    kerberos_join join_;
};

} // namespace tarv_os
