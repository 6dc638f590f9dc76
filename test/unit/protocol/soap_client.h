// A client of modules that offer SOAP over HTTP.
#pragma once

#include "common/os/log_events.h"
#include "common/os/module.h"

namespace tarv_os {

// Returns the body of an envelope, or any other text unchanged.
inline std::string body_of(const std::string& message) {
    const size_t begin = message.find("<soap:Body>");
    return begin == message.npos
               ? message
               : message.substr(begin + 11, message.rfind("</soap:Body>") - begin - 11);
}

// A client on its own connection.
struct soap_client : serial {
    explicit soap_client(serial& module, const module_event_login& login = {.user = "anna"})
        : serial("client"), module(module) {
        log_in(login);
    }
    void log_in(module_event_login login) {
        login.create_session = true;
        send(module, std::move(login));
        serial_queue_run();
    }
    std::string log_out() {
        send(module, module_event_logout{.context = context});
        return answers();
    }
    std::string request(const std::string& body) {
        send(module, module_event_cmd{.data = packet(body), .context = context});
        return answers();
    }
    std::string call(const std::string& method, const std::string& parameters = "") {
        return body_of(request("<s:Envelope><s:Body><m:" + method + ">" + parameters +
                               "</m:" + method + "></s:Body></s:Envelope>"));
    }
    // Calls a method, and returns the text of the first element <return>. That is empty if there is
    // none.
    std::string ask(const std::string& method, const std::string& parameters) {
        const std::string answer = call(method, parameters), element = "<return>";
        const size_t at = answer.find(element);
        const size_t begin = at + element.size();
        return at == answer.npos ? "" : answer.substr(begin, answer.find('<', begin) - begin);
    }
    std::string answers() { // the answers since the last call
        serial_queue_run();
        return std::exchange(heard, {});
    }
    void serial_event(serial*, event& e) override {
        if (const auto* result = e.as<module_event_login_result>())
            context = result->context;
        else if (const auto* result = e.as<module_event_cmd_result>())
            heard += result->data.empty() ? "(empty)" : body_of(result->data.str());
        else if (const auto* logged = e.as<log_event_packet>())
            heard += body_of(logged->data.str()) + "|";
        else
            heard += "bye";
    }

    serial& module;
    context_t context = 0;
    std::string heard;
};

} // namespace tarv_os
