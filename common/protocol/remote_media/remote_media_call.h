// The parts of the four calls to a remote media server that SOAP and JSON share.
#pragma once

#include "common/os/debug.h"
#include "common/protocol/remote_media/remote_media_session.h"

namespace tarv_os {

template <class Request>
struct remote_media_method;

template <>
struct remote_media_method<remote_media_event_channel> {
    using result = remote_media_event_channel_result;
    static constexpr const char* names[] = {"RemoteMediaChannel", "_remote_media_call_channel",
                                            "_remote_media_json_call_channel"};
};
template <>
struct remote_media_method<remote_media_event_connect> {
    using result = remote_media_event_connect_result;
    static constexpr const char* names[] = {"RemoteMediaConnect", "_remote_media_call_connect",
                                            "_remote_media_json_call_connect"};
};
template <>
struct remote_media_method<remote_media_event_disconnect> {
    using result = remote_media_event_disconnect_result;
    static constexpr const char* names[] = {"RemoteMediaDisconnect",
                                            "_remote_media_call_disconnect",
                                            "_remote_media_json_call_disconnect"};
};
template <>
struct remote_media_method<remote_media_event_delete> {
    using result = remote_media_event_delete_result;
    static constexpr const char* names[] = {"RemoteMediaDelete", "_remote_media_call_delete",
                                            "_remote_media_json_call_delete"};
};

// Index into the names of a remote_media_method. That name is reported to scripts at the end of a
// call; without its first underscore, it is also the call's memory class.
enum remote_media_encoding : size_t { soap_encoding = 1, json_encoding };

// Calls `handle` if the event is one of the four requests. Otherwise returns false.
template <class Handle>
bool for_remote_media_request(event& e, Handle handle) {
    const auto any_of = [&]<class... Requests>(Requests*... requests) {
        return ((requests && (handle(*requests), true)) || ...);
    };
    return any_of(e.as<remote_media_event_channel>(), e.as<remote_media_event_connect>(),
                  e.as<remote_media_event_disconnect>(), e.as<remote_media_event_delete>());
}

// A call to the server. It may outlive its session.
template <class Request, remote_media_encoding Encoding, class WebsocketCall>
class remote_media_call : public WebsocketCall {
public:
    using description = remote_media_method<Request>;
    using result = typename description::result;
    static constexpr const char* method = description::names[0];
    static constexpr const char* memory_class = description::names[Encoding] + 1;

    template <class... Arguments>
    remote_media_call(Request request, serial& session, serial& requester, Arguments... arguments)
        : WebsocketCall(arguments..., method), request_(std::move(request)), session_(&session),
          requester_(&requester) {}
    ~remote_media_call() override { watch(description::names[Encoding]); }

protected:
    // Sends the result to the requester. `read` fills it from the answer, if that has the right
    // type.
    template <class Read>
    void answered(str::view type, bool error, Read read) {
        result answer{remote_media_result::failed};
        if (type == std::string(method) + "Result") {
            answer.result = error ? remote_media_result::failed : remote_media_result::ok;
            if constexpr (std::is_same_v<result, remote_media_event_channel_result>)
                read(answer);
        }
        send_result(std::move(answer));
    }

    const Request request_;

private:
    void closed() override { send_result({remote_media_result::aborted}); }
    void send_result(result answer) {
        if (serial* session = session_.get())
            session->send(requester_, std::move(answer));
    }

    const serial_ref session_, requester_;
};

// A websocket session that sends each request as a `Call`.
template <class Session, template <class> class Call>
class remote_media_connection_of : public Session, public remote_media_link {
public:
    using Session::Session;

private:
    void call(event request, serial& requester) override {
        for_remote_media_request(request, [&]<class Request>(Request& e) {
            this->start(std::make_unique<Call<Request>>(std::move(e), *session, requester));
        });
    }
    void ask_to_close() override { this->send_message({}, true); }
    void end_now() override { this->logout(); }
};

// The members of a coder entry after its coder, in the order of the messages. Members that are 0 or
// unspecified aren't written.
template <class Entry, class Visit>
void visit_coder_entry(Entry& entry, Visit member) {
    member("number", entry.number);
    member("xmitPacket", entry.xmit);
    member("recvPacket", entry.recv);
    member("rate", entry.rate);
    member("addr", entry.addr);
    member("mcAddr", entry.multicast_addr);
    member("port", entry.port);
    member("mcPort", entry.multicast_port);
    member("flags", entry.flags);
    member("pt", entry.pt);
}

template <class T>
concept address_member = std::is_same_v<std::remove_cvref_t<T>, ip_addr>;

} // namespace tarv_os
