#include "common/protocol/h323/provider/h323.h"

#include "common/lib/crypto/digest.h"
#include "common/lib/crypto/sha.h"
#include "common/lib/str.h"
#include "common/os/log_events.h"
#include "common/protocol/h323/call/h323_call.h"
#include "common/protocol/h323/gatekeeper/h323_gk_user.h"
#include "common/protocol/h323/gatekeeper/h323_ras.h"
#include "common/protocol/h323/provider/h323_signaling.h"
#include "common/protocol/h323/ras/ras_endpoint.h"

namespace tarv_os {

static module_of<h323> module_h323("h323");

// ---- Lifetime

h323::h323(arguments start_line)
    : module_entity(start_line[0]), voip_provider("H323", *this),
      idle_connections([](unauthenticated_peer& one) { static_cast<h323_socket&>(one).abort(); }) {
    const auto word = [&](size_t i) { return i < start_line.size() ? start_line[i] : nullptr; };
    size_t place = 2;
    for (const h323_transport which :
         {h323_transport::tcp, h323_transport::tls, h323_transport::tcp6, h323_transport::tls6})
        sockets_[static_cast<size_t>(which)] =
            modman::find_interface<socket_provider>(word(place++));
    log_ = modman::find_serial(word(place++));
    commands_ = modman::find_interface<cmdx>(word(place));
    use(h323_options::parse(start_line));
}

h323::~h323() = default;

bool h323::configure(arguments start_line) {
    h323_options wanted = h323_options::parse(start_line);
    h323_lasting_options& lasting = wanted;
    const bool needs_restart = lasting != options_;
    lasting = options_;
    use(wanted);
    return !needs_restart;
}

void h323::use(const h323_options& options) {
    options_ = options;
    h225_version_ = options_.h225_version;
    trace = options_.trace;
    if (gatekeeper_)
        gatekeeper_->set_trace(options_.ras_trace);
    for (h323_signaling& each : started_)
        each.apply_trace();
}

void h323::serial_event(serial* sender, event& e) {
    using port = h323_shared_port;
    if (!dispatch<&h323::on_delete, &h323::on_close, &h323::on_stop>(*this, e, sender) &&
        !dispatch<&port::on_caller, &port::on_listen_cancelled>(shared_port_, e, sender))
        answer(*sender, e);
}

void h323::on_delete(sig_event_delete& e, serial*) {
    if (h323_call* ended = e.call)
        ended->signaling().calls().remove(*ended);
}

void h323::on_stop(module_event_stop& e, serial*) {
    constexpr uint16_t registrations = 3;
    if (e.what != registrations)
        return;
    if (gatekeeper_)
        gatekeeper_->unregister_all();
    for (h323_signaling& each : started_)
        if (ras_endpoint* ras = each.ras())
            ras->device_stops();
}

// ---- Signalings

signaling* h323::create_voip_signaling(const signaling_config& config) {
    h323_settings settings(config);
    settings.fix = options_.fix;
    if (h323_signaling* old = find_signaling(config.existing); old && old->reuse(settings, config))
        return old;

    auto made = std::make_unique<h323_signaling>(*this, std::move(settings), config);
    if (config.user)
        made->bind(*config.user, config.context);
    return &signalings_.put_tail(std::move(made));
}

h323_signaling* h323::find_signaling(serial* candidate) const {
    auto* found = alive_as<h323_signaling>(candidate);
    return found && &found->provider() == this ? found : nullptr;
}

void h323::signaling_started(h323_signaling& one) {
    started_.put_tail(one);
    if (one.settings().uses_shared_port())
        shared_port_.add_user();
}

void h323::on_close(serial_event_close& e, serial*) {
    h323_signaling* closing = find_signaling(e.closing);
    if (!closing || !closing->close())
        return;
    if (closing->has_started() && closing->settings().type == voip_type::gateway)
        shared_port_.remove_user();
    signalings_.remove(*closing);
}

template <class Change>
void h323::change(signaling& of, Change settings) {
    if (h323_signaling* own = find_signaling(&of))
        settings(own->settings());
}

void h323::set_stun_server(signaling& of, const char* server) {
    change(of, [&](h323_settings& s) { s.stun_server = server; });
}

void h323::set_user_agent(signaling& of, const char* product) {
    change(of, [&](h323_settings& s) { s.product = product; });
}

void h323::set_peer_name(signaling& of, const char* name) {
    change(of, [&](h323_settings& s) { s.peer_name = str::view(name).empty() ? nullptr : name; });
}

void h323::set_password(signaling& of, const char* password) {
    change(of, [&](h323_settings& s) {
        if (s.has(voip_option::h235_srtp))
            s.media_key = des_key_from_password(str::view(password));
    });
}

void h323::tune(signaling& of, const signaling_tuning& how) {
    change(of, [&](h323_settings& s) { s.tune(how); });
}

// ---- Shared resources

socket_provider* h323::sockets(h323_transport which) const {
    return sockets_[static_cast<size_t>(which)];
}

void h323::log(const h323_log_entry& entry) {
    if (options_.log && log_)
        send(*log_, log_event_packet_prefix(entry.source, 0, packet(entry.line())));
}

uint16_t h323::next_call_reference() {
    return last_call_reference_ = last_call_reference_ % max_call_reference + 1;
}

context_t h323::add_connection(h323_socket& connection) {
    connections_.emplace(++last_connection_, &connection);
    return last_connection_;
}

h323_socket* h323::find_connection(context_t number) const {
    const auto place = connections_.find(number);
    return place == connections_.end() ? nullptr : place->second;
}

octets h323::protect_password(const char* password) {
    if (str::view(password).empty())
        return {};
    return octets(digest_of<sha1>(std::string_view(password)));
}

bool h323::check_private_addr(const ip_addr& addr) {
    socket_provider* ip = sockets(h323_transport::tcp);
    return ip && ask(*ip, socket_event_addr_check_private{.addr = addr}).result;
}

bool h323::check_local_addr(const ip_addr& addr) {
    socket_provider* ip = sockets(h323_transport::tcp);
    return ip && ask(*ip, socket_event_addr_check_local{.addr = addr}).result;
}

// ---- The gatekeeper

serial* h323::create_gatekeeper(const char* id, serial& user, context_t context,
                                const char* second_id) {
    h323_gk_user& made =
        gatekeeper_users_.put_tail(std::make_unique<h323_gk_user>(*this, id, second_id));
    made.bind(user, context);
    return &made;
}

h323_ras& h323::start_gatekeeper() {
    if (!gatekeeper_) {
        gatekeeper_ = std::make_unique<h323_ras>(*this);
        send(*gatekeeper_, ras_event_start{});
    }
    return *gatekeeper_;
}

} // namespace tarv_os
