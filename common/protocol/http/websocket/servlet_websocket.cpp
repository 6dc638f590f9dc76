#include "common/lib/codec/base64.h"
#include "common/lib/crypto/sha.h"
#include "common/lib/str.h"
#include "common/protocol/http/servlet.h"
#include "common/protocol/http/websocket/ws_frame.h"

namespace tarv_os {

namespace {

// The upgrade headers of the client's request (RFC 6455, 4.2.1).
struct ws_handshake {
    bool upgrade = false;
    bool connection_upgrade = false;
    std::optional<std::string_view> key;
    std::optional<uint32_t> version;

    explicit ws_handshake(std::string_view lines) {
        while (!lines.empty()) {
            std::string_view value = str::take_line(lines);
            const std::string_view name = str::take_until(value, ":");
            value = str::trim(value);
            const auto is = [&](const char* known) { return str::equal_nocase(name, known); };
            if (is("Upgrade"))
                upgrade |= str::after_prefix(value, "websocket").has_value();
            else if (is("Connection"))
                connection_upgrade |= str::contains(str::to_lower(value), "upgrade");
            else if (is("Sec-WebSocket-Key") && !key)
                key = value;
            else if (is("Sec-WebSocket-Version") && !version)
                version = str::to_unsigned(value);
        }
    }

    std::string accept_value() const {
        sha1 digest;
        digest.update(*key);
        digest.update("258EAFA5-E914-47DA-95CA-C5AB0DC85B11");
        return base64_encode(digest.finish());
    }
};

} // namespace

// Carries text messages between the client and the session of its login.
class servlet_websocket final : public servlet {
public:
    MEM_CLASS(servlet_websocket, "servlet_websocket")

    explicit servlet_websocket(servlet_context& context) : servlet(context) { log("created"); }
    ~servlet_websocket() override {
        log("deleted");
        watch("_servlet_websocket");
    }

private:
    void login_ok() override {
        const ws_handshake asked(context.head.text);
        if (!asked.upgrade)
            return refuse("not implemented", "501 Not Implemented");
        if (!asked.connection_upgrade || !asked.key || !asked.version.value_or(0))
            return refuse("bad request", "400 Bad Request");
        if (asked.version != 13 && asked.version != 8)
            return refuse("unsupported version", "400 Bad Request",
                          "Sec-WebSocket-Version: 13, 8\r\n");
        open_ = true;
        context.send(packet(lib_string("HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\n"
                                       "Connection: Upgrade\r\nSec-WebSocket-Accept: %s\r\n\r\n",
                                       asked.accept_value())),
                     {}, piece::more);
        log("handshake complete, switch to WebSocket protocol");
    }

    void refuse(const char* why, const char* status, const char* fields = "") {
        log(lib_string("handshake error (%s)", why));
        context.send(
            packet(lib_string("HTTP/1.1 %s\r\nContent-length: 0\r\nConnection: Close\r\n%s\r\n",
                              status, fields)),
            {}, piece::more);
        context.send({}, {}, piece::last);
    }

    void recv_content(packet& input, bool) override {
        ws_frame frame;
        while (open_ && !close_received_) {
            const ws_frame::result read = frame.read(input);
            if (read == ws_frame::result::incomplete)
                break;
            open_ = read == ws_frame::result::complete && handle(frame);
        }
        if (close_received_)
            input = {};
        if (open_)
            return context.recv_more();
        log("close connection");
        context.send({}, {}, piece::last);
    }

    bool handle(ws_frame& frame) { // false if the client violates the protocol
        switch (frame.opcode) {
        case ws_opcode::text:
        case ws_opcode::continuation:
            return take_fragment(frame);
        case ws_opcode::close:
            log("recv close");
            close_received_ = true;
            context.send_message(std::move(frame.payload), true);
            return true;
        case ws_opcode::ping:
            log("recv ping");
            send(ws_opcode::pong, std::move(frame.payload));
            return true;
        case ws_opcode::pong:
            log("recv pong");
            return true;
        }
        log("recv unknown opcode");
        return false;
    }

    bool take_fragment(ws_frame& frame) {
        const bool continues = frame.opcode == ws_opcode::continuation;
        if (continues != static_cast<bool>(fragments_)) {
            log(lib_string("recv unexpected opcode (%s)", continues ? "continuation" : "text"));
            return false;
        }
        if (!continues)
            fragments_ = packet::empty_packet();
        fragments_.join(std::move(frame.payload));
        if (fragments_.length() > ws_frame::max_payload)
            return false;
        if (frame.fin) {
            log("recv message", fragments_);
            context.send_message(std::exchange(fragments_, {}), false);
        }
        return true;
    }

    void message(packet data, bool close) override {
        log(close ? "send message (closed)" : "send message", data);
        // A last message that is too long for a close frame is sent separately.
        if (!close || data.length() > ws_frame::max_control_payload)
            send(ws_opcode::text, std::exchange(data, {}));
        if (close)
            send(ws_opcode::close, std::move(data));
    }

    void send(ws_opcode opcode, packet payload) {
        if (packet frame = ws_frame{opcode, std::move(payload)}.write())
            context.send({}, std::move(frame), last_if(opcode == ws_opcode::close));
    }

    bool idle_close() override { return !open_; }

    void log(std::string_view what, const packet& message = {}) const {
        trace("servlet_websocket %x: %s", mem_stamp(this), what);
        if (message && trace)
            debug::dump_packet(message.copy_head(16384));
    }

    bool open_ = false;
    bool close_received_ = false;
    packet fragments_; // fragments of the current message; null between messages
};

static const servlet_kind_of<servlet_websocket> websocket_kind(httpfile_type::websocket,
                                                               {http_method::websocket});

} // namespace tarv_os
