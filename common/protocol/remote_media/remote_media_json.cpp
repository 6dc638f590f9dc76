// The module for remote media servers that use JSON over a websocket, without ICE:
//     remote_media_json RM 0 [/noauth]
#include "common/os/config.h"
#include "common/os/open_account.h"
#include "common/protocol/remote_media/remote_media_call.h"
#include "common/protocol/remote_media/remote_media_module.h"
#include "common/protocol/soap/json_ws.h"

namespace tarv_os {

namespace {

// ---- Parameters and results

void write_members(json_io& out, json_io::index to, const remote_media_event_channel& e) {
    out.add_string(to, "displayname", e.displayname);
    out.add_string(to, "stunServer", e.stun_server);
}

void write_members(json_io& out, json_io::index to, const remote_media_event_connect& e) {
    out.add_int(to, "Codec", e.codec);
    if (!e.channels)
        return;
    const json_io::index all = out.add_array(to, "Channels");
    for (const coder_entry& entry : channels::decode(e.channels).coders) {
        const json_io::index one = out.add_object(all, nullptr);
        out.add_string(one, "coder", entry.coder ? coder_name(entry.coder) : nullptr);
        visit_coder_entry(entry, [&](const char* name, const auto& value) {
            if constexpr (address_member<decltype(value)>) {
                if (!ip_addr_is_any(value))
                    out.add_ip(one, name, value);
            } else if (value) {
                out.add_int(one, name, static_cast<int32_t>(value));
            }
        });
    }
}

void write_members(json_io& out, json_io::index to, const remote_media_event_disconnect& e) {
    out.add_int(to, "Codec", e.codec);
    out.add_bool(to, "Reconnecting", e.reconnecting);
}

void write_members(json_io&, json_io::index, const remote_media_event_delete&) {}

channels read_offer(const json_io& in, json_io::index all) {
    channels codec;
    for (json_io::index at = 0, one; (one = in.next_object(all, at)) != json_io::none;) {
        coder_entry entry{.coder = coder_from_name(in.get_string(one, "coder"))};
        visit_coder_entry(entry, [&]<class T>(const char* name, T& value) {
            if constexpr (address_member<T>)
                value = in.get_ip(one, name);
            else
                value = static_cast<T>(in.get_int(one, name));
        });
        codec.add_coder(entry);
    }
    return codec;
}

void read_offers(const json_io& in, json_io::index message,
                 remote_media_event_channel_result& into) {
    into.channels.fill(channels{}.encode());
    if (message == json_io::none)
        return;
    into.default_active = in.get_bool(message, "defaultActive");
    const json_io::index offers = in.get_array(message, "CodecChannels");
    json_io::index at = 0;
    for (packet& offer : into.channels) {
        const json_io::index all = offers == json_io::none ? offers : in.next_array(offers, at);
        if (all == json_io::none)
            break;
        offer = read_offer(in, all).encode();
    }
}

// ---- The module and its objects

template <class Request>
class json_media_call final : public remote_media_call<Request, json_encoding, json_ws_call> {
public:
    using base = remote_media_call<Request, json_encoding, json_ws_call>;
    MEM_CLASS(json_media_call, base::memory_class)
    using base::base;

private:
    void write(json_io& document, json_io::index message) override {
        write_members(document, message, this->request_);
    }
    void response(const json_io& document, json_io::index message, const char* type) override {
        this->answered(type, message != json_io::none && document.get_string(message, "error"),
                       [&](auto& result) { read_offers(document, message, result); });
    }
};

struct remote_media_json_connection final
    : remote_media_connection_of<json_ws_session, json_media_call> {
    MEM_CLASS(remote_media_json_connection, "remote_media_json_connection")
    using remote_media_connection_of::remote_media_connection_of;
};

struct remote_media_json_session final : remote_media_session {
    MEM_CLASS(remote_media_json_session, "remote_media_json_session")
    using remote_media_session::remote_media_session;
};

constinit json_ws_methods no_json_methods;

class remote_media_json final : public remote_media_module, json_ws_appl, config_context {
public:
    MEM_CLASS(remote_media_json, "remote_media_json")

    explicit remote_media_json(arguments args)
        : remote_media_module(args), json_ws_appl(*this, no_json_methods) {}
    ~remote_media_json() override { delete_sessions(); }

private:
    bool configure(bool, arguments args) override {
        parse(args);
        return false;
    }

    serial* create_session(serial& user, const text& id, const text& h323,
                           const text& password) override {
        return adopt(std::make_unique<remote_media_json_session>(*this, index_, id, h323, password),
                     user);
    }

    modular_account lookup(const char* user, bool create_session, uint8_t level) override {
        if (noauth_)
            return {.name = open_account, .open = true};
        return remote_media_module::lookup(user, create_session, level);
    }

    modular_session* login(modular_login& e) override {
        const auto& all = index_.all();
        remote_media_session* session =
            find_session(noauth_ && !all.empty() ? all.begin()->first.c_str() : e.user);
        if (!session || session->closing() || session->connected())
            return nullptr;
        json_ws_appl& application = *this;
        auto& made =
            add_session(std::make_unique<remote_media_json_connection>(application, e.client));
        session->connect(made, e.addr);
        return &made;
    }

    packet xml_cmd(serial&, arguments, const char*, const ip_addr&) override {
        return packet("?", 2);
    }

    config_bool noauth_{this, "noauth"};
};

modular_of<remote_media_json> remote_media_json_kind("remote_media_json");

} // namespace

} // namespace tarv_os
