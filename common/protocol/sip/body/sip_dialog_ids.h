// Maps SIP dialogs to ids of 16 bytes, which the call layer uses. There is one table for the whole
// process, so a dialog keeps its id from one NOTIFY to the next.
#pragma once

#include "common/voip/sig_event.h"

#include <string>
#include <string_view>

namespace tarv_os {

// A dialog as described in a NOTIFY. An empty text means "unknown", and matches every text.
struct sip_dialog_name {
    std::string_view call_id;
    std::string_view local_tag;
    std::string_view remote_tag;
};

// Upper limit for the table. Peers may not report the end of a dialog, so the oldest entries are
// removed.
constexpr size_t max_dialog_ids = 10000;

// Returns the id of the subscription's oldest dialog that matches, and adds the texts that were
// unknown: many servers report a call first without its tags. A new dialog gets the id that another
// subscription has for the same Call-ID, or a new id.
call_identifier dialog_id_lookup(context_t subscription, sip_dialog_name name);
// The other subscriptions keep the id until they, too, report the end of the dialog.
void dialog_id_remove(context_t subscription, const call_identifier& id);

enum class early_only : bool { no, yes };
// Returns the value of a Replaces or Target-Dialog header. If no dialog has the id, returns the
// digits of the id.
std::string dialog_id_reference(const call_identifier& id, early_only early);

} // namespace tarv_os
