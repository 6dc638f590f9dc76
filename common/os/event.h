// Events, the serials that exchange them, and the one queue that delivers them.
//
// An event class is a plain struct that owns what it carries:
//
//     struct sig_event_rel {
//         static constexpr event_type type{0x510, "SIG_REL"};
//         cause_ie cause;
//         bool transfer = false;
//         void trace(trace_text& out) const; // only where a trace shows more than the name
//     };
//
// A member `packet data` is dumped after the trace text. For a packet of another name, declare
// `static constexpr auto dumped = &its_class::its_packet`.
#pragma once

#include "common/os/memory.h"
#include "common/os/trace_switch.h"

#include <memory>
#include <type_traits>
#include <typeinfo>
#include <utility>

namespace tarv_os {

class event_watcher;
class module_entity;
class p_timer;
class packet;
class serial;
class trace_text;

// A value that an object passes along with a timer, a binding or a request, and gets back with the
// time-out, event or answer. It is a number from a counter, or the address of something that
// outlives the operation. As wide as a pointer.
using context_t = uintptr_t;

// Bits 8 to 15 of the number name the family, bits 0 to 7 the event within it. Events of the family
// 0x21 never leave their module, so several modules use the same numbers there.
struct event_type {
    uint32_t number;
    const char* name = nullptr; // the trace text; null: the number is traced
    bool query = false;
};

// The type of a query, which its receiver answers at once by filling in the same event.
struct query_type : event_type {
    constexpr query_type(uint32_t number, const char* name) : event_type{number, name, true} {}
};

// Interfaces that a serial may offer in addition to its own, with the numbers used in
// configurations.
enum class interface_id {
    signaling = 3,
    ethernet_if = 4,
    socket_provider = 6,
    voip_provider = 7,
    cmdx = 8,
    ldapapi = 13,
    flash = 14,
    channel_ctrl = 15,
    dns_provider = 17,
    file_provider = 18,
    dectusers_if = 20,
    directory_replication = 23,
    dhcp_client = 25,
    remote_media_provider = 27,
    certificate_manager = 28,
};

namespace detail {

// An event in the queue, with its sender and receiver.
struct event_record {
    const event_type* type;
    serial* sender = nullptr; // only for comparison: it may no longer exist
    serial* receiver = nullptr;
    uint64_t receiver_number = 0; // tells whether the receiver is still the same serial
    context_t context = 0;
    event_record* next = nullptr; // next event in the queue

    explicit event_record(const event_type* type) : type(type) {}
    virtual ~event_record();
    static void* operator new(size_t size);
    static void operator delete(void* storage, size_t size) noexcept;
    virtual event_record* clone() const = 0;
    // Writes the event's name, or its number if it has no name.
    virtual void trace(trace_text& out) const;
    virtual const packet* data() const { return nullptr; }
};

template <class E>
struct event_of final : event_record {
    E payload;

    explicit event_of(E&& from) : event_record(&E::type), payload(std::move(from)) {}
    event_record* clone() const override { return new event_of(E(payload)); }
    void trace(trace_text& out) const override {
        if constexpr (requires { payload.trace(out); })
            payload.trace(out);
        else
            event_record::trace(out);
    }
    const packet* data() const override {
        if constexpr (requires { requires std::is_same_v<decltype(E::data), packet>; })
            return &payload.data;
        else if constexpr (requires { E::dumped; })
            return &(payload.*E::dumped);
        else
            return nullptr;
    }
};

} // namespace detail

template <class E>
concept event_class = std::is_base_of_v<event_type, std::remove_const_t<decltype(E::type)>>;

// Owns one event of any class, or none. Move it to pass it on or to keep it; clone it for a second
// receiver.
class event {
public:
    event() = default;
    template <event_class E>
    event(E payload) : record_(new detail::event_of<E>(std::move(payload))) {}

    explicit operator bool() const { return record_ != nullptr; }
    event clone() const;

    // Returns the event's content if the event is of class E, else null.
    template <event_class E>
    E* as() {
        return is<E>() ? &static_cast<detail::event_of<E>&>(*record_).payload : nullptr;
    }
    template <event_class E>
    const E* as() const {
        return const_cast<event*>(this)->as<E>();
    }
    template <event_class... E>
    bool is() const { // returns true if the event is of one of the classes
        return record_ && ((record_->type == &E::type) || ...);
    }

    uint32_t number() const { return record_ ? record_->type->number : 0; }
    const event_type* type() const { return record_ ? record_->type : nullptr; }
    void trace(trace_text& out) const;
    const packet* data() const { return record_ ? record_->data() : nullptr; }
    // Returns the class detail::event_of<E>.
    const std::type_info& record_class() const {
        const detail::event_record& record = *record_;
        return typeid(record);
    }

    // The context given when the receiver was bound as the sender's user; 0 if it isn't bound.
    context_t context() const { return record_ ? record_->context : 0; }

private:
    friend class serial;
    friend class event_queue;
    explicit event(detail::event_record* record) : record_(record) {}

    std::unique_ptr<detail::event_record> record_;
};

// Reports that an object has closed, or asks for its end. The object sends this event to its owner,
// or a user sends it to the provider of the object. The receiver deletes the object if it owns it.
struct serial_event_close {
    static constexpr event_type type{0x100, "SERIAL_CLOSE"};
    serial* closing = nullptr;
};

// Refers to a serial that may no longer exist when it is needed, such as the receiver of a late
// answer.
class serial_ref {
public:
    serial_ref() = default;
    serial_ref(serial* to); // null if the serial no longer exists
    serial* get() const;    // null if it no longer exists

private:
    friend class serial;
    serial* serial_ = nullptr;
    uint64_t number_ = 0;
};

// Base of every object that receives events.
class serial {
public:
    explicit serial(const char* name, uint16_t level = 0, bool traced = false,
                    module_entity* owner = nullptr);
    serial(const char* name, module_entity& owner) : serial(name, 0, false, &owner) {}
    // The new serial belongs to the parent's module.
    serial(const serial& parent, const char* name, uint16_t level);
    serial(const serial&) = delete;
    serial& operator=(const serial&) = delete;

    // Events still queued for this serial are dropped. Events that it has sent still arrive.
    virtual ~serial();

    // Returns the object's interface with that number, or null. Call get_interface<I>() instead: it
    // casts the result back, so an override must return a pointer to exactly that interface.
    virtual void* get_interface(interface_id) { return nullptr; }

    // Whatever the handler doesn't move out of the event is destroyed with it. The sender may no
    // longer exist.
    virtual void serial_event(serial* sender, event& e);
    virtual void serial_timeout(context_t context);
    virtual void serial_timeoutx(p_timer& timer, context_t context);

    // Queues an event for a serial: no handler runs before send() returns. An event for a serial
    // that no longer exists is dropped.
    void send(serial& receiver, event e);
    void send(const serial_ref& receiver, event e); // does nothing if the receiver no longer exists
    void send_bound(event e);                       // does nothing if no user is bound

    // Sends a query and returns it with the answer: the receiver's handler runs at once.
    template <event_class Q>
    Q ask(serial& receiver, Q question) {
        static_assert(std::is_same_v<decltype(Q::type), const query_type>);
        event e(std::move(question));
        ask(receiver, e);
        return std::move(*e.as<Q>());
    }
    void ask(serial& receiver, event& question); // also forwards another object's query

    // Queues an event, bypassing the receiver's watcher.
    void post(serial& receiver, event e);

    // From now on the user receives the context with each event that this serial sends to it.
    // Returns false if a living user is already bound.
    bool bind(serial& user, context_t context);
    void unbind();

    const char* name() const { return name_.c_str(); }
    uint16_t level() const { return level_; }
    module_entity* owner() const { return owner_; }
    serial* user() const { return user_.get(); }
    context_t user_context() const { return user_context_; }

    trace_switch trace; // while on, each event that this serial sends is traced

    event_watcher* watcher = nullptr;        // receives the events for this serial instead of it
    event_watcher* delete_watcher = nullptr; // notified when this serial is destroyed

private:
    friend class event_queue;
    friend class serial_ref;
    bool handled_at_once(serial& receiver, event& e);
    void address(serial& receiver, event& e);

    text name_;
    uint16_t level_;
    module_entity* owner_;
    serial_ref user_;
    context_t user_context_ = 0;
    uint64_t number_; // a number that no other serial ever gets
};

// Receives the events for a serial and answers in its place.
class event_watcher {
public:
    // Called with the sender's event, which isn't queued. Data that the watcher doesn't move out of
    // the event is destroyed with the event.
    virtual void event_sent(serial& receiver, serial& sender, event& e) = 0;
    virtual void serial_destroyed(serial& gone) = 0;

protected:
    ~event_watcher() = default;
};

// Returns true if a living serial has this address.
bool serial_is_alive(const serial* candidate);

// Deletes the closing object if it still exists. Only for owners that let any sender of this event
// end an object.
void delete_closed(const serial_event_close& e);
void delete_closed(const event& e); // does nothing for other events

// Returns the serial as an Object, or null if it no longer exists or is of another class.
template <class Object>
Object* alive_as(serial* candidate) {
    return serial_is_alive(candidate) ? dynamic_cast<Object*>(candidate) : nullptr;
}

// Delivers all waiting events, oldest first, including those sent by the handlers.
void serial_queue_run();

// Modules and other objects without an owner send SERIAL_CLOSE to this serial, which deletes them.
serial& close_receiver();
void set_close_receiver(serial* receiver); // null restores the built-in one

// Returns the interface I of a serial, or null: get_interface<file_provider>(*serial).
template <class I>
I* get_interface(serial& of) {
    return static_cast<I*>(of.get_interface(I::id));
}

namespace detail {

template <class Object, class Result, class E, class... Rest>
E event_of_handler(Result (Object::*)(E&, Rest...));

template <auto Handler, class Object, class... Rest>
bool dispatch_one(Object& object, event& e, Rest&... rest) {
    using E = decltype(event_of_handler(Handler));
    E* payload = e.as<E>();
    if (payload)
        (object.*Handler)(*payload, rest...);
    return payload != nullptr;
}

} // namespace detail

// Calls the handler whose first argument is of the event's class. Returns false if there is none:
//     dispatch<&relay::on_alert, &relay::on_rel>(*this, e, from, to)
template <auto... Handlers, class Object, class... Rest>
bool dispatch(Object& object, event& e, Rest&&... rest) {
    return (detail::dispatch_one<Handlers>(object, e, rest...) || ...);
}

} // namespace tarv_os
