// How scripts write and check events. Each event class has one form, which lists the fields in the
// order in which they are compared:
//
//     static const script_form rel([](sig_event_rel& e, script_fields& f) {
//         f("cause", e.cause);
//         f("uui", e.user_user, as::always_compared);
//     });
//
// Scripts use the event's trace name in small letters, "sig_rel", unless the form gives another.
#pragma once

#include "common/lib/str.h"
#include "test/test.h"
#include "test/values.h"

namespace tarv_os {

// How a field is read and compared; values combine.
enum class as : unsigned {
    plain = 0,           // an absent attribute matches anything
    always_compared = 1, // an absent attribute matches only an empty field
    not_compared = 2,    // read when a script sends the event, ignored in a check
    flags = 4,           // a list of named constants and numbers
    unless_false = 8,    // a truth value; every text but "false" means true
    compared_apart = 16, // the form compares the field itself and calls compare()
};
constexpr as operator|(as a, as b) {
    return static_cast<as>(static_cast<unsigned>(a) | static_cast<unsigned>(b));
}
constexpr bool operator&(as a, as b) {
    return static_cast<unsigned>(a) & static_cast<unsigned>(b);
}

// Writes a value as scripts do. Returns "" for an empty value, for one that no script can write,
// and for every context, since a context may be the address of an object.
template <std::integral T>
std::string script_value(T value) {
    if constexpr (std::is_same_v<T, bool>)
        return value ? "true" : "";
    else if constexpr (std::is_same_v<T, char>)
        return value ? std::string(1, value) : "";
    else
        return value && !std::is_same_v<T, context_t> ? std::to_string(value) : "";
}
std::string script_value(const text& value);
std::string script_value(const ip_addr& value);
std::string script_value(const id8& value);
std::string script_value(const std::array<uint8_t, 16>& value); // a call identifier
std::string script_child(const char* name, const packet& value);

// Builds the text of an element.
class script_source {
public:
    explicit script_source(const char* name) : name_(name) {}

    void attribute(const char* name, const std::string& value); // does nothing for ""
    template <class T>
    void attribute(const char* name, const T& value) {
        if constexpr (std::is_enum_v<T>)
            attribute(name, static_cast<std::underlying_type_t<T>>(value));
        else
            attribute(name, script_value(value));
    }
    void child(const std::string& element) { children_ += element; }
    bool empty() const { return attributes_.empty() && children_.empty(); }
    std::string str() const;

private:
    const char* name_;
    std::string attributes_;
    std::string children_;
};

// Reads an event's fields from its script element. In a check, the event starts as a copy of the
// sent one, and a field counts as different if the element gives it another value. If there is a
// script_source, the fields are written to it instead.
class script_fields {
public:
    enum class purpose : uint8_t { make, check };
    script_fields(const script_element& element, purpose purpose)
        : element_(element), checking_(purpose == purpose::check) {}
    explicit script_fields(script_source& source)
        : element_(no_element), checking_(true), source_(&source) {}

    // Handles a field that the script writes as an attribute or, for a packet, as a child element.
    // The script may give contexts and serials as script variables, and serials also as names of
    // test objects.
    template <class T>
    void operator()(const char* name, T& field, as how = as::plain) {
        if (!(how & as::not_compared))
            write(name, field);
        if (source_)
            return;
        T sent = field;
        if (how & as::always_compared)
            field = T{};
        read(name, field, how);
        if (!(how & (as::not_compared | as::compared_apart)))
            compare(name, same(sent, field));
    }

    const script_element& element() const { return element_; }
    bool checking() const { return checking_; }
    // For fields that the form compares itself: records a difference if `equal` is false.
    void compare(const char* name, bool equal) {
        if (checking_ && !source_ && !equal && !difference_)
            difference_ = name;
    }
    // For fields that the form compares itself: writes the value to the script_source, if there is
    // one.
    template <class T>
    void write(const char* name, const T& value) {
        if (!source_)
            return;
        if constexpr (requires { script_child(name, value); })
            source_->child(script_child(name, value));
        else if constexpr (std::is_enum_v<T> || requires { script_value(value); })
            source_->attribute(name, value);
    }
    void write_child(const std::string& element) {
        if (source_)
            source_->child(element);
    }
    const char* difference() const { return difference_; } // first field that differs, or null

private:
    template <class T>
    static bool same(const T& a, const T& b) {
        if constexpr (requires { test_equal(a, b); })
            return test_equal(a, b);
        else
            return a == b;
    }
    static bool same(const packet& a, const packet& b) { return test_packet_equal(a, b); }

    // Reads a field of a type that only some events use. Such types have a function
    // test_read_attr(field, element, name) next to the forms of these events, and also
    // test_equal(a, b) if == is not the right comparison.
    template <class T>
    void read(const char* name, T& field, as how) {
        if constexpr (std::is_enum_v<T>) {
            auto number = static_cast<std::underlying_type_t<T>>(field);
            read(name, number, how);
            field = static_cast<T>(number);
        } else {
            test_read_attr(field, element_, name);
        }
    }
    void read(const char* name, bool& field, as how);
    void read(const char* name, uint8_t& field, as how);
    void read(const char* name, uint16_t& field, as how);
    void read(const char* name, uint32_t& field, as how);
    void read(const char* name, int16_t& field, as how);
    void read(const char* name, int32_t& field, as how);
    void read(const char* name, context_t& field, as how);
    void read(const char* name, serial*& field, as how);
    void read(const char* name, text& field, as how);
    void read(const char* name, ip_addr& field, as how);
    void read(const char* name, id8& field, as how);
    void read(const char* name, packet& field, as how);

    static const script_element no_element;

    const script_element& element_;
    bool checking_;
    const char* difference_ = nullptr;
    script_source* source_ = nullptr;
};

// The form of one event class under the name that scripts use. All forms are static objects in
// test/events.
class script_form_base {
public:
    const char* name() const { return name_; }
    virtual event make() const = 0;              // creates an event whose fields are all empty
    virtual bool fits(const event& e) const = 0; // whether e is of this class
    virtual void run(event& e, script_fields& fields) const = 0; // e must be of this class

    static const script_form_base* find(const char* name);
    // Returns the first form in the list of all forms, which has no order.
    static const script_form_base* first();
    const script_form_base* next() const { return next_; }

protected:
    explicit script_form_base(const char* name);
    ~script_form_base() = default;

private:
    const char* name_;
    const script_form_base* next_;
};

namespace detail {
template <event_class E>
inline constexpr auto usual_name = [] {
    std::array<char, 64> name{};
    for (size_t i = 0; E::type.name[i]; ++i)
        name[i] = E::type.name[i] == '-' ? '_' : str::lower_char(E::type.name[i]);
    return name;
}();
} // namespace detail

template <event_class E>
class script_form final : public script_form_base {
public:
    using fields_function = void (*)(E&, script_fields&);

    explicit script_form(fields_function fields = nullptr)
        : script_form(detail::usual_name<E>.data(), fields) {}
    explicit script_form(const char* name, fields_function fields = nullptr)
        : script_form_base(name), fields_(fields) {}

    event make() const override { return E{}; }
    bool fits(const event& e) const override { return e.is<E>(); }
    void run(event& e, script_fields& fields) const override {
        if (fields_)
            fields_(*e.as<E>(), fields);
    }

private:
    fields_function fields_;
};

namespace detail {
template <class E>
E event_of_form(void (*)(E&, script_fields&));
}
template <class Fields>
script_form(Fields) -> script_form<decltype(detail::event_of_form(+Fields{}))>;
template <class Fields>
script_form(const char*, Fields) -> script_form<decltype(detail::event_of_form(+Fields{}))>;

// The forms of several event classes that have no fields, or all the same fields:
//     static const plain_forms<sig_event_hold, sig_event_hold_ack> hold_forms;
//     static const plain_forms<file_event_stat, file_event_delete> path_forms(
//         [](auto& e, script_fields& f) { f("name", e.name); });
template <event_class... Events>
class plain_forms {
public:
    plain_forms() = default;
    template <class Fields>
    explicit plain_forms(Fields fields)
        : forms_(typename script_form<Events>::fields_function(fields)...) {}

private:
    std::tuple<script_form<Events>...> forms_;
};

// Creates the event that the element describes. An event name without a form fails the run, here
// and in the functions below.
event read_event(const script_element& element);

// The result of comparing a sent event with the element in the script. `expected` is the event with
// the element's values, or none if the element names another event class. `difference` is the first
// field that differs, or null.
struct checked_event {
    event expected;
    const char* difference = nullptr;
};
checked_event check_event(const event& sent, const script_element& element);

// Writes the element that describes the event. Returns "" if scripts have no name for the event.
std::string source_of(const event& e);

// Sends the event in an "ev" element of an "exe" step. Fails the run if there is no receiver.
void test_send_event(serial& sender, serial* receiver, const script_element& ev);

// Returns the serial named by "dst": a module instance, a script variable or a test object. Returns
// `otherwise` if there is no "dst".
serial* test_receiver(const script_element& ev, serial* otherwise);

} // namespace tarv_os
