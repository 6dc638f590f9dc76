// The script engine as test objects and the simulated operating system see it, and the base of all
// objects that a script can name.
#pragma once

#include "common/lib/document/xml.h"
#include "common/lib/packet.h"
#include "common/os/event.h"

#include <memory>
#include <optional>
#include <string>

namespace tarv_os {

class test_object;
struct script_text;

// One element of a script, or none. The texts that it returns stay valid while this object exists,
// even if the code under test takes further steps.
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

    const xml_io& document() const; // together with index() gives access to everything else
    xml_io::index index() const { return index_; }

    // Returns the attributes and child elements that were never read, as a script writes them.
    std::vector<std::string> ignored() const;
    // Test objects that read all child elements call this for one that they don't know. The run
    // then reports it as ignored.
    void ignore() const;
    // Accepts an attribute that has no effect. The run would otherwise report it as ignored.
    void accept_unused(const char* name) const { attribute(name); }

private:
    script_element mark_read(xml_io::index index) const;

    std::shared_ptr<script_text> text_; // null if there is no element
    xml_io::index index_ = xml_io::none;
};

// The script engine. Steps are taken strictly in script order, and taking a step uses it up.
class test {
public:
    // Uses up the next step. Returns it if it is a "chk" step for that object, else none.
    // put_back() makes it the next step again.
    virtual script_element next_step_of(const char* object) = 0;
    virtual void put_back() = 0;

    [[noreturn]] virtual void error(const char* text) = 0;
    // Adds the object to the report's list of objects.
    virtual void announce(const char* object) = 0;
    virtual void report_exe(const char* object, packet content) = 0;
    virtual void report_chk(const char* object, packet content) = 0;
    virtual void debug_text(std::string_view text) = 0;
    // Adds a hint for the script's author, which is shown when the run has ended.
    virtual void remark(const std::string&) {}

protected:
    ~test() = default;
};

extern constinit test* the_test; // the engine; null until the program has created it

inline void remark(const std::string& text) {
    if (the_test)
        the_test->remark(text);
}

// Shows the first differing line of two texts. For other bytes, shows those from the first
// difference.
void remark_first_difference(byte_view expected, byte_view came);

// The error that ends the run if the next step doesn't answer a call to the simulated system or to
// TLS. Other test objects report "chk failed".
constexpr char wrong_chk[] = "wrong chk";

// An object that a script can name. "exe" steps give it commands, and "chk" steps answer calls from
// the code under test. Names are unique, and case matters.
class test_object : public event_watcher {
public:
    explicit test_object(const char* name); // null if set_name() follows
    test_object(const test_object&) = delete;
    test_object& operator=(const test_object&) = delete;
    virtual ~test_object();

    void set_name(const char* name); // ignored if the object already has a name
    const char* name() const { return name_.c_str(); }

    // Executes the commands in the step's children. An object whose commands make the code under
    // test act must run the event queue at the end.
    virtual void exe(const script_element& step) = 0;
    virtual serial* get_serial() { return nullptr; }

    // Reports a call from the code under test to this object. The next step must be a "chk" step
    // for this object with an element named like the call, whose attributes are the answer.
    // Otherwise the run ends with an error.
    script_element expect_call(const char* call, const char* error = no_call);
    // Like expect_call(), but returns none if the next step doesn't answer the call.
    script_element optional_call(const char* call);
    // Ends the run because the next step doesn't answer a call. The report and the console show a
    // step that would, the console also with `answer`: the part that the author must fill in.
    [[noreturn]] void unexpected_call(const char* call, const std::string& attributes = {},
                                      const char* error = no_call, const char* answer = "");

    // Called when an event to a serial that this object watches has matched the step. `element` is
    // the event's element in the step. Doubles read further values from it, and answer queries in
    // the event.
    virtual void matched_event(serial& receiver, serial& sender, event& e,
                               const script_element& element);

    // The one object of the code under test that this object exists for, such as the other side of
    // a call. Once it is gone, a new object can take the name.
    std::optional<serial_ref> bound_for_life;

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
