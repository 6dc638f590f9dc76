// JSON over a websocket, built like soap_ws.h. Each message is one object:
//
//     {"id":"1","type":"Info","message":{...}}               a request
//     {"relatesTo":"1","type":"InfoResult","message":{...}}  its answer
#pragma once

#include "common/lib/document/json.h"
#include "common/lib/list.h"
#include "common/protocol/soap/ws_session.h"

namespace tarv_os {

class json_ws_method;
class json_ws_session;

// A client's request, with the answer to be filled in.
struct json_ws_request {
    json_ws_session& session;
    const json_io& document;
    json_io::index message; // the request's parameters; json_io::none if it has none
    json_io& answer;
    json_io::index results; // the answer's "message"
};

// The methods of an application, which has its own static object of this type.
class json_ws_methods {
public:
    const json_ws_method* find(std::string_view type) const; // null if there is no such method

private:
    friend class json_ws_method;
    const json_ws_method* newest_ = nullptr;
};

// A method: a static object that registers itself under the type of its request.
class json_ws_method {
public:
    using handler = void (*)(json_ws_request&);

    json_ws_method(json_ws_methods& methods, const char* type, const char* answer_type, handler run)
        : type(type), answer_type(answer_type), run(run),
          next(std::exchange(methods.newest_, this)) {}
    json_ws_method(const json_ws_method&) = delete;

    const char* const type;
    const char* const answer_type;
    const handler run;
    const json_ws_method* const next; // the method registered before this one
};

// A request that this side sends. `type` must be a constant.
class json_ws_call : public ws_call {
public:
    explicit json_ws_call(const char* type) : type_(type) {}

    virtual void write(json_io& document, json_io::index message) = 0;
    // `message` is json_io::none if the answer has none.
    virtual void response(const json_io& document, json_io::index message, const char* type) = 0;

    packet encode();

private:
    const char* const type_;
};

// An application that offers methods by JSON. It doesn't own its sessions, but must exist while
// they receive messages.
class json_ws_appl {
public:
    json_ws_appl(serial& module, const json_ws_methods& methods)
        : module_(module), methods_(methods) {}

    const list<json_ws_session>& sessions() const { return sessions_; }

protected:
    ~json_ws_appl() = default;

private:
    friend class json_ws_session;
    serial& module_; // sender of all messages
    const json_ws_methods& methods_;
    list<json_ws_session> sessions_;
};

class json_ws_session : public ws_session<json_ws_call> {
public:
    json_ws_session(json_ws_appl& appl, serial& peer);

    json_ws_appl& appl() const { return appl_; }

private:
    void receive(packet message) final;
    void answer(const json_io& request, const char* id, const char* type);

    json_ws_appl& appl_;
};

} // namespace tarv_os
