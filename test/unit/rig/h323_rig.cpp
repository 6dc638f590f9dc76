#include "test/unit/rig/h323_rig.h"

#include "common/protocol/h323/tpkt.h"

namespace tarv_os {

packet h323_aliases(const char* name, std::string_view number) {
    packet list;
    alias_list_put_h323(list, name);
    alias_list_put_e164(list, number);
    return list;
}

// ---- The call layer

app_line::app_line(voip_provider& provider, signaling_config config) : provider_(provider) {
    config.user = this;
    config.name = "LINE";
    partner = provider.create_voip_signaling(config);
}

void app_line::listen() {
    listener.interface = partner;
    listener.partner = sig().create_call(listener, 0, call_options, "LISTEN", false);
    listener.send(sig_event_listen{});
}

app_call& app_line::new_call(with_channel channel) {
    app_call& made = calls.emplace_back();
    made.interface = partner;
    made.partner = sig().create_call(made, 0, call_options, "CALL", false);
    if (channel == with_channel::yes)
        made.channel.partner =
            made.its_call()->create_channel(channel_kind::audio, made.channel, 0, "CHANNEL", 0);
    return made;
}

app_call& app_line::dial(sig_event_setup setup, with_channel channel) {
    app_call& made = new_call(channel);
    made.send(std::move(setup));
    return made;
}

app_call& app_line::accept(with_channel channel) {
    app_call& made = new_call(channel);
    listener.send(sig_event_accept{.taker = made.its_call()});
    return made;
}

void app_line::close() {
    for (app_call& each : calls)
        each.close();
    listener.send(sig_event_listen_cancel{});
    listener.close();
    send(ras_event_unregister{});
    send(provider_, serial_event_close{.closing = partner.get()});
    serial_queue_run();
}

h323_registrar::h323_registrar(voip_provider& provider, const char* id, const char* second_id) {
    partner = provider.create_gatekeeper(id, *this, 0, second_id);
    send(ras_event_start{});
}

void h323_registrar::serial_event(serial*, event& e) {
    if (const auto* who = e.as<ras_event_discovery>(); who && line)
        send(partner, ras_event_discovery_confirm{who->context, who->addr, who->port, password});
    if (const auto* who = e.as<ras_event_registration>(); who && line)
        send(partner, ras_event_registration_confirm{
                          who->context, who->verify ? who->refreshed : ++last_reference,
                          &line->sig(), who->alias});
    events.push_back(std::move(e));
}

// ---- The devices

h323_device::h323_device(memory_network& net, const std::string& name, const ip_addr& addr,
                         const std::string& options)
    : addr(addr), tcp(net.add_host((name + "_TCP").c_str(), addr)),
      tls(net.add_host((name + "_TLS").c_str(), addr)), name_(name), options_(options),
      log_(start_module<recording_module<event_recorder<>>>("test_recording_log", name + "_LOG")) {
    tls.tls = true;
    start();
}

void h323_device::start() {
    if (!module_)
        module_ = start_module<module_entity>(
            "h323", name_,
            lib_string("0 %s_TCP %s_TLS - - %s_LOG CMD %s", name_, name_, name_, options_));
}

void h323_device::stop() {
    module_.reset();
    serial_queue_run();
}

app_line& h323_device::create_line(signaling_config config) {
    app_line& made = lines.emplace_back(provider(), std::move(config));
    // Random numbers never change in these tests, so devices with equal terminal types could never
    // decide who is H.245 master.
    provider().tune(made.sig(), {.terminal_type = 16 * (addr.bytes[15] % 8) + lines.size()});
    return made;
}

app_line& h323_device::add_line(signaling_config config) {
    app_line& made = create_line(std::move(config));
    made.listen();
    return made;
}

h323_registrar& h323_device::add_gatekeeper(const char* id) {
    app_line& line =
        add_line({.voip_type = voip_type::registrar, .options = voip_option::send_facilities});
    h323_registrar& made = registrars.emplace_back(provider(), id);
    made.line = &line;
    return made;
}

std::string h323_device::logged() {
    std::string lines;
    for (const event& e : log_->events)
        lines += e.data()->str() + "\n";
    log_->forget();
    return lines;
}

// ---- The network between them

h323_rig::h323_rig(const std::string& options)
    : a(net, "A", ip_addr::v4(192, 0, 2, 1), options),
      b(net, "B", ip_addr::v4(192, 0, 2, 2), options) {
    if (dynamic_cast<test_object*>(the_vars)) // no script answers reads of variables here
        the_vars = nullptr;
    net.fate = [this](memory_datagram& datagram) {
        const bool is_ras = datagram.to.port == 1718 || datagram.to.port == 1719 ||
                            datagram.from.port == 1718 || datagram.from.port == 1719;
        const auto message = is_ras ? note_ras(datagram.data, "%s") : std::nullopt;
        return message && loses && loses(*message, datagram) ? datagram_fate::lost
                                                             : datagram_fate::arrives;
    };
    net.watch_streams = [this](const memory_datagram& sent) { note_stream(sent.data); };
}

signaling_config h323_rig::account(voip_provider& stack, const char* name,
                                   const char* password) const {
    return {.addr = b.addr,
            .voip_type = voip_type::reg_endpoint,
            .gk_id = "pbx.example",
            .alias = h323_aliases(name),
            .key = stack.protect_password(password),
            .options = voip_option::send_facilities};
}

void h323_rig::note(std::string_view name) {
    (wire_ += wire_.empty() ? "" : " ") += name;
}

std::optional<ras_message> h323_rig::note_ras(const packet& octets, const char* form) {
    static constexpr const char* names[] = {"GRQ", "GCF", "GRJ", "RRQ", "RCF", "RRJ", "URQ",
                                            "UCF", "ARQ", "ACF", "ARJ", "BRQ", "BCF", "DRQ",
                                            "DCF", "DRJ", "IRQ", "IRR", "DATA"};
    auto message = ras_message::decode(octets, ras_message::room::as_needed, false);
    note(lib_vstring(form, pack_values(message ? names[message->body.index()] : "?")));
    if (message)
        ras_seen.push_back(*message);
    return message;
}

void h323_rig::note_stream(packet frame) {
    using enum q931_type;
    static const std::map<q931_type, const char*> names = {{alerting, "ALERTING"},
                                                           {call_proceeding, "CALL-PROC"},
                                                           {progress, "PROGRESS"},
                                                           {setup, "SETUP"},
                                                           {connect, "CONNECT"},
                                                           {setup_acknowledge, "SETUP-ACK"},
                                                           {user_information, "USER-INFO"},
                                                           {disconnect, "DISCONNECT"},
                                                           {release_complete, "RELEASE"},
                                                           {facility, "FACILITY"},
                                                           {status_enquiry, "STATUS-ENQ"},
                                                           {information, "INFO"},
                                                           {status, "STATUS"}};
    frame.drop_head(tpkt_header_size);
    const auto message =
        frame.str().starts_with('\x08') ? q931_message::parse(frame) : std::nullopt;
    if (!message)
        return;
    if (!message->reference.length && message->user_user()) {
        const auto element = user_user_decode(message->user_user(), generic_layout::published);
        note_ras(element ? element->ras : packet(), "(%s)");
        return;
    }
    note(names.contains(message->type) ? names.at(message->type) : "?");
    q931_seen.push_back(*message);
}

std::string h323_rig::wire() {
    serial_queue_run();
    return std::exchange(wire_, {});
}

const q931_message& h323_rig::last(q931_type type) const {
    for (auto at = q931_seen.rbegin(); at != q931_seen.rend(); ++at)
        if (at->type == type)
            return *at;
    fail("no such message came");
}

user_user h323_rig::last_element(q931_type type) const {
    return user_user_decode(last(type).user_user(), generic_layout::published).value();
}

void h323_rig::close_all() {
    for (h323_device* box : {&a, &b}) {
        for (h323_registrar& each : box->registrars) {
            each.send(ras_event_registration_verify{.unregister = true});
            each.send(ras_event_stop{});
        }
        for (app_line& each : box->lines)
            each.close();
    }
}

std::string h323_rig::alive() {
    std::string kinds;
    for (const char* kind : {"h323_signaling", "h323_socket", "h323_call", "h323_call_user",
                             "h323_channel", "h323_gk_user", "h323_ras_client"})
        if (!mem_client_count_is(kind, 0))
            (kinds += kinds.empty() ? "" : " ") += kind;
    return kinds;
}

} // namespace tarv_os
