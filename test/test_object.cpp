#include "common/os/debug.h"
#include "common/voip/ras_event.h"
#include "test/script_form.h"

#include <cstring>
#include <cxxabi.h>
#include <unordered_map>

namespace tarv_os {

// The length of an object's name is limited. A script with a longer name contains a mistake.
constexpr size_t max_name_length = 31;

// All test objects by name. The keys point into the objects. Static objects register before main()
// and unregister after it, so the registry is never destroyed.
static auto& registry() {
    static auto& all = *new std::unordered_map<std::string_view, test_object*>;
    return all;
}

test_object* find_test_object(const char* name) {
    const auto found = registry().find(name);
    return found == registry().end() ? nullptr : found->second;
}

std::vector<std::string_view> test_object_names() {
    std::vector<std::string_view> names;
    for (const auto& [name, object] : registry())
        names.push_back(name);
    return names;
}

test_object::test_object(const char* name) {
    set_name(name);
}

test_object::~test_object() {
    if (find_test_object(name()) == this)
        registry().erase(name_);
}

void test_object::set_name(const char* name) {
    if (!name || !name_.empty())
        return;
    if (strlen(name) > max_name_length)
        fail(lib_string("name of test object too long: %s", name).c_str());
    if (!*name)
        remark("the new object has no name; write one into ret");
    name_ = name;
    const test_object* former = find_test_object(name);
    if (former && former->bound_for_life && !former->bound_for_life->get())
        registry().erase(name_);
    if (!registry().emplace(name_, this).second) {
        if (*name)
            remark(lib_string("there is another %s already", name));
        assertion_failed("btree-put");
    }
    if (the_test)
        the_test->announce(name);
}

std::string script_attribute(const char* name, std::string_view value) {
    return lib_string("%s=\"%s\"", name, xml_escape(value));
}

// ---- Calls of the code under test

script_element test_object::expect_call(const char* call, const char* error) {
    const script_element found = the_test->next_step_of(name()).child(call);
    if (!found)
        unexpected_call(call, {}, error);
    return found;
}

void test_object::unexpected_call(const char* call, const std::string& attributes,
                                  const char* error, const char* answer) {
    const std::string step = lib_string("<chk obj=\"%s\"><%s%s%s", name(), call,
                                        attributes.empty() ? "" : " ", attributes);
    debug::printf("%s/></chk>", step);
    remark(lib_string("came: %s%s%s/></chk>", step, *answer ? " " : "", answer));
    fail(error);
}

script_element test_object::optional_call(const char* call) {
    const script_element found = the_test->next_step_of(name()).child(call);
    if (!found)
        the_test->put_back();
    return found;
}

// ---- Events for watched serials

// Returns a class name as in the source code, without namespaces. For an event record, returns the
// name of its event class.
static std::string class_name(const std::type_info& type) {
    const std::unique_ptr<char, decltype(&free)> whole(
        abi::__cxa_demangle(type.name(), nullptr, nullptr, nullptr), &free);
    std::string name = whole.get();
    name.erase(0, name.rfind(':') + 1);
    if (name.ends_with('>'))
        name.pop_back();
    return name;
}

// Breaks a text after each line end, so that errors show it readably. The author can still copy it,
// because scripts drop the indentation.
static std::string line_by_line(std::string source) {
    constexpr std::string_view line_end = "<crlf/>";
    for (size_t at = 0; (at = source.find(line_end, at)) != source.npos;) {
        at += line_end.size();
        if (source.compare(at, 2, "</") != 0 && source.compare(at, line_end.size(), line_end) != 0)
            source.insert(at, "\n        ");
    }
    return source;
}

void remark_first_difference(byte_view expected_bytes, byte_view came_bytes) {
    const std::string_view expected = expected_bytes.characters(), came = came_bytes.characters();
    const size_t at = std::ranges::mismatch(expected, came).in1 - expected.begin();
    const bool texts = test_is_text(expected) && test_is_text(came);
    const std::string_view same = came.substr(0, at);
    const size_t line_start = same.rfind('\n') + 1;
    constexpr size_t shown_before = 60, longest = 160; // lines of SOAP and JSON can be very long
    const size_t shown_from = std::max(line_start, at - std::min(at, shown_before));
    remark(texts ? lib_string("first in line %u, column %u:", std::ranges::count(same, '\n') + 1,
                              at - line_start + 1)
                 : lib_string("first behind %u bytes:", at));
    const auto shown = [&](std::string_view all) {
        constexpr size_t some_bytes = 16;
        if (!texts)
            return test_hex_source(packet(all.substr(at, some_bytes)));
        all.remove_prefix(shown_from);
        const std::string_view line = all.substr(0, std::min(all.find('\n'), all.size()) + 1);
        return (shown_from > line_start ? "..." : "") + test_text_source(line.substr(0, longest)) +
               (line.size() > longest ? "..." : "");
    };
    remark("    expected: " + shown(expected));
    remark("    but came: " + shown(came));
}

// Shows the first element that differs within two events. Lists of codecs and facilities are long.
static void remark_first_different_element(const std::string& expected, const std::string& came) {
    const size_t at = std::ranges::mismatch(expected, came).in1 - expected.begin();
    const auto shown = [&](const std::string& all) {
        const size_t start = all.rfind('<', at);
        return all.substr(start, all.find('>', at) + 1 - start);
    };
    remark("    expected: " + shown(expected));
    remark("    but came: " + shown(came));
}

static void remark_event(const char* object, const event& e) {
    if (!*object)
        remark("the object has no name; write one into ret of the step that creates it");
    const std::string element = line_by_line(source_of(e));
    remark(element.empty()
               ? lib_string("came: an event for %s that scripts can't name", object)
               : lib_string("came: <chk obj=\"%s\"><ev>%s</ev></chk>", object, element));
}

// The bytes that an event carries. Traces leave out secret ones, but the author of a script needs
// them to find a difference.
static const packet* payload_of(const event& e) {
    const auto* secret = e.as<ras_event_tarvelonics_data>();
    return secret ? &secret->data : e.data();
}

static void report_difference(const test_object& object, const event& came, const event& expected,
                              const char* difference) {
    debug::printf("%s: event compare failed, received event and read event from test script:",
                  object.name());
    for (const event* shown : {&came, &expected}) {
        debug::print_event(*shown);
        if (const packet* data = shown->data())
            debug::dump_packet(*data);
    }
    debug::printf("%s is %s", object.name(), class_name(typeid(object)));
    debug::printf("difference: %s", difference);
    remark_event(object.name(), came);
    remark(lib_string("difference: %s", difference));
    const packet *expected_bytes = payload_of(expected), *came_bytes = payload_of(came);
    if (came_bytes && expected_bytes && !came_bytes->equal(*expected_bytes))
        return remark_first_difference(expected_bytes->str(), came_bytes->str());
    const std::string expected_source = source_of(expected), came_source = source_of(came);
    const std::string element = std::string("<") + difference;
    constexpr char unwritable[] = "<!--"; // the source has a comment instead of the element
    if (str::contains(expected_source, element) && str::contains(came_source, element) &&
        !str::contains(came_source, unwritable))
        remark_first_different_element(expected_source, came_source);
}

void test_object::event_sent(serial& receiver, serial& sender, event& e) {
    const auto wrong = [&](const char* finding, const char* error) {
        debug::printf("%s: %s %s(%x):", name(), finding, class_name(e.record_class()), e.number());
        debug::print_event(e);
        debug::printf("%s is %s", name(), class_name(typeid(*this)));
        remark_event(name(), e);
        fail(error);
    };
    const script_element step = the_test->next_step_of(name());
    if (!step)
        wrong("check missed for event", "check missed");
    const script_element ev = step.child("ev");
    if (!ev)
        wrong("wrong check, check for event missed, received event", "wrong check");
    const script_element element = ev.first_child();
    if (!script_form_base::find(element.name()))
        wrong("no event has the name in the check, received event", "unkown event");
    auto from = reinterpret_cast<context_t>(&sender);
    test_read_attr_var(from, ev, "src"); // src="$>name" stores the sender in a variable
    const auto [expected, difference] = check_event(e, element);
    if (!expected)
        wrong("event type compare failed, received event", "wrong event");

    if (difference) {
        report_difference(*this, e, expected, difference);
        fail("event compare failed");
    }
    matched_event(receiver, sender, e, element);
}

void test_object::matched_event(serial&, serial&, event&, const script_element&) {}

void test_object::serial_destroyed(serial&) {
    if (!the_test->next_step_of(name()).child("deleted")) {
        debug::printf("%s: delete check failed", name());
        remark(lib_string("came: <chk obj=\"%s\"><deleted/></chk>", name()));
        fail("wrong delete");
    }
}

} // namespace tarv_os
