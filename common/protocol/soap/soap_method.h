// The methods that clients may call, for sessions over HTTP and over websockets.
#pragma once

#include "common/lib/document/soap.h"

#include <utility>

namespace tarv_os {

// A client's request, with the answer to be filled in.
template <class Session>
struct soap_request_of : soap_message {
    soap_request_of(Session& session, const packet& received, int limit, soap_references references)
        : soap_message(received, limit, references), session(session) {}

    // Begins the answer, such as "EchoResponse" for Echo. Without this call, no answer is sent yet.
    soap_writer answer() { return session.answer(*this, response); }

    Session& session;
    xml_io response;
};

template <class Session>
class soap_method_of;

// The methods of an application, which has its own static object of this type:
//     static inline constinit soap_methods methods;
template <class Session>
class soap_methods_of {
public:
    // Null if there is no such method.
    const soap_method_of<Session>* find(std::string_view name) const {
        const soap_method_of<Session>* method = newest_;
        while (method && name != method->name_)
            method = method->next_;
        return method;
    }

private:
    friend class soap_method_of<Session>;
    const soap_method_of<Session>* newest_ = nullptr;
};

// A method: a static object that registers itself under its name.
//     static const soap_method user_clear(pbx::methods, "UserClear", [](soap_request& request) {
//         clear_call(request.get_int("call"), request.get_int("cause"));
//         request.answer();
//     });
template <class Session>
class soap_method_of {
public:
    using handler = void (*)(soap_request_of<Session>&);

    soap_method_of(soap_methods_of<Session>& methods, const char* name, handler run)
        : run(run), name_(name), next_(std::exchange(methods.newest_, this)) {}
    soap_method_of(const soap_method_of&) = delete;

    const handler run;

private:
    friend class soap_methods_of<Session>;
    const char* name_;
    const soap_method_of* next_; // the method registered before this one
};

} // namespace tarv_os
