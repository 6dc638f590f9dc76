// The script engine as test objects and the simulated operating system see it, and the base of all
// objects that a script can name.
#pragma once

#include "common/lib/document/xml.h"
#include "common/lib/packet.h"
#include "common/os/event.h"

#include <memory>
#include <string>

namespace tarv_os {

class test_object;
struct script_text;

// One element of a script, or none. What it gives out stays valid for as long as it is held, even
// while the code under test takes further steps.
class script_element {
public:
    script_element() = default;
    script_element(std::shared_ptr<script_text> text, xml_io::index index);

    explicit operator bool() const { return index_ != xml_io::none; }
    const char* name() const;
    const char* attribute(const char* name) const; // null when absent
    bool has(const char* name) const { return attribute(name) != nullptr; }

    script_element child(const char* name) const; // the first of that name
    script_element first_child() const;
    script_element next_sibling() const;
    script_element next_sibling(const char* name) const;

    const xml_io& document() const; // with index(), for what these don't offer
    xml_io::index index() const { return index_; }

    // The attributes that nobody has asked for, and the elements in between, as a script writes
    // them.
    std::vector<std::string> ignored() const;
    // Whoever went through the elements of a step doesn't know this one.
    void ignore() const;

private:
    script_element looked_at(xml_io::index index) const;

    std::shared_ptr<script_text> text_; // null: none
    xml_io::index index_ = xml_io::none;
};

// The engine. Steps are taken strictly in script order, and taking one uses it up.
class test {
public:
    // The next step when it is a "chk" step for that object; none otherwise, and the step is used
    // up all the same unless put_back gives it another chance.
    virtual script_element next_step_of(const char* object) = 0;
    virtual void put_back() = 0;

    [[noreturn]] virtual void error(const char* text) = 0;
    virtual void announce(const char* object) = 0; // lists it in the report
    virtual void report_exe(const char* object, packet content) = 0;
    virtual void report_chk(const char* object, packet content) = 0;
    virtual void debug_text(std::string_view text) = 0;
    // Helps the author to find a mistake; shown when the run has ended.
    virtual void remark(const std::string&) {}

protected:
    ~test() = default;
};

extern constinit test* the_test; // null until the program has started it

inline void remark(const std::string& text) {
    if (the_test)
        the_test->remark(text);
}

// What ends the run when the next step doesn't answer a call to the system or to TLS; other objects
// say "chk failed".
constexpr char wrong_chk[] = "wrong chk";

// Anything that a script can name: "exe" steps tell it what to do, "chk" steps answer what the code
// under test asks of it. Names are unique and exact.
class test_object : public event_watcher {
public:
    explicit test_object(const char* name); // null: it gets its name later
    test_object(const test_object&) = delete;
    test_object& operator=(const test_object&) = delete;
    virtual ~test_object();

    void set_name(const char* name); // only the first name counts
    const char* name() const { return name_.c_str(); }

    // Does what the step's children say. Whoever makes the code under test act runs the event queue
    // as the last thing.
    virtual void exe(const script_element& step) = 0;
    virtual serial* get_serial() { return nullptr; }

    // The code under test calls this object: the next step must be a "chk" step for it that holds
    // an element named like the call, whose attributes are the answer. Ends the run without it.
    script_element expect_call(const char* call, const char* error = no_call);
    // The same where a script may leave the step out.
    script_element optional_call(const char* call);
    // Ends the run over a call that the next step doesn't answer, and shows the step that would.
    // The answer, what its author has to fill in, stands only there and not in the report.
    [[noreturn]] void unexpected_call(const char* call, const std::string& attributes = {},
                                      const char* error = no_call, const char* answer = "");

    // The event was sent to a serial that this object watches and matched the step; `element` names
    // it there. Doubles read further values from the element, and answer questions in the event.
    virtual void matched_event(serial& receiver, serial& sender, event& e,
                               const script_element& element);

    void event_sent(serial& receiver, serial& sender, event& e) final;
    void serial_destroyed(serial& gone) final;

protected:
    static constexpr char no_call[] = "chk failed";

private:
    std::string name_;
};

test_object* find_test_object(const char* name); // null when there is none
std::vector<std::string_view> test_object_names();

// Writes a name and a value as they stand in a script: `name="value"`.
std::string script_attribute(const char* name, std::string_view value);

} // namespace tarv_os
