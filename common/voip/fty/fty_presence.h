// Information between users: waiting messages (H.450.7), names (H.450.8), presence, instant
// messages, monitoring and subscriptions.
#pragma once

#include "common/lib/packet.h"
#include "common/os/event.h"
#include "common/voip/fty/fty_party.h"

#include <vector>

namespace tarv_os {

struct fty_event_mwi_activate {
    static constexpr event_type type{0xf2c, "FTY_MWI_ACTIVATE"};
    sig_party served_user;
    sig_party message_centre;
    sig_party originating;
    text time_stamp;
    uint16_t basic_service = 0;
    uint16_t number = 0;
    uint16_t priority = 0;
    void trace(trace_text& out) const;
};

struct fty_event_mwi_activate_result {
    static constexpr event_type type{0xf2d, "FTY_MWI_ACTIVATE_RESULT"};
    uint16_t error = 0;
};

// Whether the message centre must call the served user back.
namespace mwi_callback {
enum : uint32_t { unspecified, wanted, not_wanted };
}

struct fty_event_mwi_deactivate {
    static constexpr event_type type{0xf2e, "FTY_MWI_DEACTIVATE"};
    sig_party served_user;
    sig_party message_centre;
    uint16_t basic_service = 0;
    uint32_t callback_request = mwi_callback::unspecified;
};

struct fty_event_mwi_deactivate_result {
    static constexpr event_type type{0xf2f, "FTY_MWI_DEACTIVATE_RESULT"};
    uint16_t error = 0;
};

struct fty_event_mwi_interrogate {
    static constexpr event_type type{0xf30, "FTY_MWI_INTERROGATE"};
    sig_party served_user;
    sig_party message_centre;
    uint16_t basic_service = 0;
    uint32_t callback_request = mwi_callback::unspecified;
};

struct fty_event_mwi_interrogate_result {
    static constexpr event_type type{0xf31, "FTY_MWI_INTERROGATE_RESULT"};
    std::vector<fty_event_mwi_activate> messages;
    uint16_t error = 0;
};

// The party that the name belongs to.
namespace name_kind {
enum : uint32_t { calling, alerting, connected, busy };
}

struct fty_event_name_identification {
    static constexpr event_type type{0xf32, "FTY_NAME_IDENTIFICATION"};
    uint32_t kind = name_kind::calling;
    uint32_t value = 1;
    text name;
    ucs2_text name_ucs2;
    bool restricted = false;
};

struct fty_event_presence_publish {
    static constexpr event_type type{0xf43, "FTY_PRESENCE_PUBLISH"};
    uint32_t status = 0;
    uint32_t activity = 0;
    text note;
    text contact;
};

struct fty_event_presence_subscribe {
    static constexpr event_type type{0xf44, "FTY_PRESENCE_SUBSCRIBE"};
    bool eventlist = false;
    bool off = false;
    void trace(trace_text& out) const;
};

struct fty_event_presence_notify {
    static constexpr event_type type{0xf45, "FTY_PRESENCE_NOTIFY"};
    uint32_t status = 0;
    uint32_t activity = 0;
    text note;
    text contact;
    sig_party party;
    bool dnd = false;
    bool more = false;
    void trace(trace_text& out) const;
};

struct fty_event_dialog_info_subscribe {
    static constexpr event_type type{0xf46, "FTY_DIALOG_INFO_SUBSCRIBE"};
    bool sip = false;
    bool off = false;
};

struct fty_event_im_setup {
    static constexpr event_type type{0xf47, "FTY_IM_SETUP"};
};

struct fty_event_im_message {
    static constexpr event_type type{0xf48, "FTY_IM_MESSAGE"};
    text sender;
    text subject;
    text participants;
    text message;
    bool typing = false;
    uint16_t kind = 0;
    bool more = false;
    void trace(trace_text& out) const;
};

struct fty_event_monitor_allow {
    static constexpr event_type type{0xf49, "FTY_MONITOR_ALLOW"};
    uint32_t flags = 0;
    void trace(trace_text& out) const;
};

struct fty_event_monitor_group {
    static constexpr event_type type{0xf4a, "FTY_MONITOR_GROUP"};
    text group;
};

struct fty_event_subscribe {
    static constexpr event_type type{0xf75};
    text package;
};

struct fty_event_notify {
    static constexpr event_type type{0xf76, "FTY_NOTIFY"};
    text package;
    packet body;
};

} // namespace tarv_os
