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

// One element of a script, or none. Texts that it returns stay valid as long as it is held, even
// while the code under test takes further steps.
class script_element {
public:
    script_element() = default;
    script_element(std::shared_ptr<script_text> text, xml_io::index index);

    explicit operator bool() const { return index_ != xml_io::none; }
    const char* name() const;
    const char* attribute(const char* name) const; // null when absent
    bool has(const char* name) const { return attribute(name) != nullptr; }

    script_element child(const char* name) const; // the first element of that name
    script_element first_child() const;
    script_element next_sibling() const;
    script_element next_sibling(const char* name) const;

    const xml_io& document() const; // together with index(), for all other access
    xml_io::index index() const { return index_; }

    // The attributes and elements that were never read, as a script writes them.
    std::vector<std::string> ignored() const;
    // An object that reads all elements calls this for one that it doesn't know. The element is
    // then reported as ignored.
    void ignore() const;

private:
    script_element mark_read(xml_io::index index) const;

    std::shared_ptr<script_text> text_; // null if this is no element
    xml_io::index index_ = xml_io::none;
};

// The engine. Steps are taken strictly in script order, and taking one uses it up.
class test {
public:
    // Uses up the next step. Returns it if it is a "chk" step for that object, else none.
    // put_back() makes it the next step again.
    virtual script_element next_step_of(const char* object) = 0;
    virtual void put_back() = 0;

    [[noreturn]] virtual void error(const char* text) = 0;
    virtual void announce(const char* object) = 0; // adds it to the report's list of objects
    virtual void report_exe(const char* object, packet content) = 0;
    virtual void report_chk(const char* object, packet content) = 0;
    virtual void debug_text(std::string_view text) = 0;
    // Adds a hint for the script's author, which is shown when the run has ended.
    virtual void remark(const std::string&) {}

protected:
    ~test() = default;
};

extern constinit test* the_test; // null until the program has started it

inline void remark(const std::string& text) {
    if (the_test)
        the_test->remark(text);
}

// The error that ends the run if the next step doesn't answer a call to the system or to TLS. Other
// objects say "chk failed".
constexpr char wrong_chk[] = "wrong chk";

// Anything that a script can name. "exe" steps give it commands, "chk" steps answer calls from the
// code under test. Names are unique and must match exactly.
class test_object : public event_watcher {
public:
    explicit test_object(const char* name); // null if set_name() follows
    test_object(const test_object&) = delete;
    test_object& operator=(const test_object&) = delete;
    virtual ~test_object();

    void set_name(const char* name); // ignored if the object already has a name
    const char* name() const { return name_.c_str(); }

    // Executes the commands in the step's children. An object that makes the code under test act
    // must run the event queue last.
    virtual void exe(const script_element& step) = 0;
    virtual serial* get_serial() { return nullptr; }

    // The code under test calls this object: the next step must be a "chk" step for it that holds
    // an element named like the call, whose attributes are the answer. Ends the run without it.
    script_element expect_call(const char* call, const char* error = no_call);
    // Like expect_call(), but returns none if the next step doesn't answer the call.
    script_element optional_call(const char* call);
    // Fails the run because the next step doesn't answer a call, and shows a step that would.
    // `answer`, the part that the author must fill in, appears only there and not in the report.
    [[noreturn]] void unexpected_call(const char* call, const std::string& attributes = {},
                                      const char* error = no_call, const char* answer = "");

    // Called when an event sent to a serial that this object watches has matched the step.
    // `element` describes it there. Doubles read further values from the element, and answer
    // queries in the event.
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

// Writes a name and a value as in a script: `name="value"`.
std::string script_attribute(const char* name, std::string_view value);

} // namespace tarv_os
