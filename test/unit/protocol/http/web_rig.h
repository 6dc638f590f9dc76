// A device with a web server, and a second host from which tests send requests.
#pragma once

#include "common/lib/codec/base64.h"
#include "common/protocol/http/http.h"
#include "common/protocol/soap/json_ws.h"
#include "common/protocol/soap/soap_ws.h"
#include "test/unit/rig/command_service.h"
#include "test/unit/rig/memory/memory_files.h"
#include "test/unit/rig/memory/memory_network.h"
#include "test/unit/rig/memory/memory_vars.h"
#include "test/unit/rig/stack_rig.h"

#include <random>

namespace tarv_os::web_test {

inline const ip_addr box_addr = ip_addr::v4(192, 0, 2, 1);
inline const ip_addr pc_addr = ip_addr::v4(192, 0, 2, 9);

inline std::string basic(std::string_view user_and_password) {
    return "Authorization: Basic " + base64_encode(user_and_password) + "\r\n";
}
inline const std::string anna = basic("anna:secret");

// A request such as "GET /a", with further header lines and a body.
inline std::string request(std::string_view line, std::string_view fields = anna,
                           std::string_view body = "") {
    return lib_string("%s HTTP/1.1\r\nHost: box.example\r\n%s%s\r\n", line, fields,
                      body.empty() ? "" : lib_string("Content-Length: %u\r\n", body.size()))
        .append(body);
}

inline int status_of(const std::string& answer) { // 0 if there is no answer
    return answer.size() > 9 ? str::to_int(answer.substr(9), 10) : 0;
}

inline std::string body_of(const std::string& answer) { // joins the chunks of a chunked answer
    const size_t end = answer.find("\r\n\r\n");
    if (end == answer.npos)
        return "(no header)";
    std::string_view rest = std::string_view(answer).substr(end + 4);
    if (!str::contains(answer.substr(0, end), "chunked"))
        return std::string(rest);
    std::string body;
    while (const size_t size = str::to_unsigned(str::take_line(rest), 16)) {
        body += rest.substr(0, size);
        rest.remove_prefix(size + 2);
    }
    return rest == "\r\n" ? body : body + "(no end)";
}

// The handshake of RFC 6455, 1.3, except for its version.
inline const std::string websocket_upgrade =
    "Upgrade: websocket\r\nConnection: keep-alive, Upgrade\r\n"
    "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n";

inline std::string frame(int first_byte, const std::string& payload, const std::string& mask = "") {
    std::string bytes(1, static_cast<char>(first_byte));
    const size_t size = payload.size();
    bytes += static_cast<char>((mask.empty() ? 0 : 0x80) | std::min<size_t>(size, 126));
    if (size > 125)
        bytes += {static_cast<char>(size >> 8), static_cast<char>(size)};
    bytes += mask;
    for (size_t i = 0; i < size; ++i)
        bytes += static_cast<char>(payload[i] ^ (mask.empty() ? 0 : mask[i % 4]));
    return bytes;
}

inline std::string masked(int first_byte, const std::string& payload) {
    return frame(first_byte, payload, "\x37\xfa\x21\x3d");
}

inline std::string numbered_bytes(size_t count) { // returns bytes in which no two parts are equal
    std::string bytes;
    while (bytes.size() < count)
        bytes += std::to_string(bytes.size()) + ",";
    return bytes.substr(0, count);
}

// Returns the lengths of the body pieces passed to servlets, as traced by a server with
// /http-trace.
inline std::vector<uint32_t> body_pieces(std::string_view trace) {
    constexpr std::string_view shown = "recv_content(";
    std::vector<uint32_t> lengths;
    for (size_t at; (at = trace.find(shown)) != trace.npos;) {
        trace.remove_prefix(at + shown.size());
        lengths.push_back(str::to_unsigned(trace.substr(0, trace.find(' '))));
    }
    return lengths;
}

// Damages a message: changes, adds or removes up to three bytes, or cuts off the end.
inline std::string damaged(std::string bytes, std::minstd_rand& chance) {
    constexpr std::string_view telling = "\r\n \"%/\\.:;=-?<9\xff";
    for (auto faults = chance() % 4; faults-- && !bytes.empty();) {
        const size_t at = chance() % bytes.size();
        const size_t gone = chance() % 9 ? chance() % 2 : bytes.size();
        const char added = chance() % 4 ? telling[chance() % telling.size()] : '\0';
        bytes.replace(at, gone, chance() % 2, added);
    }
    return bytes;
}

// A service with the user "anna", which offers SOAP and JSON over websockets.
struct site final : modular, soap_ws_appl, json_ws_appl {
    static inline constinit soap_ws_methods soap_methods;
    static inline constinit json_ws_methods json_methods;

    explicit site(arguments args)
        : modular(args[0], "SITE"), soap_ws_appl(*this, "http://site.example", soap_methods),
          json_ws_appl(*this, json_methods) {}
    ~site() override { delete_objects(); }

    bool configure(bool, arguments) override { return true; }
    modular_account lookup(const char* user, bool, uint8_t) override {
        return str::view(user) == "anna" ? modular_account{"anna", "secret"} : modular_account{};
    }
    modular_session* login(modular_login& e) override {
        if (!opens_sessions)
            return nullptr;
        if (speaks_json)
            return &add_session(std::make_unique<json_ws_session>(*this, e.client));
        return &add_session(std::make_unique<soap_ws_session>(*this, e.client));
    }
    packet xml_cmd(serial&, arguments, const char*, const ip_addr&) override {
        return packet("ok\r\n");
    }

    bool speaks_json = false;
    bool opens_sessions = true; // false: it only has ordinary users
};
inline modular_of<site> site_kind("test_web_site");

struct web_rig {
    explicit web_rig(const std::string& options = "") {
        kernel.random = 0x12345678;
        commands->device_module = "SITE";
        start_server("NET - - CMD " + options);
    }
    ~web_rig() {
        peer.reset();
        serial_queue_run();
        server.reset();
        serial_queue_run();
    }

    void start_server(const std::string& arguments) {
        server.reset();
        serial_queue_run();
        server = start_module<http>("http", "HTTP0", "0 " + arguments);
        serial_queue_run();
    }

    // Sends a request, and returns the answer. Uses the previous connection if it is still open.
    std::string ask(std::string_view bytes) {
        if (!peer || !peer->connected())
            connect();
        peer->write(bytes);
        return peer->read();
    }
    bool connect(uint16_t port = 80) { return peer.emplace(pc).connect({box_addr, port}); }

    stack_kernel kernel;
    running_time time;
    memory_vars vars;
    memory_network net;
    memory_host& box = net.add_host("NET", box_addr);
    memory_host& pc = net.add_host("PC", pc_addr);
    const std::unique_ptr<site> module = start_module<site>("test_web_site", "SITE", "0");
    const std::unique_ptr<command_service> commands = command_service::start("CMD");
    const std::unique_ptr<memory_files> drive = memory_files::start("CF0");
    std::unique_ptr<http> server;
    std::optional<memory_peer> peer;
};

// Returns the names of those memory classes that still have objects.
inline std::string living(std::initializer_list<const char*> classes) {
    std::string names;
    for (const char* name : classes)
        if (!mem_client_count_is(name, 0))
            names += lib_string("%s ", name);
    return names;
}

} // namespace tarv_os::web_test
