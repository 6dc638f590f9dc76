// The device identifies a dialog by an id of 16 bytes. One table for the whole process maps SIP
// dialogs to ids, so that a dialog keeps its id from one NOTIFY to the next.
#pragma once

#include "common/voip/sig_event.h"

#include <string>
#include <string_view>

namespace tarv_os {

// A dialog as described by a NOTIFY. An empty text is unknown, and matches any.
struct sip_dialog_name {
    std::string_view call_id;
    std::string_view local_tag;
    std::string_view remote_tag;
};

// Peers may not report the end of a dialog: beyond this number, the oldest one is forgotten.
constexpr size_t max_dialog_ids = 10000;

// The id of the oldest dialog that matches, else a new one. A name without any text matches none.
call_identifier dialog_id_lookup(sip_dialog_name name);
void dialog_id_remove(const call_identifier& id);

// The value of a Replaces or Target-Dialog header. If no dialog has the id: its digits.
enum class early_only : bool { no, yes };
std::string dialog_id_reference(const call_identifier& id, early_only early);

} // namespace tarv_os
