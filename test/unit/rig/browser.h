// Clients that are connected to a PBX by a websocket.
#pragma once

#include "common/lib/crypto/sha.h"
#include "common/lib/document/json.h"
#include "test/unit/rig/pbx_rig.h"

namespace tarv_os {

// Connects to the PBX's sub-object for this type of client. The sub-object is named like the type.
class websocket_client : public serial {
public:
    websocket_client(started_pbx& at, const std::string& type, module_event_login login = {})
        : websocket_client(with_object(at, type), type, std::move(login)) {}
    websocket_client(serial& pbx, const std::string& type, module_event_login login = {})
        : serial("CLIENT"), pbx_(pbx) {
        login.module = type;
        login.create_session = true;
        send(pbx_, std::move(login));
        serial_queue_run();
    }
    ~websocket_client() override { log_out(); }

    // Sends a message. Returns everything that has arrived since the last call, or "(closed)" if
    // the connection has ended.
    std::string say(std::string_view message) {
        send(pbx_, module_event_message{.data = packet(message), .context = result.context});
        return received();
    }
    std::string received() {
        serial_queue_run();
        return std::exchange(received_, {});
    }
    void log_out() {
        send(pbx_, module_event_logout{.context = result.context});
        serial_queue_run();
    }

    module_event_login_result result;

private:
    static serial& with_object(started_pbx& at, const std::string& type) {
        modman::cmd_cmdline(
            lib_string("%s %s %s", at.pbx().module().instance_name(), type, type).c_str());
        return at.pbx().own_serial();
    }
    void serial_event(serial*, event& e) override {
        if (auto* answer = e.as<module_event_login_result>())
            result = std::move(*answer);
        else if (const auto* message = e.as<module_event_message>())
            received_ += message->data.str() + (message->close ? "(closed)" : "");
    }

    serial& pbx_;
    std::string received_;
};

class browser final : public websocket_client {
public:
    explicit browser(started_pbx& at, module_event_login login = {})
        : websocket_client(at, "pbx_websocket", std::move(login)) {}
    explicit browser(serial& pbx) : websocket_client(pbx, "pbx_websocket") {}

    // Logs in: requests a challenge and answers it.
    std::string log_in(const std::string& user, const std::string& password) {
        json_io challenge(say(R"({"messageType":"Login"})"));
        challenge.decode();
        const auto digest = [&](const char* whose) {
            sha256 made;
            made.update(lib_string("tarvelonics:%s:%s:%s:%s:%s:7:%u", whose,
                                   challenge.get_string(0, "realm"),
                                   challenge.get_string(0, "sessionId"), user, password,
                                   challenge.get_unsigned(0, "nonce")));
            return lib_string("%H", made.finish());
        };
        server_digest = digest("ServerAuth");
        json_io login;
        const json_io::index top = login.add_object(json_io::none, nullptr);
        login.add_string(top, "messageType", "Login");
        login.add_string(top, "username", user);
        login.add_unsigned(top, "nonce", 7);
        login.add_string(top, "digest", digest("ClientAuth"));
        return say(login.encode().str());
    }
    std::string server_digest; // digest with which the PBX proves its identity

    // Sends a media command for the first line. Its SDP has media at the given port, and many
    // attributes, as the SDP of real browsers.
    std::string send_media(const char* command, int channel, int port) {
        std::string attributes;
        for (int i = 0; i < 97; ++i)
            attributes += "a=ssrc:" + std::string(73, '1') + R"(\r\n)";
        return summary_of(say(
            lib_string(R"({"messageType":"SigChannels","id":1,"channelId":%u,"command":"%s","sdp":)"
                       R"("v=0\r\no=- 1 1 IN IP4 192.0.2.1\r\ns=-\r\nt=0 0\r\na=ice-pwd:hidden\r\n)"
                       R"(c=IN IP4 192.0.2.1\r\nm=audio %u RTP/AVPF 8\r\n%s"})",
                       channel, command, port, attributes)));
    }
    std::string received_media() { return summary_of(received()); }

private:
    // Shortens a media message to its command and first port: "Offer 4000". Returns other messages
    // unchanged.
    static std::string summary_of(const std::string& message) {
        constexpr std::string_view command = "\"command\":\"", media = "m=audio ";
        const size_t at = message.find(command), port = message.find(media);
        if (at == message.npos)
            return message;
        std::string_view word = std::string_view(message).substr(at + command.size());
        return std::string(str::take_until(word, "\"")) +
               (port == message.npos
                    ? ""
                    : lib_string(" %u", str::to_unsigned(message.substr(port + media.size()))));
    }
};

} // namespace tarv_os
