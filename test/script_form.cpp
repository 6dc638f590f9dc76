#include "test/script_form.h"

#include "common/os/debug.h"
#include "common/os/module.h"
#include "test/registry.h"

namespace tarv_os {

static constinit const script_form_base* last_form = nullptr;

// ---- Fields

void script_fields::read(const char* name, bool& field, as how) {
    if (how & as::unless_false)
        test_read_attr_unless_false(field, element_, name);
    else
        test_read_attr_bool(field, element_, name);
}

void script_fields::read(const char* name, uint8_t& field, as how) {
    if (how & as::flags) {
        uint16_t flags = field;
        test_read_attr_flags16(flags, element_, name);
        field = static_cast<uint8_t>(flags);
    } else {
        test_read_attr_u8(field, element_, name);
    }
}

void script_fields::read(const char* name, uint16_t& field, as how) {
    if (how & as::flags)
        test_read_attr_flags16(field, element_, name);
    else
        test_read_attr_u16(field, element_, name);
}

void script_fields::read(const char* name, uint32_t& field, as how) {
    if (how & as::flags)
        test_read_attr_flags(field, element_, name);
    else
        test_read_attr_u32(field, element_, name);
}

void script_fields::read(const char* name, int16_t& field, as) {
    test_read_attr_i16(field, element_, name);
}

void script_fields::read(const char* name, int32_t& field, as how) {
    if (!(how & as::flags))
        return test_read_attr_i32(field, element_, name);
    auto bits = static_cast<uint32_t>(field);
    test_read_attr_flags(bits, element_, name);
    field = static_cast<int32_t>(bits);
}

void script_fields::read(const char* name, context_t& field, as how) {
    if (!(how & as::flags))
        test_read_attr_var(field, element_, name);
    else if (const char* list = element_.attribute(name))
        field = test_read_flags64(list);
}

void script_fields::read(const char* name, serial*& field, as) {
    test_read_attr_serial(field, element_, name);
}

void script_fields::read(const char* name, text& field, as) {
    test_read_attr_text(field, element_, name);
}

void script_fields::read(const char* name, ip_addr& field, as) {
    test_read_attr_addr(field, element_, name);
}

void script_fields::read(const char* name, id8& field, as) {
    test_read_attr_id8(field, element_, name);
}

void script_fields::read(const char* name, packet& field, as) {
    field = test_read_packet(element_.child(name), std::move(field));
}

// ---- Writing

constinit const script_element script_fields::no_element;

std::string script_value(const text& value) {
    return value.c_str();
}

std::string script_value(const ip_addr& value) {
    return value == ip_addr() ? "" : lib_string("%a", value);
}

std::string script_value(const id8& value) {
    return value == id8() ? "" : lib_string("%I", value);
}

std::string script_value(const std::array<uint8_t, 16>& value) {
    return value == std::array<uint8_t, 16>() ? "" : lib_string("%H", value);
}

std::string script_child(const char* name, const packet& value) {
    return value ? test_packet_source(name, value) : "";
}

void script_source::attribute(const char* name, const std::string& value) {
    if (!value.empty())
        attributes_ += ' ' + script_attribute(name, value);
}

std::string script_source::str() const {
    const std::string start = std::string("<") + name_ + attributes_;
    return children_.empty() ? start + "/>" : start + '>' + children_ + "</" + name_ + '>';
}

std::string source_of(const event& e) {
    const script_form_base* form = nullptr; // the first registered form that fits the event
    for (const script_form_base* at = last_form; at; at = at->next())
        if (at->fits(e))
            form = at;
    if (!form)
        return {};
    event copy = e.clone();
    script_source source(form->name());
    script_fields fields(source);
    form->run(copy, fields);
    return source.str();
}

// ---- Forms

script_form_base::script_form_base(const char* name)
    : name_(name), next_(std::exchange(last_form, this)) {}

const script_form_base* script_form_base::first() {
    return last_form;
}

const script_form_base* script_form_base::find(const char* name) {
    return find_registered<script_form_base>(name);
}

static const script_form_base& form_of(const script_element& element) {
    const script_form_base* form = script_form_base::find(element.name());
    if (!form) {
        remark(element ? lib_string("no event %s", element.name()) : "<ev> is empty");
        fail("unkown event");
    }
    return *form;
}

event read_event(const script_element& element) {
    const script_form_base& form = form_of(element);
    event made = form.make();
    script_fields fields(element, script_fields::purpose::make);
    form.run(made, fields);
    return made;
}

checked_event check_event(const event& sent, const script_element& element) {
    const script_form_base& form = form_of(element);
    if (!form.fits(sent))
        return {};
    event expected = sent.clone();
    script_fields fields(element, script_fields::purpose::check);
    form.run(expected, fields);
    return {std::move(expected), fields.difference()};
}

void test_send_event(serial& sender, serial* receiver, const script_element& ev) {
    event made = read_event(ev.first_child());
    if (!serial_is_alive(receiver)) {
        if (!ev.has("dst"))
            remark("without dst there is no receiver: the object has no user");
        fail("serial not found");
    }
    sender.post(*receiver, std::move(made));
}

serial* test_receiver(const script_element& ev, serial* otherwise) {
    const char* name = ev.attribute("dst");
    if (!name)
        return otherwise;
    serial* instance = modman::find_serial(name);
    return instance ? instance : test_read_serial(name);
}

} // namespace tarv_os
