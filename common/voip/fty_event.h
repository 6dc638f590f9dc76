// The operations of the supplementary services. They travel in the facility lists of signalling
// events: each packet of sort key 4 holds one of them.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"
#include "common/os/event.h"
#include "common/voip/fty_party.h"
#include "common/voip/sig_event.h"

#include <optional>
#include <vector>

namespace tarv_os {

// ---- Call transfer and diversion (H.450.2, H.450.3)

struct fty_event_ct_identify {
    static constexpr event_type type{0xf00, "FTY_CT_IDENTIFY"};
};

struct fty_event_ct_identify_result {
    static constexpr event_type type{0xf01, "FTY_CT_IDENTIFY_RESULT"};
    uint32_t id = 0;
    party_number rerouting;
    ucs2_text name;
    ip_addr addr;
    uint16_t port = 0;
    void trace(trace_text& out) const;
};

struct fty_event_ct_initiate {
    static constexpr event_type type{0xf02, "FTY_CT_INITIATE"};
    uint32_t id = 0;
    party_number rerouting;
    ucs2_text name;
    ip_addr addr;
    uint16_t port = 0;
    void trace(trace_text& out) const;
};

struct fty_event_ct_initiate_result {
    static constexpr event_type type{0xf03, "FTY_CT_INITIATE_RESULT"};
    uint16_t error = 0;
    uint8_t cause = 0;
    void trace(trace_text& out) const;
};

struct fty_event_ct_setup {
    static constexpr event_type type{0xf04, "FTY_CT_SETUP"};
    uint32_t id = 0;
    party_number transferring;
    ucs2_text name;
    void trace(trace_text& out) const;
};

struct fty_event_ct_setup_result {
    static constexpr event_type type{0xf05, "FTY_CT_SETUP_RESULT"};
};

struct fty_event_ct_complete {
    static constexpr event_type type{0xf06, "FTY_CT_COMPLETE"};
    uint32_t end_designation = 0;
    fty_party redirection;
    ucs2_text redirection_info;
    uint32_t call_status = 0;
};

struct fty_event_diversion_activate {
    static constexpr event_type type{0xf07, "FTY_DIVERSION_ACTIVATE"};
    uint16_t procedure = 0;
    fty_party diverted_to;
    fty_party served;
    fty_party activating;
};

struct fty_event_diversion_activate_result {
    static constexpr event_type type{0xf08, "FTY_DIVERSION_ACTIVATE_RESULT"};
    uint16_t procedure = 0;
    uint16_t error = 0;
};

struct fty_event_diversion_deactivate {
    static constexpr event_type type{0xf09, "FTY_DIVERSION_DEACTIVATE"};
    uint16_t procedure = 0;
    fty_party served;
    fty_party deactivating;
};

struct fty_event_diversion_deactivate_result {
    static constexpr event_type type{0xf0a, "FTY_DIVERTION_DEACTIVATE_RESULT"};
    uint16_t procedure = 0;
    uint16_t error = 0;
};

struct fty_event_diversion_interrogate {
    static constexpr event_type type{0xf0b, "FTY_DIVERSION_INTERROGATE"};
    uint16_t procedure = 0;
    fty_party served;
    fty_party interrogating;
};

struct fty_event_diversion_interrogate_result {
    static constexpr event_type type{0xf0c, "FTY_DIVERTION_INTERROGATE_RESULT"};
    static constexpr size_t max_entries = 8;
    struct entry {
        uint16_t procedure = 0;
        bool remote_enabled = false;
        fty_party served;
        fty_party diverted_to;
    };
    uint16_t procedure = 0;
    uint16_t error = 0;
    std::vector<entry> entries; // at most max_entries
    void add_entry(entry added);
};

struct fty_event_diversion_checkrestriction {
    static constexpr event_type type{0xf0d, "FTY_DIVERSING_CHECKRESTRICTION"};
    fty_party served;
    fty_party diverted_to;
};

struct fty_event_diversion_checkrestriction_result {
    static constexpr event_type type{0xf0e, "FTY_DIVERSION_CHECKRESTRICTION_RESULT"};
    uint16_t error = 0;
};

struct fty_event_diversion_callreroute {
    static constexpr event_type type{0xf0f, "FTY_DIVERSION_CALLREROUTE"};
    fty_party last_rerouting;
    fty_party called;
    fty_party calling;
    fty_party original_called;
    ucs2_text redirecting_info;
    ucs2_text original_called_info;
    uint16_t reason = 0;
    uint32_t counter = 0;
    octets h225_element;
    uint16_t subscription_option = 0;
};

struct fty_event_diversion_callreroute_result {
    static constexpr event_type type{0xf10, "FTY_DIVERSION_CALLREROUTE_RESULT"};
    uint8_t error = 0;
    void trace(trace_text& out) const;
};

struct fty_event_diversion_calldeflection {
    static constexpr event_type type{0xf11, "FTY_DIVERSION_CALLDEFLECTION"};
    fty_party deflect_to;
    bool presentation_allowed = false;
};

struct fty_event_diversion_calldeflection_result {
    static constexpr event_type type{0xf12};
    uint8_t error = 0;
};

struct fty_event_diverting_leg1 {
    static constexpr event_type type{0xf13, "FTY_DIVERTING_LEG1"};
    uint16_t reason = 0;
    uint16_t subscription_option = 0;
    fty_party nominated;
    fty_party redirecting;
};

struct fty_event_diverting_leg2 {
    static constexpr event_type type{0xf14, "FTY_DIVERTING_LEG2"};
    uint16_t counter = 0;
    uint16_t reason = 0;
    uint16_t original_reason = 0;
    fty_party diverting;
    fty_party original_called;
    text redirecting_info;
    text original_called_info;
};

struct fty_event_diverting_leg3 {
    static constexpr event_type type{0xf15, "FTY_DIVERTING_LEG3"};
    bool presentation_allowed = false;
    fty_party redirection;
};

struct fty_event_diverting_leg4 {
    static constexpr event_type type{0xf16, "FTY_DIVERTING_LEG4"};
    uint16_t reason = 0;
    uint16_t subscription_option = 0;
    fty_party nominated;
    fty_party redirecting;
};

struct fty_event_diversion_override {
    static constexpr event_type type{0xf17, "FTY_DIVERSION_OVERRIDE"};
};

// ---- Hold, park and pickup, call waiting, message waiting

struct fty_event_hold_notify {
    static constexpr event_type type{0xf18, "FTY_HOLD_NOTIFY"};
};

struct fty_event_retrieve_notify {
    static constexpr event_type type{0xf19, "FTY_RETRIEVE_NOTIFY"};
};

struct fty_event_remote_hold {
    static constexpr event_type type{0xf1a, "FTY_REMOTE_HOLD"};
};

struct fty_event_remote_hold_result {
    static constexpr event_type type{0xf1b, "FTY_REMOTE_HOLD_RESULT"};
    uint16_t error = 0;
    void trace(trace_text& out) const;
};

struct fty_event_remote_retrieve {
    static constexpr event_type type{0xf1c, "FTY_REMOTE_RETRIEVE"};
};

struct fty_event_remote_retrieve_result {
    static constexpr event_type type{0xf1d, "FTY_REMOTE_RETRIEVE_RESULT"};
    uint16_t error = 0;
    void trace(trace_text& out) const;
};

struct fty_event_cp_park {
    static constexpr event_type type{0xf1e, "FTY_CP_PARK"};
    sig_party parking;
    sig_party parked;
    sig_party parked_to;
    uint32_t park_position = 0;
};

struct fty_event_cp_park_result {
    static constexpr event_type type{0xf1f, "FTY_CP_PARK_RESULT"};
    uint16_t error = 0;
    sig_party parked_to;
    uint32_t park_condition = 0;
    uint32_t park_position = 0;
};

struct fty_event_cp_setup {
    static constexpr event_type type{0xf20, "FTY_CP_SETUP"};
    sig_party parking;
    sig_party parked;
    sig_party parked_to;
    uint32_t park_position = 0;
};

struct fty_event_cp_setup_result {
    static constexpr event_type type{0xf21, "FTY_CP_SETUP_RESULT"};
    uint16_t error = 0;
    sig_party parked_to;
    uint32_t park_condition = 0;
    uint32_t park_position = 0;
};

struct fty_event_cp_group_indication_on {
    static constexpr event_type type{0xf22, "FTY_CP_GROUP_INDICATION_ON"};
    call_identifier call_id{};
    uint32_t call_type = 0;
    sig_party member;
    sig_party parked_calling;
    sig_party parked_to_alerting;
    sig_party parked_to_alerting_ext;
    uint32_t park_position = 0;
    bool inbound_call = false;
    uint32_t sig_call_state = 0;
    uint32_t duration = 0;
    text to_retrieve_name;
    text retrieve_name;
};

struct fty_event_cp_group_indication_off {
    static constexpr event_type type{0xf23, "FTY_CP_GROUP_INDICATION_OFF"};
    call_identifier call_id{};
    sig_party member;
    bool full = false;
};

struct fty_event_cp_pick_req {
    static constexpr event_type type{0xf24, "FTY_CP_PICK_REQ"};
    call_identifier call_id{};
    sig_party picking_up;
    sig_party party_to_retrieve;
    sig_party retrieve_address;
    uint32_t park_position = 0;
};

struct fty_event_cp_pick_req_result {
    static constexpr event_type type{0xf25, "FTY_CP_PICK_REQ_RESULT"};
    uint16_t error = 0;
    call_identifier call_id{};
};

struct fty_event_cp_pick_exe {
    static constexpr event_type type{0xf26, "FTY_CP_PICK_EXE"};
    call_identifier call_id{};
    sig_party picking_up;
    sig_party party_to_retrieve;
};

struct fty_event_cp_pick_exe_result {
    static constexpr event_type type{0xf27, "FTY_CP_PICK_EXE_RESULT"};
    uint16_t error = 0;
};

struct fty_event_cp_pick_direct {
    static constexpr event_type type{0xf28, "FTY_CP_PICK_DIRECT"};
    call_identifier call_id{};
};

struct fty_event_cp_park_notify {
    static constexpr event_type type{0xf29, "FTY_CP_PARK_NOTIFY"};
    sig_party party;
};

struct fty_event_cp_pick_notify {
    static constexpr event_type type{0xf2a, "FTY_CP_PICK_NOTIFY"};
    sig_party party;
};

struct fty_event_call_waiting {
    static constexpr event_type type{0xf2b, "FTY_CALL_WAITING"};
    uint8_t count = 0; // of further calls that wait
};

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

struct fty_event_mwi_deactivate {
    static constexpr event_type type{0xf2e, "FTY_MWI_DEACTIVATE"};
    sig_party served_user;
    sig_party message_centre;
    uint16_t basic_service = 0;
    uint32_t callback_request = 0;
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
    uint32_t callback_request = 0;
};

struct fty_event_mwi_interrogate_result {
    static constexpr event_type type{0xf31, "FTY_MWI_INTERROGATE_RESULT"};
    std::vector<fty_event_mwi_activate> messages;
    uint16_t error = 0;
};

// ---- Names, call completion, intrusion, presence, messages, monitoring, and the own services

struct fty_event_name_identification {
    static constexpr event_type type{0xf32, "FTY_NAME_IDENTIFICATION"};
    uint32_t kind = 0;
    uint32_t value = 1;
    text name;
    ucs2_text name_ucs2;
    bool restricted = false;
};

struct fty_event_cc_available {
    static constexpr event_type type{0xf33, "FTY_CC_AVAILABLE"};
};

struct fty_event_cc_request {
    static constexpr event_type type{0xf34, "FTY_CC_REQUEST"};
    bool no_reply = false; // completion on no reply, else on busy
    sig_party party_a;
    sig_party party_b;
    std::optional<call_identifier> call_id;
    bool retain_signalling = false;
};

struct fty_event_cc_request_result {
    static constexpr event_type type{0xf35, "FTY_CC_REQUEST_RESULT"};
    bool no_reply = false;
    uint16_t error = 0;
};

struct fty_event_cc_cancel {
    static constexpr event_type type{0xf36, "FTY_CC_CANCEL"};
    sig_party party_a;
    sig_party party_b;
    std::optional<call_identifier> call_id;
    bool short_form = false; // goes by the call identifier, not the parties
};

struct fty_event_cc_exec_possible {
    static constexpr event_type type{0xf37, "FTY_CC_EXEC_POSSIBLE"};
    sig_party party_a;
    sig_party party_b;
    std::optional<call_identifier> call_id;
    bool short_form = false; // goes by the call identifier, not the parties
};

struct fty_event_cc_ringout {
    static constexpr event_type type{0xf38, "FTY_CC_RINGOUT"};
    std::optional<call_identifier> call_id;
};

struct fty_event_cc_suspend {
    static constexpr event_type type{0xf39, "FTY_CC_SUSPEND"};
    std::optional<call_identifier> call_id;
};

struct fty_event_cc_resume {
    static constexpr event_type type{0xf3a, "FTY_CC_RESUME"};
    sig_party party_a;
    sig_party party_b;
    std::optional<call_identifier> call_id;
    bool short_form = false; // goes by the call identifier, not the parties
};

struct fty_event_co_request {
    static constexpr event_type type{0xf3b, "FTY_CO_REQUEST"};
};

struct fty_event_co_alerting {
    static constexpr event_type type{0xf3c, "FTY_CO_ALERTING"};
};

struct fty_event_co_cfb_override {
    static constexpr event_type type{0xf3d, "FTY_CO_CFB_OVERRIDE"};
};

struct fty_event_ci_request {
    static constexpr event_type type{0xf3e, "FTY_CI_REQUEST"};
    uint32_t kind = 0;
    uint8_t level = 0;
    call_identifier call_id{};
    void trace(trace_text& out) const;
};

struct fty_event_ci_result {
    static constexpr event_type type{0xf3f, "FTY_CI_RESULT"};
    uint32_t kind = 0;
    uint16_t error = 0;
    uint32_t value = 0;
    void trace(trace_text& out) const;
};

struct fty_event_ci_notify {
    static constexpr event_type type{0xf40, "FTY_CI_NOTIFY"};
    uint32_t status = 0;
    void trace(trace_text& out) const;
};

struct fty_event_ci_get_pl_request {
    static constexpr event_type type{0xf41, "FTY_CI_GET_PL_REQUEST"};
};

struct fty_event_ci_get_pl_result {
    static constexpr event_type type{0xf42, "FTY_CI_GET_PL_RESULT"};
    uint16_t error = 0;
    uint8_t level = 0;
    void trace(trace_text& out) const;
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

struct fty_event_mcid_request {
    static constexpr event_type type{0xf4b, "FTY_MCID_REQUEST"};
};

struct fty_event_mcid_result {
    static constexpr event_type type{0xf4c, "FTY_MCID_RESULT"};
    uint16_t error = 0;
    void trace(trace_text& out) const;
};

struct fty_event_forked {
    static constexpr event_type type{0xf4d, "FTY_FORKED"};
};

struct fty_event_cli_override {
    static constexpr event_type type{0xf4e, "FTY_CLI_OVERRIDE"};
};

namespace remote_control {
enum : uint16_t {
    connect = 0,
    multicast = 2,
    announce = 3,
    accept = 5,
    cc_on,
    cc_off,
    rec_on,
    rec_off,
    three_party_on,
    three_party_off,
    dtmf_digit,
    on_hold,
    keep_alive = 99,
};
}

struct fty_event_tarvelonics_remote_control {
    static constexpr event_type type{0xf4f, "FTY_TARVELONICS_REMOTE_CONTROL"};
    uint16_t control = 0;
    char digit = 0;
};

struct fty_event_tarvelonics_pbx_control {
    static constexpr event_type type{0xf50, "FTY_TARVELONICS_PBX_CONTROL"};
    uint16_t control = 0;
};

struct fty_event_tarvelonics_handover {
    static constexpr event_type type{0xf51, "FTY_TARVELONICS_HANDOVER"};
    octets context;
};

struct fty_event_tarvelonics_handover_result {
    static constexpr event_type type{0xf52, "FTY_TARVELONICS_HANDOVER_RESULT"};
    uint16_t error = 0;
    octets context;
    void trace(trace_text& out) const;
};

struct fty_event_tarvelonics_handover_complete {
    static constexpr event_type type{0xf53, "FTY_TARVELONICS_HANDOVER_COMPLETE"};
    octets context;
};

struct fty_event_tarvelonics_data {
    static constexpr event_type type{0xf54, "FTY_TARVELONICS_DATA"};
    packet data;
};

struct fty_event_tarvelonics_location {
    static constexpr event_type type{0xf55, "FTY_TARVELONICS_LOCATION"};
    bounded_text<16> location;
    void trace(trace_text& out) const;
};

struct fty_event_tarvelonics_message {
    static constexpr event_type type{0xf56, "FTY_TARVELONICS_MESSAGE"};
    sig_party from;
    sig_party to;
    uint16_t priority = 0;
    uint16_t kind = 0;
    packet data;
    void trace(trace_text& out) const;
};

struct fty_event_tarvelonics_waiting_call {
    static constexpr event_type type{0xf57, "FTY_TARVELONICS_WAITING_CALL"};
    uint32_t call_id = 0;
    uint32_t state = 0;
    sig_party party;
    ucs2_text name;
    bool has_signal = false;
    uint8_t signal = 0;
    void trace(trace_text& out) const;
};

// ---- Charging, QSIG call completion and transfer, path replacement, interception

struct fty_event_charge {
    static constexpr event_type type{0xf58};
    bool is_amount = false; // of money, else units
    uint16_t units = 0;
    uint32_t amount = 0;
    uint16_t multiplier = 0;
    text currency;
};

struct fty_event_q950_cc_callinforetain {
    static constexpr event_type type{0xf59, "FTY_Q950_CC_CALLINFORETAIN"};
    uint8_t linkage_id = 0;
};

struct fty_event_q950_cc_erase_calllinkageid {
    static constexpr event_type type{0xf5a, "FTY_Q950_CC_ERASE_CALLLINKAGEID"};
    uint8_t linkage_id = 0;
};

struct fty_event_q950_cc_status_request {
    static constexpr event_type type{0xf5b, "FTY_Q950_CC_STATUS_REQUEST"};
    uint32_t id = 0;
    uint32_t value = 0;
    octets block;
    uint8_t cc_reference = 0;
};

struct fty_event_q950_cc_status_request_result {
    static constexpr event_type type{0xf5c, "FTY_Q950_CC_STATUS_REQUEST_RESULT"};
    uint32_t id = 0;
    bool free = false;
};

struct fty_event_q950_cc_remoteuser_free {
    static constexpr event_type type{0xf5d, "FTY_Q950_CC_REMOTEUSER_FREE"};
    uint32_t value = 0;
    uint8_t cc_reference = 0;
    party_number number;
    octets block;
};

struct fty_event_q950_cc_request {
    static constexpr event_type type{0xf5e, "FTY_Q950_CC_REQUEST"};
    bool no_reply = false;
    uint8_t linkage_id = 0;
    context_t context = 0; // the answer has it too
};

struct fty_event_q950_cc_request_result {
    static constexpr event_type type{0xf5f, "FTY_Q950_CC_REQUEST_RESULT"};
    bool no_reply = false;
    uint8_t cc_reference = 0;
    uint32_t flag = 0;
    context_t context = 0;
};

struct fty_event_q950_cc_deactivate {
    static constexpr event_type type{0xf60, "FTY_Q950_CC_DEACTIVATE"};
    uint8_t cc_reference = 0;
};

struct fty_event_q950_cc_erase {
    static constexpr event_type type{0xf61, "FTY_Q950_CC_ERASE"};
    uint8_t cc_reference = 0;
};

struct fty_event_q950_cc_call {
    static constexpr event_type type{0xf62, "FTY_Q950_CC_CALL"};
    uint8_t cc_reference = 0;
};

struct fty_event_q950_cc_t_available {
    static constexpr event_type type{0xf63, "FTY_Q950_CC_T_AVAILABLE"};
};

struct fty_event_q950_cc_t_request {
    static constexpr event_type type{0xf64, "FTY_Q950_CC_T_REQUEST"};
    bool no_reply = false;
    party_number destination;
    bool flag = false;
    party_number calling;
    context_t context = 0;
};

struct fty_event_q950_cc_t_request_result {
    static constexpr event_type type{0xf65, "FTY_Q950_CC_T_REQUEST_RESULT"};
    bool no_reply = false;
    bool retention_supported = false;
    context_t context = 0;
};

struct fty_event_q950_cc_t_remoteuser_free {
    static constexpr event_type type{0xf66, "FTY_Q950_CC_T_REMOTEUSER_FREE"};
};

struct fty_event_q950_cc_t_call {
    static constexpr event_type type{0xf67, "FTY_Q950_CC_T_CALL"};
};

struct fty_event_q950_cc_t_suspend {
    static constexpr event_type type{0xf68, "FTY_Q950_CC_T_SUSPEND"};
};

struct fty_event_q950_cc_t_resume {
    static constexpr event_type type{0xf69, "FTY_Q950_CC_T_RESUME"};
};

struct fty_event_q950_ect_execute {
    static constexpr event_type type{0xf6a, "FTY_Q950_ECT_EXECUTE"};
};

struct fty_event_q950_ect_explicit_ectexecute {
    static constexpr event_type type{0xf6b, "FTY_Q950_ECT_EXPLICITECTEXECUTE"};
    uint32_t link_id = 0;
};

struct fty_event_q950_ect_linkid_request {
    static constexpr event_type type{0xf6c, "FTY_Q950_ECT_LINKIDREQUEST"};
};

struct fty_event_q950_ect_linkid_request_result {
    static constexpr event_type type{0xf6d, "FTY_Q950_ECT_LINKIDREQUEST_RESULT"};
    uint32_t error = 0;
    uint32_t link_id = 0;
    void trace(trace_text& out) const;
};

struct fty_event_qsig_pr_propose {
    static constexpr event_type type{0xf72, "FTY_QSIG_PR_PROPOSE"};
    packet identity;
    fty_party rerouting;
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

struct fty_event_cisco_remotecc_request {
    static constexpr event_type type{0xf78, "FTY_CISCO_REMOTECC_REQUEST"};
    uint32_t kind = 0;
    text text1;
    text text2;
    uint32_t number1 = 0;
    uint32_t number2 = 0;
    void trace(trace_text& out) const;
};

struct fty_event_cisco_remotecc_response {
    static constexpr event_type type{0xf79, "FTY_CISCO_REMOTECC_RESPONSE"};
    uint32_t value = 0;
    void trace(trace_text& out) const;
};

struct fty_event_cisco_call_info {
    static constexpr event_type type{0xf7a, "FTY_CISCO_CALL_INFO"};
    text info;
};

struct fty_event_interception_register {
    static constexpr event_type type{0xf7b, "FTY_INTERCEPTION_REGISTER"};
};

struct fty_event_interception_check {
    static constexpr event_type type{0xf7c, "FTY_INTERCEPTION_CHECK"};
    bounded_text<32> e164;
    void trace(trace_text& out) const;
};

struct fty_event_interception_activate {
    static constexpr event_type type{0xf7d, "FTY_INTERCEPTION_ACTIVATE"};
    bounded_text<32> e164;
    bounded_text<32> info;
    uint32_t code = 0;
    void trace(trace_text& out) const;
};

struct fty_event_interception_activate_result {
    static constexpr event_type type{0xf7e, "FTY_INTERCEPTION_ACTIVATE_RESULT"};
    uint16_t error = 0;
    void trace(trace_text& out) const;
};

struct fty_event_interception_deactivate {
    static constexpr event_type type{0xf7f, "FTY_INTERCEPTION_DEACTIVATE"};
    bounded_text<32> e164;
    void trace(trace_text& out) const;
};

struct fty_event_interception_deactivate_result {
    static constexpr event_type type{0xf80, "FTY_INTERCEPTION_DEACTIVATE_RESULT"};
    uint16_t error = 0;
    void trace(trace_text& out) const;
};

} // namespace tarv_os
