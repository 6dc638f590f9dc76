#include "test/unit/rig/web_pc.h"

#include "test/unit/protocol/http/web_rig.h"

namespace tarv_os {

using namespace web_test;

// The connection for a single HTTP request or for a websocket.
class web_pc::connection final : public serial {
public:
    connection(memory_host& host, const ip_addr& server, serial* client, std::string request)
        : serial("PC"), host_(host), client_(client), request_(std::move(request)),
          socket_(host.create_socket(socket_type::stream, socket_option::auto_recv, *this, 0, "PC",
                                     false)) {
        send(*socket_, socket_event_connect{server, 80});
    }
    ~connection() override { host_.drop(socket_); }

    context_t websocket = 0; // account of the program that uses the websocket

    void send_text(const std::string& message) { write(masked(0x81, message)); }
    void close() {
        if (socket_)
            send(*socket_, socket_event_shutdown{});
    }

private:
    void serial_event(serial*, event& e) override {
        if (e.is<socket_event_connect_complete>()) {
            write(request_);
            send(*socket_, whatever_comes);
        } else if (auto* bytes = e.as<socket_event_recv_result>()) {
            received_ += bytes->data.str();
            if (websocket)
                read_messages();
            if (bytes->result != socket_event_recv_result::closed)
                return send(*socket_, whatever_comes);
            host_.drop(socket_);
            if (!websocket)
                send(client_,
                     module_event_cmd_result{packet(
                         status_of(received_) == 200 ? body_of(received_)
                                                     : lib_string("(%u)", status_of(received_)))});
        }
    }

    void write(const std::string& bytes) {
        if (socket_)
            send(*socket_, socket_event_send{packet(bytes)});
    }

    void read_messages() {
        if (const size_t end = received_.find("\r\n\r\n"); !upgraded_ && end != received_.npos) {
            upgraded_ = status_of(received_) == 101;
            received_.erase(0, end + 4);
            send(client_,
                 module_event_login_result{.context = upgraded_ ? websocket : 0, .ok = upgraded_});
        }
        while (upgraded_ && received_.size() >= 2) {
            const auto byte = [&](size_t at) { return static_cast<uint8_t>(received_[at]); };
            const bool is_long = byte(1) == 126;
            const size_t head = is_long ? 4 : 2;
            const size_t size =
                is_long && received_.size() >= head ? byte(2) << 8 | byte(3) : byte(1);
            if (received_.size() < head + size)
                return;
            send(client_, module_event_message{.data = packet(received_.substr(head, size)),
                                               .close = byte(0) == 0x88,
                                               .context = websocket});
            received_.erase(0, head + size);
        }
    }

    static inline const socket_event_recv whatever_comes{INT32_MAX, socket_event_recv::partial};

    memory_host& host_;
    const serial_ref client_;
    const std::string request_;
    serial_ptr<socket> socket_;
    std::string received_;
    bool upgraded_ = false;
};

web_pc::web_pc(memory_host& host, const ip_addr& server, std::string module)
    : serial("PC"), host_(host), server_(server), module_(std::move(module)) {}

web_pc::~web_pc() {
    switch_off();
}

void web_pc::switch_off() {
    connections_.clear();
    serial_queue_run();
}

void web_pc::serial_event(serial* sender, event& e) {
    if (const auto* login = e.as<module_event_login>())
        return log_in(sender, *login);
    if (const auto* line = e.as<module_event_cmd>())
        return command(sender, *line);
    if (const auto* message = e.as<module_event_message>())
        return accounts_.at(message->context).websocket->send_text(message->data.str());
    if (const auto* logout = e.as<module_event_logout>(); logout && logout->context) {
        if (connection* open = accounts_.at(logout->context).websocket)
            open->close();
        accounts_.erase(logout->context);
    }
}

web_pc::connection& web_pc::open(serial* client, std::string request) {
    return *connections_.emplace_back(new connection(host_, server_, client, std::move(request)));
}

void web_pc::log_in(serial* client, const module_event_login& e) {
    const context_t context = ++last_account_;
    account& made = accounts_[context];
    made.path = "/" + module_ + "/";
    if (e.module)
        made.path += std::string(e.module.view()) + "/";
    if (e.user)
        made.credentials = basic(lib_string("%s:%s", e.user.view(), e.password.view()));
    if (!e.module.view().starts_with("pbx_"))
        return send(client, module_event_login_result{.context = context});
    made.websocket = &open(
        client, request("GET " + made.path + "websocket",
                        made.credentials + websocket_upgrade + "Sec-WebSocket-Version: 13\r\n"));
    made.websocket->websocket = context;
}

void web_pc::command(serial* client, const module_event_cmd& e) {
    constexpr const char* one_request = "Connection: close\r\n";
    const std::string line = e.data.str();
    if (e.context) {
        const account& who = accounts_.at(e.context);
        open(client,
             request("POST " + who.path + "user.soap", who.credentials + one_request, line));
        return;
    }
    // Turns a command such as "CLIENT pbx-client-message /message login /username anna" into a URL.
    std::string_view rest = line;
    std::string target = "GET /" + module_ + "/";
    target += str::take_until(rest, " ");
    target += "/";
    target += str::take_until(rest, " ");
    for (char separator = '?'; !rest.empty(); separator = '&') {
        rest.remove_prefix(1);
        const std::string_view name = str::take_until(rest, " ");
        (target += separator) += name;
        (target += '=') += str::take_until(rest, " ");
    }
    open(client, request(target, one_request));
}

} // namespace tarv_os
