// SOAP messages between an application and a remote display. Each message concerns one object,
// whose id is in the header.
#pragma once

#include "common/lib/document/soap.h"
#include "common/pbx/forms/forms.h"

namespace tarv_os {

struct no_forms_parameters {
    void operator()(soap_writer&) const {}
};

template <class Write = no_forms_parameters>
packet forms_message(const text& object, const char* method, Write write_parameters = {}) {
    xml_io document;
    soap_writer parameters(document, "*", method, {.relates_to = object.c_str()});
    write_parameters(parameters);
    return document.encode();
}

class received_forms_message : public soap_message {
public:
    received_forms_message(const packet& received, soap_references references)
        : soap_message(received, 9999, references) {}

    bool has_object() const { return *this && relates_to(); }
    bool is(std::string_view method) const { return this->method() == method; }
};

// An event from the display: the method "forms_event".
packet forms_event_message(const text& object, const forms_event_record& e);
// Reads the fields of `e` from the message. The type of `e` determines which fields it has.
void read_forms_event_fields(const soap_reader& message, forms_event_record& e);

} // namespace tarv_os
