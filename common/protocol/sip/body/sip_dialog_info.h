// The body "application/dialog-info+xml" (RFC 4235), with our own attributes for H.450 data.
#pragma once

#include "common/lib/str.h"
#include "common/voip/sig_event.h"

#include <optional>

namespace tarv_os {

enum class dialog_info_state : uint32_t { trying, proceeding, early, confirmed, terminated, none };

struct dialog_info_h450 { // negative numbers mean that the attribute is missing
    int32_t call_type = -1;
    int32_t call_state = -1;
    int32_t park_position = -1;
};

// The first dialog of a document. For a terminated dialog, `dialog_id` is valid only as long as
// this object.
struct dialog_info {
    explicit dialog_info(context_t subscription) : subscription_(subscription) {}
    dialog_info(const dialog_info&) = delete;
    dialog_info& operator=(const dialog_info&) = delete;
    ~dialog_info();

    bool decode(str::view body); // returns false if the document has no dialog

    bool full = false;
    bool is_only = true; // false if the document has other dialogs, too
    bool recipient = false;
    dialog_info_state state = dialog_info_state::none;
    call_identifier dialog_id{};
    text id;
    text call_id;
    text local_tag;
    text remote_tag;
    text local_identity;
    text local_display;
    text remote_identity;
    text remote_display;
    dialog_info_h450 h450;

private:
    const context_t subscription_;
};

struct dialog_info_document {
    uint32_t version = 0;
    text entity;
    uint32_t id = 0;
    bool recipient = false;
    dialog_info_state state = dialog_info_state::terminated;
    std::optional<call_identifier> dialog_id;
    text local_tag;
    text remote_tag;
    text local_identity;
    text remote_identity;
    dialog_info_h450 h450;
};

// Returns an empty text if the body would be too long.
std::string dialog_info_encode(const dialog_info_document& document);

} // namespace tarv_os
