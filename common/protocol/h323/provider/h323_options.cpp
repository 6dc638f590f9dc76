#include "common/protocol/h323/provider/h323_options.h"

#include "common/lib/str.h"

namespace tarv_os {

static constexpr std::pair<const char*, bool h323_options::*> h323_switches[] = {
    {"/trace", &h323_options::trace},
    {"/h225-trace", &h323_options::h225_trace},
    {"/h245-trace", &h323_options::h245_trace},
    {"/ras-trace", &h323_options::ras_trace},
    {"/t38-trace", &h323_options::t38_trace},
    {"/t30-trace", &h323_options::t30_trace},
    {"/ice-trace", &h323_options::ice_trace},
    {"/dtls-trace", &h323_options::dtls_trace},
    {"/log", &h323_options::log},
    {"/pcap", &h323_options::pcap},
    {"/ice-disabled", &h323_options::ice_disabled},
    {"/dtls-disabled", &h323_options::dtls_disabled},
};

static void take_h323_value(h323_options& o, const char* name, uint32_t value) {
    const auto is = [&](const char* option) { return str::equal_nocase(name, option); };
    const auto port = static_cast<uint16_t>(value);
    const uint32_t ticks = std::min(value, UINT32_MAX / ticks_per_second) * ticks_per_second;
    if (is("/fix"))
        o.fix = value;
    else if (is("/ras-port"))
        o.ras_port = port;
    else if (is("/ras-port-alt"))
        o.ras_port_alt = port;
    else if (is("/sig-port-tcp"))
        o.sig_port_tcp = port;
    else if (is("/sig-port-tls"))
        o.sig_port_tls = port;
    else if (is("/ras-rrq-ttl"))
        o.ras.time_to_live = std::clamp(value, 10u, 1800u);
    else if (is("/ras-retry-count"))
        o.ras.retry_count = std::max(value, 2u);
    else if (is("/ras-request-timeout"))
        o.ras.request_timeout = std::max(ticks, ticks_per_second);
    else if (is("/ras-restart-timeout"))
        o.ras.restart_timeout = std::max(ticks, 10 * ticks_per_second);
}

h323_options h323_options::parse(arguments start_line) {
    h323_options o;
    for (size_t i = 1; i < start_line.size(); ++i) {
        const char* word = start_line[i];
        for (const auto& [name, flag] : h323_switches)
            o.*flag |= str::equal_nocase(word, name);
        if (str::equal_nocase(word, "/v2"))
            o.h225_version = 2;
        else if (str::equal_nocase(word, "/v4"))
            o.h225_version = 4;
        else if (i + 1 < start_line.size() && *start_line[i + 1] != '/')
            take_h323_value(o, word, str::to_unsigned(start_line[i + 1]));
    }
    if (o.trace)
        o.h225_trace = o.h245_trace = o.ras_trace = o.t38_trace = o.t30_trace = o.ice_trace =
            o.dtls_trace = true;
    return o;
}

} // namespace tarv_os
