// Constants and helpers for all message builders.
#pragma once

#include "common/os/kernel.h"
#include "common/protocol/sip/message/sip_message.h"
#include "common/protocol/sip/transaction/sip_requests.h"

namespace tarv_os {

// T1 is the estimated round-trip time, and 64 * T1 the time limit of a transaction (RFC 3261,
// section 17). Both are in ticks.
constexpr uint32_t sip_t1 = ticks_per_second / 2;
constexpr uint32_t sip_64_t1 = 64 * sip_t1;

// Buffer sizes for the headers of a message, in bytes.
constexpr size_t sip_short_message = 1024;
constexpr size_t sip_long_message = 2048;
// The buffer size for a response. A response repeats much of its request, so its size grows with
// the request. `extra` is the length of other header values.
size_t sip_response_length(const SIPMessage& request, size_t least, size_t extra = 0);

constexpr unsigned sip_default_max_forwards = 70;
constexpr const char* sip_allowed_methods =
    "REGISTER,SUBSCRIBE,NOTIFY,INVITE,ACK,PRACK,OPTIONS,BYE,CANCEL,REFER,INFO,UPDATE,PUBLISH";
constexpr const char* sip_registration_events = "reg,dialog,message-summary,presence";

void sip_copy_headers(SIPMessage& to, const SIPMessage& from,
                      std::initializer_list<sip_header> rows);

// These functions add nothing if the value is empty, 0 or false.
void sip_add_text(SIPMessage& message, sip_header row, str::view value);
void sip_add_contact(SIPMessage& message, str::view address);
void sip_add_routes(SIPMessage& message, const sip_route_set& routes);
void sip_add_option_tags(SIPMessage& message, sip_header row, sip_option_tag_set tags);
void sip_add_session_expires(SIPMessage& message, uint32_t seconds, sip_refresher refresher);
void sip_add_privacy(SIPMessage& message, bool anonymous);
void sip_add_priority(SIPMessage& message, sip_priority priority);
void sip_add_q850_reason(SIPMessage& message, unsigned cause);
void sip_add_user_user(SIPMessage& message, const octets& data);

// Adds the headers that both an INVITE and its response take from the options.
void sip_add_call_options(SIPMessage& message, const sip_call_options& options,
                          sip_option_tag_set require);

} // namespace tarv_os
