// Base classes of all doubles: objects that replace real ones for the code under test. The script
// must list each call and event that a double receives, and says what the double answers and sends.
//
//     class test_clock : public module_double<clock> { // a service; scripts start it
//     public:
//         explicit test_clock(arguments args) : module_double(args, "CLOCK") {}
//         serial* create_alarm(serial& user, context_t context) override {
//             return create<test_alarm>("create_alarm", user, context); // <create_alarm ret="a1"/>
//         }
//     };
//     static module_of<test_clock> test_clock_kind("test_clock");
#pragma once

#include "common/os/debug.h"
#include "common/os/module.h"
#include "test/script_form.h"

namespace tarv_os {

// Binds a double to the one object that it exists for.
template <class Double>
void bind_for_life(Double& made, serial& to, context_t context = 0) {
    made.bind(to, context);
    made.bound_for_life = &to;
}

// Makes a serial, or an interface derived from it, available to scripts under a name.
template <std::derived_from<serial> Interface = serial>
class test_double : public Interface, public test_object {
public:
    explicit test_double(const char* name) : test_double(name, name, nullptr) {}

    using test_object::name;
    serial* get_serial() override { return this; }

    void exe(const script_element& step) override {
        if (const script_element ev = step.child("ev"))
            test_send_event(*this, receiver(ev), ev);
        serial_queue_run();
    }

    // Becomes the user of an object of the code under test. The object must not be destroyed before
    // the script says "deleted".
    void play_user_of(serial& object) {
        bind_for_life(*this, object);
        object.delete_watcher = this;
    }

protected:
    test_double(const char* name, const char* serial_name, module_entity* owner)
        : Interface(serial_name, 0, false, owner), test_object(name) {
        this->watcher = this;
    }

    // Returns the receiver of the event that a step sends. Only a service has several users, so
    // only a service needs the attribute "dst" to select one.
    virtual serial* receiver(const script_element& /*ev*/) { return this->user(); }

    // Answers a call that asks for a new object. The step names the object by "ret", and the object
    // lives until it is deleted. If the step is missing, the error shows it with `attributes`.
    template <class Object>
    Object* create(const char* call, const std::string& attributes = {}) {
        return new Object(creating_step(call, attributes).attribute("ret"));
    }
    script_element creating_step(const char* call, const std::string& attributes = {}) {
        const script_element step = this->optional_call(call);
        if (step && step.has("ret"))
            return step;
        if (step)
            remark("difference: ret, the name of the new object");
        const bool shows_name = attributes.find("ret=") != attributes.npos;
        this->unexpected_call(call, attributes, this->no_call, shows_name ? "" : "ret=\"\"");
    }
    template <class Object>
    Object* create(const char* call, serial& user, context_t context,
                   const std::string& attributes = {}) {
        Object* made = create<Object>(call, attributes);
        bind_for_life(*made, user, context);
        return made;
    }
};

// Writes the name of a double. The dump of its memory class uses it.
template <class Double>
void describe_double(const void* object, packet& into) {
    into.put_tail(static_cast<const Double*>(object)->name());
}

// A service that runs as a module instance; the first word of the start line names it.
template <class Interface = serial>
class module_double : public module_entity, public test_double<Interface> {
public:
    serial* get_serial() override { return this; }

protected:
    module_double(arguments args, const char* serial_name)
        : module_entity(args[0]), test_double<Interface>(args[0], serial_name, this) {}

    serial* receiver(const script_element& ev) override { return test_receiver(ev, this->user()); }
};

} // namespace tarv_os
