// The configuration of a boolean object, and the state that follows from it.
#pragma once

#include "common/lib/command_line.h"
#include "common/pbx/objects/time_map.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

// The numbers stored in the attribute "bool-man". Any other number means manual_false.
enum class bool_mode : uint16_t { automatic, manual_true, manual_false };

struct bool_config {
    static constexpr size_t max_time_map = 32;

    bool_mode mode = bool_mode::automatic;
    text true_time; // URLs of the announcements, one for each mode
    text true_man;
    text false_time;
    text false_man;
    endpoint_addr ext_announce; // source of the announcements; empty: the PBX's own source
    std::vector<time_map_entry> time_map;

    bool is_manual() const { return mode != bool_mode::automatic; }
    bool value() const; // the present state of the boolean object
    const text& announcement() const;
    // Without a time map there is no automatic mode: a request for it toggles between manual_true
    // and manual_false.
    bool_mode mode_for_request(bool_mode requested) const;

    void read_xml(const xml_io& xml, xml_io::index pseudo);
    void write_xml(xml_io& xml, xml_io::index pseudo) const;
    // Returns the number of time map entries, which may exceed max_time_map.
    static size_t options_to_xml(arguments options, xml_io& xml, xml_io::index pseudo);
};

} // namespace tarv_os
