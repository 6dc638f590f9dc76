#include "common/protocol/sip/provider/sip_start_line.h"

#include "common/lib/str.h"

#include <algorithm>
#include <variant>

namespace tarv_os {

namespace {

struct all_traces {};
struct no_effect {}; // an option that is only shown in the configuration form

struct start_option {
    const char* name;
    std::variant<all_traces, no_effect, bool sip_traces::*, bool sip_settings::*,
                 text sip_settings::*, uint32_t sip_settings::*, ip_addr sip_settings::*,
                 text sip_start_line::*>
        target;
};

const start_option start_options[] = {
    {"trace", all_traces{}},
    {"msg-trace", &sip_traces::message},
    {"evt-trace", &sip_traces::event},
    {"pcap", &sip_traces::event},
    {"dbg-trace", &sip_traces::debug},
    {"t38-trace", &sip_traces::t38},
    {"ice-trace", &sip_traces::ice},
    {"dtls-trace", &sip_traces::dtls},
    {"log", &sip_traces::log},

    {"pai", &sip_settings::pai},
    {"ppi", no_effect{}},
    {"sc", no_effect{}},
    {"red", &sip_settings::red},
    {"ice-disabled", &sip_settings::ice_disabled},
    {"dtls-disabled", &sip_settings::dtls_disabled},
    {"reg-redirect-support", &sip_settings::reg_redirect_support},
    {"no-diverting-name", &sip_settings::no_diverting_name},
    {"epid", &sip_settings::epid},
    {"gruu", no_effect{}},
    {"gruu-10", no_effect{}},
    {"microsoft-stuff", &sip_settings::microsoft_stuff},
    {"auto-instance", no_effect{}},
    {"no-hr-notify", &sip_settings::no_hr_notify},
    {"hold-notify-as-inactive", &sip_settings::hold_notify_as_inactive},
    {"take-zero-addr-for-hold", &sip_settings::take_zero_addr_for_hold},
    {"prefer-tel-uri", &sip_settings::prefer_tel_uri},
    {"prefer-pai", &sip_settings::prefer_pai},
    {"prefer-pai2", &sip_settings::prefer_pai2},
    {"get-cdpn-from-request-uri", &sip_settings::get_cdpn_from_request_uri},
    {"remote-domain-in-from", &sip_settings::remote_domain_in_from},
    {"no-user-param-in-from", &sip_settings::no_user_param_in_from},
    {"no-user-param-in-to", &sip_settings::no_user_param_in_to},
    {"anonymize-host", &sip_settings::anonymize_host},
    {"cause-21-to-403", &sip_settings::cause_21_to_403},
    {"rem-cn-capability", &sip_settings::rem_cn_capability},
    {"no-t38-in-initial-offer", &sip_settings::no_t38_in_initial_offer},
    {"no-cng-tone-detection", no_effect{}},
    {"c-line-at-session-level", &sip_settings::c_line_at_session_level},
    {"take-sendonly-as-inactive", &sip_settings::take_sendonly_as_inactive},
    {"no-recvonly", &sip_settings::no_recvonly},
    {"share-local-port", &sip_settings::share_local_port},
    {"no-alert-info", &sip_settings::no_alert_info},
    {"no-app-rerouting", &sip_settings::no_app_rerouting},
    {"no-ms-acceptedby", &sip_settings::no_ms_acceptedby},
    {"keep-active-endpoints", &sip_settings::keep_active_endpoints},
    {"no-certificate-check", &sip_settings::no_certificate_check},
    {"tls-unchecked", &sip_settings::tls_unchecked},
    {"cal-header", &sip_settings::cal_header},
    {"fixed-contact-addr", &sip_settings::fixed_contact_addr},
    {"separate-encryption", &sip_settings::separate_encryption},
    {"accept-any-reg-interval", &sip_settings::accept_any_reg_interval},
    {"answer-all-options", &sip_settings::answer_all_options},
    {"always-send-100-trying", &sip_settings::always_send_100_trying},

    {"uri-scheme", &sip_settings::uri_scheme},
    {"phone-context", &sip_settings::phone_context},
    {"product-id", &sip_settings::product_id},
    {"nat-keepalive-interval", &sip_settings::nat_keepalive_interval},
    {"product-id-format", &sip_settings::product_id_format},
    {"register-interval", &sip_settings::register_interval},
    {"options-interval", &sip_settings::options_interval},
    {"session-expires", &sip_settings::session_expires},
    {"t38-cap", &sip_settings::t38_cap},
    {"fixed-media-addr", &sip_settings::fixed_media_addr},
    {"q931-maps", &sip_start_line::q931_maps},
    {"sip-maps", &sip_start_line::sip_maps},
};

// Sets an option, and returns the value to show for it. If the value is missing, the option keeps
// its default.
struct option_setter {
    sip_start_line& line;
    const char* value; // null if the option has no value

    const char* operator()(all_traces) const {
        sip_traces& traces = line.traces;
        traces.message = traces.event = traces.debug = traces.t38 = traces.ice = traces.dtls = true;
        return "true";
    }
    const char* operator()(no_effect) const { return "true"; }
    const char* operator()(bool sip_traces::*on) const {
        line.traces.*on = true;
        return "true";
    }
    const char* operator()(bool sip_settings::*on) const {
        line.settings.*on = true;
        return "true";
    }
    const char* operator()(text sip_settings::*words) const {
        if (value)
            line.settings.*words = value;
        return value;
    }
    const char* operator()(uint32_t sip_settings::*number) const {
        if (value)
            line.settings.*number = str::to_unsigned(value);
        return value;
    }
    const char* operator()(ip_addr sip_settings::*addr) const {
        line.settings.*addr = str::to_ip(value).address;
        return value;
    }
    const char* operator()(text sip_start_line::*map) const {
        line.*map = value ? value : "";
        return nullptr; // the form shows the rows of a cause map instead of this text
    }
};

void set_option(sip_start_line& line, std::string_view name, const char* value) {
    const auto option = std::ranges::find(start_options, name, &start_option::name);
    if (option == std::end(start_options))
        return;
    if (const char* shown = std::visit(option_setter{line, value}, option->target)) {
        std::erase_if(line.given, [&](const auto& earlier) { return earlier.name == name; });
        line.given.push_back({option->name, shown});
    }
}

} // namespace

sip_start_line::sip_start_line(arguments words) {
    constexpr uint32_t highest_limit = 0x1000000;
    constexpr std::string_view tcp_word = "TCP";

    size_t next = 1; // index of the word after the name
    const auto take_plain_word = [&] {
        return next < words.size() && words[next][0] != '/' ? words[next++] : nullptr;
    };

    take_plain_word(); // skips a number that has no meaning
    for (text* name : {&ip4_provider, &ip6_provider, &log_provider, &dns_provider})
        *name = take_plain_word();
    if (next < words.size() && words[next] != tcp_word) {
        const uint32_t limit = str::to_unsigned(take_plain_word(), 16);
        if (limit && limit <= highest_limit)
            overload_limit = limit;
    }

    while (next < words.size()) {
        const std::string_view word = words[next++];
        if (word.starts_with('/'))
            // Even a switch takes the word that follows it.
            set_option(*this, word.substr(1), take_plain_word());
        else if (word == tcp_word)
            tcp = true;
    }
}

} // namespace tarv_os
