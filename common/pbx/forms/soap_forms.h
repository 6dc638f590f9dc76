// An application at the far end of a link, which draws on displays here. Its messages become calls
// of their services, and their reports become messages to it.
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

// Owns what stands for the application's things on the displays, until those say that they are
// gone.
class soap_forms {
protected:
    explicit soap_forms(const modular& owner); // whose sub-objects are the displays
    virtual ~soap_forms();

    void recv(const packet& message);
    void detach(); // the link is down: whatever the application has on displays is destroyed
    virtual void send(packet message) = 0;

    trace_switch trace_forms; // tells of unknown methods and of the end of objects

private:
    friend class soap_forms_object;

    const modular& owner_;
    btree<soap_forms_object, soap_forms_id> known_; // to the application
    owning_list<soap_forms_object, soap_forms_owned> attachments_;
    // The newest first, so none ends before what it holds.
    owning_list<soap_forms_object, soap_forms_owned> shown_;
};

} // namespace tarv_os
