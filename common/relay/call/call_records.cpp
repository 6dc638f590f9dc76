#include "common/relay/call/call_records.h"

#include "common/lib/date.h"
#include "common/lib/str.h"
#include "common/os/log_events.h"
#include "common/relay/call/call_table.h"
#include "common/relay/config/relay_options.h"
#include "common/relay/routing/gk_map.h"
#include "common/voip/cause_names.h"

namespace tarv_os {

namespace {

using media_record = sig_event_media_info::direction;

uint32_t round_trip_ms(uint32_t in_65536ths) {
    return in_65536ths * 1000 >> 16;
}

uint32_t jitter_ms(uint32_t in_samples) {
    return in_samples / 8;
}

std::string media_record_text(const media_record& media) {
    if (media.coder >= coder::count)
        return "???";
    if (media.coder == coder::t38tcp)
        return "T38TCP";
    if (media.coder == coder::t38udp)
        return lib_string("T38UDP(%u,%u,%u)", media.round_trip, media.max_jitter,
                          media.packet_loss);
    return lib_string("%s,%u%s%s%s(%u,%u,%u)", coder_text(media.coder), media.packet_time,
                      media.silence_compression ? "s" : "", media.comfort_noise ? "c" : "",
                      media.srtp ? "x" : "", round_trip_ms(media.round_trip),
                      jitter_ms(media.max_jitter), media.packet_loss);
}

std::string statistics_text(const media_record& media) {
    return lib_string("%u+%u+%u+%u+%u", round_trip_ms(media.round_trip),
                      round_trip_ms(media.max_round_trip), jitter_ms(media.jitter),
                      jitter_ms(media.max_jitter), media.packet_loss);
}

// Escapes a text from a peer, so that it can't add fields to the record.
std::string as_query_value(std::string_view value, std::string_view reserved = "&") {
    std::string safe;
    for (const char c : value) {
        const auto byte = static_cast<uint8_t>(c);
        safe += byte <= ' ' || byte == 0x7f || str::is_one_of(c, reserved)
                    ? lib_string("%%%02X", byte)
                    : std::string(1, c);
    }
    return safe;
}

std::string replaced(std::string text, std::string_view characters, char by) {
    std::ranges::replace_if(
        text, [&](char c) { return str::is_one_of(c, characters); }, by);
    return text;
}

std::string element_text(std::span<const uint8_t> octets) {
    std::string all = lib_string("%02x", octets.size());
    for (const uint8_t octet : octets)
        all += lib_string("_%02x", octet);
    return all;
}

// `labels` are the names for units, amount and currency.
std::string charge_text(const call_charge& charge, std::array<const char*, 3> labels) {
    if (!charge.is_amount)
        return charge.units ? lib_string("%s=%u", labels[0], charge.units) : "";
    std::string currency = charge.currency;
    std::erase(currency, ' ');
    return lib_string("%s=%s", labels[1], charge.amount) +
           (charge.currency.empty() ? ""
                                    : lib_string("%s=%s", labels[2], as_query_value(currency)));
}

class query_text {
public:
    void add(const char* key, const std::string& value) { all += lib_string("&%s=%s", key, value); }
    void add_number(const char* key, const party_number& number) {
        if (number)
            add(key, lib_string("%E", number.digits()));
    }
    void add_name(const char* key, const ucs2_text& name) {
        if (name)
            add(key, lib_string("%E", latin1_or_utf8(name)));
    }
    void add_url(const char* key, const text& url) {
        if (url)
            add(key, as_query_value(url, "&#"));
    }
    void add_interface(const char* key, const id8& id) {
        if (id != id8())
            add(key, lib_string("%I", id));
    }
    void add_date(const char* key, int64_t date) {
        if (date)
            add(key, std::to_string(static_cast<uint32_t>(date)));
    }

    std::string all;
};

void add_parties(query_text& query, const relay_connector& a, const relay_connector& b) {
    query.add_interface("src_if", a.at.id);
    query.add_interface("dst_if", b.at.id);
    query.add_number("src_cgpn", a.remote);
    query.add_number("src_dgpn", a.diverting);
    query.add_number("src_cdpn", a.local);
    query.add_name("src_name", a.src_name);
    query.add_url("src_url", a.url);
    query.add_url("div_url", a.div_url);
    query.add_number("dst_cgpn", b.local);
    query.add_number("dst_dgpn", b.diverting);
    // A transfer to an unknown party leaves only the mark of a withheld number.
    query.add_number("dst_cdpn", b.remote.is_restricted() ? b.remote.if_digits() : b.remote);
    query.add_name("dst_name", b.src_name);
    query.add_url("dst_url", b.url);
    query.add_name("src_reg_name", a.reg_name);
    query.add_name("dst_reg_name", b.reg_name);
}

const char* letter_of(const relay_connector& leg) {
    return leg.is_incoming() ? "A" : "B";
}

} // namespace

// ---- Texts

std::string sending_coder_text(const relay_connector& leg) {
    const media_record& known = leg.tx_media.coder ? leg.tx_media : leg.other().rx_media;
    return known.coder ? media_record_text(known) : "";
}

std::string call_log_text(const relay_entity& call) {
    const relay_connector &a = call.incoming, &b = call.outgoing;
    const auto dialled = [](const relay_connector& leg) {
        return lib_string("%n%s%s", leg.local, leg.dst_name ? ":" : "", leg.dst_name.utf8());
    };
    const auto party = [](const relay_connector& leg) {
        return lib_string("%I:%n:%s", leg.at.id, leg.remote, leg.reg_name.utf8());
    };
    std::string line = lib_string("%-25s %s/%s", replaced(dialled(b) + "->" + dialled(a), " ", '+'),
                                  sending_coder_text(a), sending_coder_text(b));
    if (!call.counter().empty())
        line += "/" + call.counter();
    line += " " + replaced(party(a) + "->" + party(b), " ", '+');
    if (const cause_ie& cause = call.routing.cause(); !cause.empty())
        line += " Cause: " + external_cause_text(cause.value());
    line += charge_text(call.charge, {" Charge:units", " Charge:amount", " Charge:curr"});
    if (call.diversion.rerouted_to)
        line += lib_string(" Pr:called=%n", call.diversion.rerouted_to);
    return replaced(std::move(line), "\r\n", ' ');
}

// ---- Call detail records

void call_records::start(serial* log, std::vector<serial_ref> cdr_targets) {
    constexpr size_t max_server_id = 19;
    log_ = log;
    cdr_targets_ = std::move(cdr_targets);
    server_id_ = str::copy(kernel::get_serial_number(), max_server_id);
}

void call_records::call_event(const std::string& word, relay_entity& call) {
    send(call, describe(word, call, nullptr, nullptr));
}

void call_records::call_event(const std::string& word, relay_connector& leg,
                              const relay_connector* cross_leg) {
    send(leg.entity, describe(word, leg, cross_leg));
}

call_records::report call_records::describe(const std::string& word, const relay_entity& call,
                                            const relay_connector* leg,
                                            const relay_connector* cross_leg) const {
    report described;
    if (wants_record(word, call))
        described.record = record(word, call, leg, cross_leg);
    if (options_.log)
        described.log_line =
            (leg ? lib_string("%s:%-8s", letter_of(*leg), word) : lib_string("%-10s", word)) +
            call_log_text(call);
    return described;
}

void call_records::send(relay_entity& call, const report& described) {
    if (!described.record.empty()) {
        const packet text(described.record);
        for (const serial_ref& target : cdr_targets_)
            relay_.send(target, log_event_packet{text, log_kind::call_record});
    }
    if (options_.log)
        log(call, described.log_line);
}

bool call_records::wants_record(const std::string& word, const relay_entity& call) const {
    const auto suppresses = [](const relay_entity* one) {
        return one && (one->incoming.no_cdr || one->outgoing.no_cdr);
    };
    const cdr_mode mode = options_.records;
    return mode != cdr_mode::no && !call.outgoing.is_transfer_target && !suppresses(&call) &&
           !suppresses(call.transfer.peer) &&
           (mode == cdr_mode::all || word.starts_with("Rel") || word.starts_with("X"));
}

std::string call_records::record(const std::string& word, const relay_entity& call,
                                 const relay_connector* leg,
                                 const relay_connector* cross_leg) const {
    const auto hex = [](const guid& id) { return lib_string("%.*H", id.size(), id); };
    const int64_t now = kernel::get_date();
    query_text query{"?event=" + (leg ? lib_string("%s:%s", letter_of(*leg), word) : word)};
    query.add("time", std::to_string(static_cast<uint32_t>(now)));
    query.add("date", lib_string("%D", lib_gmtime(now)));
    query.add("ref", hex(call.ids.conference_id()));
    if (cross_leg) {
        query.add("xleg", letter_of(*cross_leg));
        query.add("xref", hex(cross_leg->entity.ids.conference_id()));
    }
    if (leg)
        query.add("dir", leg->is_called ? "out" : "in");
    add_parties(query, call.incoming, call.outgoing);
    if (const auto& bearer = call.request.setup.bc; !bearer.empty())
        query.add("bcaps", element_text(bearer.view()));
    if (const cause_ie& cause = call.routing.cause(); !cause.empty())
        query.add("cause", element_text(cause.view()));
    if (const relay_connector& voip = call.incoming.at.scn ? call.outgoing : call.incoming;
        !voip.at.scn) {
        query.add("xcoder", media_record_text(voip.tx_media));
        query.add("rcoder", media_record_text(voip.rx_media));
        query.add("xstats", statistics_text(voip.tx_media));
        query.add("rstats", statistics_text(voip.rx_media));
    }
    const call_dates& dates = call.progress.dates();
    query.add_date("alert_time", dates.alerted);
    query.add_date("connect_time", dates.connected);
    query.add_date("disc_time", dates.disconnected);
    query.add("srv_id", server_id_);
    query.all += charge_text(call.charge, {"&charge_units", "&charge_amount", "&charge_curr"});
    if (call.diversion.rerouted_to)
        query.add("pr_called", as_query_value(lib_string("%n", call.diversion.rerouted_to)));
    return query.all;
}

std::string dtmf_event_word(const relay_connector& from, char digit) {
    return lib_string("%s:DTMF-%s", letter_of(from), as_query_value({&digit, 1}));
}

// ---- The log

bool call_records::passes_filter(relay_entity& call) const {
    constexpr size_t max_id = 4, max_digits = 30;
    const std::string id = str::to_upper(str::copy(options_.log_interface.c_str(), max_id));
    const std::string digits = str::copy(options_.log_number.c_str(), max_digits);
    if (id.empty() && digits.empty())
        return true;
    const auto fits = [&](const relay_connector& leg) {
        return (id.empty() || leg.at.id == str::to_id8(id)) &&
               leg.remote.digits().starts_with(digits);
    };
    const auto is_marked = [](const relay_entity& one) { return one.is_logged; };
    return call.is_logged =
               is_marked(call) || fits(call.incoming) || fits(call.outgoing) ||
               std::ranges::any_of(calls_.with_conference_id(call.ids.conference_id()), is_marked);
}

void call_records::log(relay_entity& call, const std::string& line) {
    if (options_.log && passes_filter(call))
        relay_.send(log_, log_event_packet_printf("CALL", call.id, "%s", line));
}

void call_records::log_enum(const relay_entity& call, const std::string& line) {
    if (options_.log)
        relay_.send(log_,
                    log_event_packet_printf("ENUM", call.id, "%s", replaced(line, "\r\n", ' ')));
}

route_trace call_records::trace_of_routing(serial& from, const relay_entity& call) const {
    if (!options_.log_route)
        return {};
    return [&from, log = log_, id = call.id](const std::string& line) {
        from.send(log, log_event_packet_printf("ROUTE", id, "%s", replaced(line, "\r\n", ' ')));
    };
}

void call_records::report_fault(const relay_connector& leg, log_event_error fault) {
    xml_io xml;
    const auto relay = xml.add_tag(xml_io::none, "relay");
    xml.add_flag(relay, "out", !leg.is_incoming());
    xml.add_attrib(relay, "prot", leg.media_prot);
    for (const relay_connector* each : {&leg, &std::as_const(leg.other())}) {
        if (each->at.id == id8())
            continue;
        const auto element = xml.add_tag(relay, each == &leg ? "a" : "b");
        xml.add_attrib_id8(element, "if", each->at.id);
        xml.add_attrib_printf(element, "no", "%n", each->remote);
    }
    xml.add_packet(relay, std::move(fault.details));
    fault.details = xml.encode();
    fault.style_sheet = "fault_relay.xsl";
    relay_.send(log_, std::move(fault));
}

} // namespace tarv_os
