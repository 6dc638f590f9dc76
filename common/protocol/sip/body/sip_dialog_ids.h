// Inside the device a dialog is known by an id of 16 bytes. One table for the whole process keeps
// which SIP dialog an id was made for, so that the dialog has it from one NOTIFY to the next.
#pragma once

#include "common/voip/sig_event.h"

#include <string>
#include <string_view>

namespace tarv_os {

// What a NOTIFY tells of a dialog. An empty text is not known and matches any.
struct sip_dialog_name {
    std::string_view call_id;
    std::string_view local_tag;
    std::string_view remote_tag;
};

// Peers need not tell when a dialog ends: beyond this number the oldest is forgotten.
constexpr size_t max_dialog_ids = 10000;

// The id of the oldest dialog that matches, else a new one. A name without any text matches none.
call_identifier dialog_id_lookup(sip_dialog_name name);
void dialog_id_remove(const call_identifier& id);

// The value of a Replaces or Target-Dialog header; the id's digits when no dialog has it.
enum class early_only : bool { no, yes };
std::string dialog_id_reference(const call_identifier& id, early_only early);

} // namespace tarv_os
