#include "common/protocol/sip/message/sip_tables.h"

#include "common/lib/enum_words.h"
#include "common/os/debug.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/voip/cause_names.h"

#include <algorithm>

namespace tarv_os {

// ---- Headers

namespace {
struct header_names {
    const char* name;
    const char* compact = nullptr;
};
} // namespace

constexpr header_names sip_header_names[] = {
    {"Request-Method"},
    {"Request-URI"},
    {"Protocol-Version"},
    {"Response-Code"},
    {"Response-Comment"},
    {"Via", "v"},
    {"From", "f"},
    {"To", "t"},
    {"Call-ID", "i"},
    {"CSeq"},
    {"Contact", "m"},
    {"Accept"},
    {"Accept-Encoding"},
    {"Accept-Language"},
    {"Alert-Info"},
    {"Allow"},
    {"Authentication-Info"},
    {"Authorization"},
    {"Call-Info"},
    {"Content-Disposition"},
    {"Content-Encoding", "e"},
    {"Content-Language"},
    {"Content-Length", "l"},
    {"Content-Type", "c"},
    {"Date"},
    {"Error-Info"},
    {"Expires"},
    {"In-Reply-To"},
    {"Max-Forwards"},
    {"MIME-Version"},
    {"Min-Expires"},
    {"Organization"},
    {"Priority"},
    {"Proxy-Authenticate"},
    {"Proxy-Authorization"},
    {"Proxy-Authentication-Info"},
    {"Proxy-Require"},
    {"Reply-To"},
    {"Require"},
    {"Retry-After"},
    {"Record-Route"},
    {"Route"},
    {"Server"},
    {"Subject", "s"},
    {"Supported", "k"},
    {"Timestamp"},
    {"Unsupported"},
    {"User-Agent"},
    {"Warning"},
    {"WWW-Authenticate"},
    {"Refer-To", "r"},
    {"Referred-By", "b"},
    {"Target-Dialog"},
    {"Refer-Sub"},
    {"Event", "o"},
    {"Allow-Events", "u"},
    {"Subscription-State"},
    {"Replaces"},
    {"Reason"},
    {"P-Asserted-Identity"},
    {"P-Preferred-Identity"},
    {"Privacy"},
    {"History-Info"},
    {"Diversion"},
    {"Remote-Party-ID"},
    {"Min-SE"},
    {"Session-Expires", "x"},
    {"RSeq"},
    {"RAck"},
    {"Security-Client"},
    {"Security-Server"},
    {"Security-Verify"},
    {"SIP-ETag"},
    {"SIP-If-Match"},
    {"P-Early-Media"},
    {"P-Associated-URI"},
    {"P-Called-Party-ID"},
    {"P-Charging-Vector"},
    {"Accept-Contact", "a"},
    {"Reject-Contact", "j"},
    {"Request-Disposition", "d"},
    {"Path"},
    {"Flow-Timer"},
    {"Answer-Mode"},
    {"Priv-Answer-Mode"},
    {"User-to-User"},
    {"Info-Package"},
    {"Recv-Info"},
    {"P-Service-Indication"},
    {"Feature-Caps"},
    {"Content-ID"},
    {"Resource-Priority"},
    {"Accept-Resource-Priority"},
    {"Geolocation"},
    {"Geolocation-Routing"},
    {"Geolocation-Error"},
    {"Max-Breadth"},
    {"Confidential-Access-Level"},
    {"Presence-State"},
    {"Ms-Keep-Alive"},
    {"Ms-Call-Source"},
    {"Ms-Call-Info"},
    {"Ms-Conversation-Id"},
    {"Ms-Correlation-Id"},
    {"Ms-Sender"},
    {"Ms-Subnet"},
    {"Ms-Device-Info"},
    {"Ms-Focus-Uri"},
    {"Ms-Forking"},
    {"Ms-Sensitivity"},
    {"ms-diagnostics"},
    {"ms-diagnostics-public"},
    {"ms-piggyback-cseq"},
    {"ms-endpoint-location-data"},
    {"P-Preferred-Registrar"},
    {"P-Dialog-Recovery-Action"},
    {"P-Agent-On-Behalf-Of"},
    {"Message-Id"},
    {"X-Siemens-Call-Type"},
    {"P-Alias"},
    {"P-Sig-Options"},
    {"AOC"},
    {"P-AoC"},
    {"P-Login"},
    {"??"},
};
static_assert(std::size(sip_header_names) == sip_header_count);

static constexpr uint32_t hash_of_header_name(std::string_view name) {
    uint32_t sum = 0;
    for (size_t i = 0; i < name.size(); ++i)
        sum += uint32_t{static_cast<uint8_t>(str::lower_char(name[i]))} << 8 * (3 - i % 4);
    return sum;
}

constexpr auto sip_header_hashes = [] {
    std::array<uint32_t, sip_header_count> hashes{};
    for (size_t row = 0; row < sip_header_count; ++row)
        hashes[row] = hash_of_header_name(sip_header_names[row].name);
    return hashes;
}();
static_assert(std::ranges::all_of(sip_header_hashes,
                                  [](uint32_t hash) {
                                      return std::ranges::count(sip_header_hashes, hash) == 1;
                                  }),
              "Double hash values for SIP header tags!");

uint32_t sip_header_hash(str::view name) {
    return hash_of_header_name(name);
}

static size_t row_of_compact_name(char letter) {
    const auto same = [&](const header_names& row) {
        return row.compact && *row.compact == letter;
    };
    return std::ranges::find_if(sip_header_names, same) - std::begin(sip_header_names);
}

// Different names can have the same hash, such as "Soutd" and "Route". So the name must be
// compared, too.
static size_t row_of_long_name(std::string_view name) {
    const size_t row =
        std::ranges::find(sip_header_hashes, sip_header_hash(name)) - sip_header_hashes.begin();
    return row < sip_header_count && str::equal_nocase(name, sip_header_names[row].name)
               ? row
               : sip_header_count;
}

sip_header sip_header_index(str::view name) {
    const size_t row = name.size() == 1 ? row_of_compact_name(name[0]) : row_of_long_name(name);
    return row < sip_header_count ? static_cast<sip_header>(row) : sip_header::unknown;
}

const char* sip_header_name(sip_header row, bool compact) {
    if (row > sip_header::unknown)
        assertion_failed("SIPParameter::tags out of date!");
    const header_names& names = sip_header_names[static_cast<size_t>(row)];
    return compact && names.compact ? names.compact : names.name;
}

// ---- Methods

namespace {
struct method_letters {
    const char* name;
    // Index of the letter that, together with the first letter, identifies the method.
    size_t telling;
};
} // namespace

constexpr method_letters sip_methods[] = {
    {"REGISTER", 2}, {"OPTIONS", 2}, {"INVITE", 2},    {"ACK", 1},      {"BYE", 1},   {"CANCEL", 3},
    {"PRACK", 2},    {"PUBLISH", 2}, {"SUBSCRIBE", 2}, {"NOTIFY", 2},   {"REFER", 2}, {"INFO", 2},
    {"UPDATE", 2},   {"MESSAGE", 3}, {"SERVICE", 2},   {"BENOTIFY", 1},
};
// The table has all methods except `none`.
static_assert(std::size(sip_methods) + 1 == enum_size<sip_method>());

sip_method sip_method_id(str::view token) {
    for (size_t i = 0; i < std::size(sip_methods); ++i) {
        const auto [name, telling] = sip_methods[i];
        if (token.size() > telling && token[0] == name[0] && token[telling] == name[telling])
            return static_cast<sip_method>(i + 1);
    }
    return sip_method::none;
}

const char* sip_method_name(sip_method method) {
    if (method == sip_method::none || method > sip_method::benotify)
        return nullptr;
    return sip_methods[static_cast<size_t>(method) - 1].name;
}

// ---- Response codes

namespace {
struct numbered_text {
    unsigned number;
    const char* text;
};
} // namespace

static const char* text_of_number(std::span<const numbered_text> table, unsigned number) {
    const auto row = std::ranges::find(table, number, &numbered_text::number);
    return row == table.end() ? nullptr : row->text;
}

constexpr numbered_text sip_reason_phrases[] = {
    {100, "Trying"},
    {180, "Ringing"},
    {181, "Call Is Being Forwarded"},
    {182, "Queued"},
    {183, "Session Progress"},
    {199, "Early Dialog Terminated"},
    {200, "OK"},
    {202, "Accepted"},
    {300, "Multiple Choices"},
    {301, "Moved Permanently"},
    {302, "Moved Temporarily"},
    {305, "Use Proxy"},
    {380, "Alternative Service"},
    {400, "Bad Request"},
    {401, "Unauthorized"},
    {402, "Payment Required"},
    {403, "Forbidden"},
    {404, "Not Found"},
    {405, "Method Not Allowed"},
    {406, "Not Acceptable"},
    {407, "Proxy Authentication Required"},
    {408, "Request Timeout"},
    {410, "Gone"},
    {413, "Request Entity Too Large"},
    {414, "Request-URI Too Large"},
    {415, "Unsupported Media Type"},
    {416, "Unsupported URI Scheme"},
    {417, "Unknown Resource-Priority"},
    {418, "Incompatible CAL"},
    {420, "Bad Extension"},
    {421, "Extension Required"},
    {422, "Session Interval Too Small"},
    {423, "Interval Too Brief"},
    {433, "Anonymity Disallowed"},
    {440, "Max-Breadth Exceeded Response"},
    {480, "Temporarily not available"},
    {481, "Call Leg/Transaction Does Not Exist"},
    {482, "Loop Detected"},
    {483, "Too Many Hops"},
    {484, "Address Incomplete"},
    {485, "Ambiguous"},
    {486, "Busy Here"},
    {487, "Request Terminated"},
    {488, "Not Acceptable Here"},
    {489, "Bad Event"},
    {491, "Request Pending"},
    {493, "Undecipherable"},
    {494, "Security Agreement Required"},
    {500, "Internal Server Error"},
    {501, "Not Implemented"},
    {502, "Bad Gateway"},
    {503, "Service Unavailable"},
    {504, "Server Time-out"},
    {505, "SIP Version not supported"},
    {513, "Message Too Large"},
    {580, "Precondition Failure"},
    {600, "Busy Everywhere"},
    {603, "Decline"},
    {604, "Does not exist anywhere"},
    {605, "Decline Everywhere"},
    {606, "Not Acceptable"},
};

const char* sip_reason_phrase(unsigned code) {
    return text_of_number(sip_reason_phrases, code);
}

// ---- Bodies

constexpr enum_words<sip_content_type> sip_content_types{
    "application/sdp",
    "application/isup",
    "application/qsig",
    "application/cpim-pidf+xml",
    "application/pidf+xml",
    "application/xpidf+xml",
    "application/adrl+xml",
    "application/watcherinfo+xml",
    "application/rlmi+xml",
    "application/im-iscomposing+xml",
    "application/reginfo+xml",
    "application/dialog-info+xml",
    "application/media_control+xml",
    "application/simple-message-summary",
    "application/call-completion",
    "application/kpml-request+xml",
    "application/kpml-response+xml",
    "application/conference-info+xml",
    "application/resource-lists+xml",
    "application/rls-services+xml",
    "application/soap+xml",
    "application/dtmf-relay",
    "application/dtmf",
    "application/octet-stream",
    "application/xml",
    "application/pkcs7-mime",
    "application/x-cisco-remotecc-request+xml",
    "application/x-cisco-remotecc-response+xml",
    "application/x-cisco-remotecc-cm+xml",
    "application/vnd.cirpack.isdn-ext",
    "application/vnd-microsoft-roaming-acls+xml",
    "application/vnd-microsoft-roaming-contacts+xml",
    "application/vnd-microsoft-roaming-provisioning-v2+xml",
    "application/vnd-microsoft-roaming-self+xml",
    "application/msrtc-category-publish+xml",
    "application/msrtc-event-categories+xml",
    "application/msrtc-adrl-categorylist+xml",
    "application/ms-conversation-context+xml",
    "application/ms-call-park+xml",
    "application/xml+conversationinfo",
    "application/mihotdesk",
    "text/plain",
    "text/html",
    "text/xml",
    "text/registration-event",
    "text/xml+msrtc.wpending",
    "text/xml+msrtc.pidf",
    "message/sip",
    "message/sipfrag",
    "message/cpim",
    "tarvelonics/ct-complete",
    "tarvelonics/data",
    "tarvelonics/mcid",
    "multipart/mixed",
    "multipart/related",
    "multipart/alternative",
    "",
};

sip_content_type sip_content_type_id(str::view text) {
    const auto type = sip_content_types.value_of_nocase(text).value_or(sip_content_type::none);
    const bool own =
        type >= sip_content_type::own_ct_complete && type <= sip_content_type::own_mcid;
    return own || text.starts_with(*sip_content_types[type]) ? type : sip_content_type::none;
}

const char* sip_content_type_name(sip_content_type type) {
    return sip_content_types[type];
}

// ---- Option tags

constexpr enum_words<sip_option_tag> sip_option_tags{
    "100rel",
    "precondition",
    "replaces",
    "privacy",
    "sec-agree",
    "join",
    "timer",
    "eventlist",
    "from-change",
    "histinfo",
    "tdialog",
    "resource-priority",
    "norefersub",
    "path",
    "recipient-list-message",
    "recipient-list-subscribe",
    "answermode",
    "gruu",
    "gruu-10",
    "geolocation",
    "adhoclist",
    "categorylist",
    "remotecc",
    "extended-refer",
    "refer-response",
    "X-cisco-callinfo",
    "X-cisco-srtp-fallback",
    "X-cisco-sis-3.0.0",
    "X-cisco-serviceuri",
    "ms-early-media",
    "ms-safe-transfer",
    "ms-dialog-route-set-update",
    "ms-sender",
    "ms-benotify",
    "ms-piggyback-first-notify",
    "ms-userservices-state-notification",
    "ms-cluster-failover",
    "ms-conf-invite",
    "msrtc-event-categories",
    "com.microsoft.msrtc.presence",
    "com.microsoft.autoextend",
    "",
};

sip_option_tag sip_option_tag_id(str::view text) {
    const auto tag = sip_option_tags.value_of_nocase(text).value_or(sip_option_tag::none);
    return text.starts_with(*sip_option_tags[tag]) ? tag : sip_option_tag::none;
}

const char* sip_option_tag_name(sip_option_tag tag) {
    return sip_option_tags[tag];
}

// ---- Event packages

constexpr enum_words<sip_event_package> sip_event_packages{
    "presence",
    "presence.winfo",
    "refer",
    "kpml",
    "reg",
    "dialog",
    "message-summary",
    "eventlist",
    "call-completion",
    "keep-alive",
    "telephone-event",
    "registration",
    "registration-notify",
    "talk",
    "hold",
    "conference",
    "mihotdesk",
    "gin",
    "presence.wpending",
    "vnd-microsoft-provisioning",
    "vnd-microsoft-roaming-contacts",
    "vnd-microsoft-roaming-ACL",
    "vnd-microsoft-roaming-self",
    "vnd-microsoft-provisioning-v2",
    "unknown",
};

sip_event_package sip_event_package_id(str::view text) {
    return sip_event_packages.value_of_nocase(text).value_or(sip_event_package::unknown);
}

const char* sip_event_package_name(sip_event_package package) {
    return sip_event_packages[package];
}

// ---- Diversions

constexpr enum_words<sip_diversion_reason> sip_diversion_reasons{
    "unknown",        "user-busy",  "no-answer", "unavailable",    "unconditional", "time-of-day",
    "do-not-disturb", "deflection", "follow-me", "out-of-service", "away",
};

sip_diversion_reason sip_diversion_reason_id(str::view text) {
    return sip_diversion_reasons.value_of_nocase(text).value_or(sip_diversion_reason::unknown);
}

const char* sip_diversion_reason_name(sip_diversion_reason reason) {
    return sip_diversion_reasons[reason];
}

// The index is the number of the reason in facilities.
constexpr std::array sip_redirect_reasons = {
    sip_diversion_reason::unknown, sip_diversion_reason::unconditional,
    sip_diversion_reason::user_busy, sip_diversion_reason::no_answer};

unsigned sip_diversion_to_redirect_reason(sip_diversion_reason reason) {
    const auto found = std::ranges::find(sip_redirect_reasons, reason);
    return found == sip_redirect_reasons.end()
               ? 0
               : static_cast<unsigned>(found - sip_redirect_reasons.begin());
}

sip_diversion_reason sip_redirect_reason_to_diversion(unsigned reason) {
    return reason < sip_redirect_reasons.size() ? sip_redirect_reasons[reason]
                                                : sip_diversion_reason::unknown;
}

// ---- Reasons

constexpr enum_words<sip_reason_protocol> sip_reason_protocols{"SIP", "Q.850", "Redirection",
                                                               "Preemption"};

const char* sip_reason_protocol_name(sip_reason_protocol protocol) {
    return sip_reason_protocols[protocol];
}

constexpr unsigned highest_q850_cause = 127;

constexpr const char* sip_redirection_texts[] = {
    "",
    "Normal redirection",
    "Forward unavailable",
    "Forward busy",
    "Forward no reply",
    "Forward unconditional",
    "Deflection immediate",
    "Deflection alerting",
    "Hunting",
    "Mobile not reachable",
};

constexpr const char* sip_preemption_texts[] = {
    "",
    "UA Preemption",
    "Reserved Resources Preempted",
    "Generic Preemption",
    "Non-IP Preemption",
    "Network Preemption",
};

std::optional<std::string> sip_cause_text(sip_reason_protocol protocol, unsigned cause) {
    const auto if_named = [](const char* name) {
        return name ? std::optional<std::string>(name) : std::nullopt;
    };
    const auto text_in = [&](std::span<const char* const> texts) {
        return if_named(cause < texts.size() ? texts[cause] : nullptr);
    };
    switch (protocol) {
    case sip_reason_protocol::sip:
        return if_named(cause == 200 ? "Call completed elsewhere" : sip_reason_phrase(cause));
    case sip_reason_protocol::q850:
        if (cause > highest_q850_cause)
            return std::nullopt;
        return external_cause_text(static_cast<uint8_t>(cause));
    case sip_reason_protocol::redirection:
        return text_in(sip_redirection_texts);
    case sip_reason_protocol::preemption:
        return text_in(sip_preemption_texts);
    }
    return std::nullopt;
}

// ---- Priorities and options

const char* sip_priority_name(sip_priority priority) {
    static constexpr enum_words<sip_priority> names{nullptr, "non-urgent", "normal", "urgent",
                                                    "emergency"};
    return names[priority];
}

const char* sip_sig_option_name(sip_sig_option option) {
    return option == sip_sig_option::overlap_dialing ? "Overlap-Dialing" : "Sending-Complete";
}

} // namespace tarv_os
