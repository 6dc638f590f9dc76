// A remote application that uses displays of this device. Messages from the application become
// calls to the displays. Events of the displays become messages to the application.
#pragma once

#include "common/lib/btree.h"
#include "common/lib/list.h"
#include "common/os/trace_switch.h"
#include "common/pbx/forms/forms.h"

namespace tarv_os {

class packet;
class soap_forms_object;
struct soap_forms_owned;

const text& soap_forms_id(const soap_forms_object& object);

// Owns a representative for each object of the application, until the display reports the object
// gone.
class soap_forms {
protected:
    explicit soap_forms(const modular& owner); // its sub-objects are the displays
    virtual ~soap_forms();

    void recv(const packet& message);
    void detach(); // called when the link is down; destroys all objects of the application
    virtual void send(packet message) = 0;

    trace_switch trace_forms; // traces unknown methods and deleted objects

private:
    friend class soap_forms_object;

    const modular& owner_;
    // Objects by the ids that the application has given them.
    btree<soap_forms_object, soap_forms_id> known_;
    owning_list<soap_forms_object, soap_forms_owned> attachments_;
    // Newest first, so that objects are deleted before the object that contains them.
    owning_list<soap_forms_object, soap_forms_owned> shown_;
};

} // namespace tarv_os
