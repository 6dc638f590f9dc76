// Further PBXs, which administrators add to a PBX while it runs. That of the id "north" is the
// module instance "PBX0-north", and its options are the variable "PBX0/PBX0-north".
#pragma once

#include "common/lib/packet.h"

namespace tarv_os {

class pbx_api;
class serial;
struct module_event_config;

void start_dynamic_pbxs(pbx_api& parent);
void trace_dynamic_pbxs(pbx_api& parent); // as that one is traced now

// Null, or what is wrong with the id.
const char* add_dynamic_pbx(pbx_api& parent, std::string_view id, std::string_view system_name);
void delete_dynamic_pbx(pbx_api& parent, std::string_view id); // with all that it has stored
void xml_dynamic_pbxs(packet& out, pbx_api& parent);           // a <dyn> for each

// A line of such a PBX for its options; `admin` is its administration.
void store_dynamic_options(pbx_api& own, serial& admin, serial* sender,
                           const module_event_config& e);

} // namespace tarv_os
