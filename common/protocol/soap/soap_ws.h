// SOAP over a websocket. Answers are matched to requests by their WS-Addressing ids.
//
//     class devices : public modular, public soap_ws_appl {
//     public:
//         static inline constinit soap_ws_methods methods;
//         explicit devices(arguments args)
//             : modular(args[0], "DEVICES"), soap_ws_appl(*this, "http://a.example/dev", methods)
//             {}
//         modular_session* login(modular_login& e) override {
//             return &add_session(std::make_unique<soap_ws_session>(*this, e.client));
//         }
//     };
//     static const soap_ws_method info(devices::methods, "Info", [](soap_ws_request& request) {
//         request.answer().put_int("count", 0); // "InfoResult"
//     });
#pragma once

#include "common/lib/list.h"
#include "common/protocol/soap/soap_method.h"
#include "common/protocol/soap/ws_session.h"

namespace tarv_os {

class soap_ws_session;

using soap_ws_request = soap_request_of<soap_ws_session>;
using soap_ws_methods = soap_methods_of<soap_ws_session>;
using soap_ws_method = soap_method_of<soap_ws_session>;

// A request that this side sends. `name_space` and `method` must be constants.
class soap_ws_call : public ws_call {
public:
    soap_ws_call(const char* name_space, const char* method)
        : name_space_(name_space), method_(method) {}

    virtual void write(soap_writer& parameters) = 0;
    virtual void response(soap_message& answer) = 0;

    packet encode();

private:
    const char* const name_space_;
    const char* const method_;
};

// An application that offers methods by SOAP. It doesn't own its sessions, but must exist while
// they receive messages.
class soap_ws_appl {
public:
    soap_ws_appl(serial& module, const char* name_space, const soap_ws_methods& methods)
        : module_(module), name_space_(name_space), methods_(methods) {}

    const char* name_space() const { return name_space_; }
    const list<soap_ws_session>& sessions() const { return sessions_; }

protected:
    ~soap_ws_appl() = default;

private:
    friend class soap_ws_session;
    serial& module_; // sender of all messages
    const char* const name_space_;
    const soap_ws_methods& methods_;
    list<soap_ws_session> sessions_;
};

class soap_ws_session : public ws_session<soap_ws_call> {
public:
    soap_ws_session(soap_ws_appl& appl, serial& peer);

    soap_ws_appl& appl() const { return appl_; }
    soap_writer answer(const soap_message& request, xml_io& response) const;

private:
    void receive(packet message) final;

    soap_ws_appl& appl_;
};

} // namespace tarv_os
