#include "common/protocol/http/http.h"

#include "common/lib/str.h"
#include "common/os/log_events.h"
#include "common/os/vars.h"
#include "common/protocol/http/tftp.h"
#include "common/protocol/http/webdav/webdav_share.h"

namespace tarv_os {

constexpr size_t http_session_limit = 4096;
constexpr size_t http_backlog_limit = 99;
constexpr size_t http_sessions_shown = 50;
constexpr uint32_t http_random_ticks = 30000;

static module_of<http> module_http("http");

// The file that redirects a browser, requested with the argument "redirect". It needs no login,
// because it has no content of its own.
static const httpfile http_redirection("ser.txt", httpfile_type::static_file,
                                       httpfile_flag::is_public | httpfile_flag::always_public);

// Returns the argument at the index; null if the options begin before it.
static const char* http_argument(arguments args, size_t index) {
    const auto options = std::ranges::find_if(args, [](const char* word) { return *word == '/'; });
    return index < static_cast<size_t>(options - args.begin()) ? args[index] : nullptr;
}

static socket_provider* http_provider(arguments args, size_t index) {
    return modman::find_interface<socket_provider>(http_argument(args, index));
}

http::http(arguments args)
    : module_entity(args[0]), serial("HTTP", mem_stamp_of_block(this), false, this),
      listeners_{{{"HTTP4_LISTEN", "HTTP4_REQUEST", false, http_provider(args, 2)},
                  {"HTTP6_LISTEN", "HTTP6_REQUEST", false, http_provider(args, 3)},
                  {"HTTPS_LISTEN", "HTTPS_REQUEST", true, http_provider(args, 4)}}},
      commands_(modman::find_interface<cmdx>(http_argument(args, 5))),
      home_argument_(http_argument(args, 6) ? args[6] : "home.htm"),
      port_(this, "port", listeners_[0].provider ? listeners_[0].provider->http_port() : 80),
      https_port_(this, "https-port",
                  listeners_[0].provider ? listeners_[0].provider->https_port() : 443),
      webdav_(webdav_share::of_device()), unauthenticated_([this](unauthenticated_peer& one) {
          drop(connected_, static_cast<http_request&>(one));
      }) {
    debug::printf("%s: max. %u sessions", instance_name(), http_session_limit);
    if (!httpfile::dropped().empty())
        debug::printf("%s: DROPPED FILE \"%s\"", instance_name(), httpfile::dropped());
    for (listener& each : listeners_)
        if (each.provider)
            each.socket = each.provider->create_socket(socket_type::stream, 0, *this, 0,
                                                       each.socket_name, false);
    settings_.realm =
        lib_string("%.22s-%s", kernel::get_product_short(), kernel::get_serial_short())
            .substr(0, 31);
    renew_nonces();
    settings_.home = home_argument_;
    if (listeners_[0].provider)
        tftp_ = std::make_unique<tftp>(*this, *listeners_[0].provider);

    read_options(args);
    store_ports(80, 443);
    listen(scheme::http);
    listen(scheme::https);
    if (tftp_ && tftp_enabled_)
        tftp_->enable();
}

http::~http() {
    for (const listener& each : listeners_)
        if (each.socket)
            send(each.provider.get(), serial_event_close{each.socket});
}

void http::renew_nonces() {
    for (uint32_t& number : settings_.random)
        number = kernel::get_random();
    proofs_.clear(); // the recorded responses belong to the old nonces
    random_timer_.start(http_random_ticks);
}

void http::serial_timeout(context_t) {
    renew_nonces();
}

void http::serial_event(serial* sender, event& e) {
    if (dispatch<&http::on_listen_result, &http::on_close, &http::on_cmd>(*this, e, sender))
        return;
    if (auto* line = e.as<log_event_packet>(); line && syslog_)
        syslog_->show_log(std::move(line->data));
    else if (e.is<module_event_config_result>())
        config_result(*this);
    else if (serial_is_alive(sender))
        answer(*sender, e);
}

bool http::begin_syslog(http_request& request) {
    if (syslog_)
        return false;
    syslog_ = &request;
    return true;
}

void http::end_syslog(const http_request& request) {
    if (shows_syslog(request))
        syslog_ = {};
}

// ---- Options

void http::read_options(arguments args) {
    filter_ = {};
    settings_.public_paths = {};
    parse(args);
    if (!ip_addr_is_any(filter_addr_)) {
        filter_.add_first(filter_addr_, filter_mask_);
        filter_addr_.reset();
        filter_mask_.reset();
    }
    trace = trace_;
    settings_.http_trace = http_trace_;
    settings_.cfg_trace = cfg_trace_;
    settings_.servlet_trace = servlet_trace_;
    settings_.basic_allowed = !no_basic_;
    settings_.force_https = force_https_;
    settings_.protect_all = protect_all_;
    settings_.https_port = https_port_;
    choose_home();
}

void http::parse_option_unknown(arguments rest) {
    const std::string_view option = rest[0];
    const std::string_view value = rest.size() > 1 ? rest[1] : "";
    const bool is_next_option = value.starts_with('/') && !str::contains(value, ",");
    if (option == "/cf_public" && !is_next_option)
        settings_.public_paths.read(value);
    else if (option == "/filter" && !is_next_option)
        filter_.read(value);
}

// A home page in a directory is served by a redirection, so that its relative links work.
void http::choose_home() {
    const std::string_view home = home_.value();
    const size_t slash = home.rfind('/');
    if (home.empty() || !kernel::get_xml_info())
        settings_.home = home_argument_;
    else if (slash != home.npos && httpfile::find(home.substr(slash + 1)))
        settings_.home = lib_string("ser.txt?redirect=%s", home);
}

// The stored variables survive a restart, so a return to the default port must be stored, too.
void http::store_ports(uint32_t stored_port, uint32_t stored_https_port) const {
    const auto store = [&](const char* name, uint32_t port) {
        if (the_vars)
            the_vars->create_text(instance_name(), name, -1, std::to_string(port));
    };
    if (plain_port() != stored_port)
        store("HTTP-PORT", plain_port());
    if (https_port_ != stored_https_port)
        store("HTTPS-PORT", https_port_);
}

void http::listen(scheme which) {
    const bool https = which == scheme::https;
    const auto port = static_cast<uint16_t>(https ? https_port_ : port_);
    for (const listener& each : listeners_) {
        if (!each.socket || each.https != https)
            continue;
        send(*each.socket, socket_event_bind{.port = port});
        send(*each.socket, socket_event_listen{});
    }
}

void http::move_port(scheme which) {
    for (http_request& request : connected_)
        if (request.https() == (which == scheme::https))
            request.abort();
    listen(which);
}

bool http::configure(arguments args) {
    const uint32_t port = port_, https_port = https_port_, stored_port = plain_port();
    const bool tftp_enabled = tftp_enabled_;
    const text home = home_;
    read_options(args);
    store_ports(stored_port, https_port);
    if (port != port_)
        move_port(scheme::http);
    if (https_port != https_port_)
        move_port(scheme::https);
    for (http_request& request : connected_)
        if (!filter_.admits(request.client))
            request.abort();
    reset_required |= tftp_enabled != tftp_enabled_ || home != home_.value();
    return !reset_required;
}

// ---- Connections

bool http::make_room_for(const ip_addr& peer) {
    const bool passes = filter_.admits(peer);
    settings_.http_trace("%s %a", passes ? "match" : "MISmatch", peer);
    if (!passes)
        return false;
    if (connected_.count() + pending_.count() < http_session_limit)
        return true;
    if (unauthenticated_.end_oldest())
        return true;
    debug::printf("http: session limit (%u) exceeded", http_session_limit);
    return false;
}

void http::drop(request_list& from, http_request& request) {
    dropped_.put_tail(from.remove(request)).abort();
}

void http::on_listen_result(socket_event_listen_result& e, serial* sender) {
    const auto at = std::ranges::find(listeners_, sender,
                                      [](const listener& each) { return each.socket.get(); });
    const bool misrouted = !sender || at == listeners_.end();
    if (misrouted)
        debug::printf("http: reject misrouted request");
    if (misrouted || !make_room_for(e.remote_addr) || !commands_)
        return send(serial_ref(sender), socket_event_accept{});

    auto request = std::make_unique<http_request>(
        *this, *commands_,
        http_request::origin{at->request_name, *at->provider, *sender, e.remote_addr, e.local_addr,
                             at->https});
    if (pending_.count() > http_backlog_limit) {
        debug::printf("http: backlog limit (%u) exceeded", http_backlog_limit);
        drop(pending_, *pending_.first());
    }
    pending_.put_tail(std::move(request));
}

bool http::connected(http_request& request) {
    auto accepted = pending_.remove(request);
    if (!accepted)
        return false;
    connected_.put_tail(std::move(accepted));
    unauthenticated_.add(request);
    settings_.http_trace("http: session connected (%u connected, %u pending)", connected_.count(),
                         pending_.count());
    return true;
}

void http::on_close(serial_event_close& e, serial*) {
    if (auto* request = alive_as<http_request>(e.closing))
        for (auto* list : {&connected_, &pending_, &dropped_})
            if (list->remove(*request))
                return;
}

// ---- Commands

void http::on_cmd(module_event_cmd& e, serial* sender) {
    if (!serial_is_alive(sender))
        return;
    std::string line = e.data.str();
    const auto cut = lib_tokenize(line.data(), 1024, word_rule::quotes_and_groups);
    const arguments words = cut.words;
    const std::string_view command = words.empty() ? "dump" : words[0];
    packet result = packet::empty_packet();
    if (command == "dump")
        result = httpfile::list();
    else if (command == "xml-info")
        result = xml_info(words);
    else if (command == "form" && words.size() > 1 &&
             mod_form(*this, *sender, instance_name(), words.subspan(1)))
        return;
    send(*sender, module_event_cmd_result{.data = std::move(result)});
}

void http::form_option_unknown(arguments group, config_lines& lines) {
    form_.read(group, lines);
}

packet http::xml_info(arguments words) {
    xml_io document;
    const xml_io::index info = document.add_tag(xml_io::none, "info");
    xml_form(document, info, words);
    if (modman::find("CF0"))
        document.add_attrib(info, "modes", "fileio");
    document.add_flag(info, "tls", listeners_[2].provider);
    settings_.public_paths.write(document, info);
    filter_.write(document, info);

    size_t shown = 0;
    for (const http_request& request : connected_) {
        if (++shown > http_sessions_shown) {
            const xml_io::index others = document.add_tag(info, "session");
            for (const char* name : {"url", "addr", "requests"})
                document.add_attrib(others, name, "...");
            break;
        }
        request.write_status(document, info);
    }
    return document.encode();
}

} // namespace tarv_os
