// Further PBXs that administrators add at run time. The PBX with the id "north" is the module
// instance "PBX0-north"; the variable "PBX0/PBX0-north" holds its options.
#pragma once

#include "common/lib/packet.h"

namespace tarv_os {

class pbx_api;
class serial;
struct module_event_config;

void start_dynamic_pbxs(pbx_api& parent);
void trace_dynamic_pbxs(pbx_api& parent); // applies the parent's trace setting to its further PBXs

// Returns null, or an error text.
const char* add_dynamic_pbx(pbx_api& parent, std::string_view id, std::string_view system_name);
// Deletes the PBX and all data stored for it.
void delete_dynamic_pbx(pbx_api& parent, std::string_view id);
void xml_dynamic_pbxs(packet& out, pbx_api& parent); // one element <dyn> for each PBX

// Handles a configuration line for `own`, a PBX that was added at run time: changes its stored
// options or, for "activate", sends it the line that applies them. `admin` is the web
// administration of that PBX.
void configure_dynamic_pbx(pbx_api& own, serial& admin, serial* sender,
                           const module_event_config& e);

} // namespace tarv_os
