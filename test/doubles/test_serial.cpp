#include "test/doubles/test_serial.h"

namespace tarv_os {

static module_of<test_serial> test_serial_kind("test_serial");

// Returns the module instance that the start line names after "/bind" or as a plain word. The
// serial becomes its user. Returns null if the line names none.
static const char* instance_to_bind(arguments words) {
    if (const char* named = str::args_value(words, "/bind"))
        return named;
    const bool has_options =
        str::args_value(words, "/autobind") || str::args_value(words, "/irql-serial");
    return has_options || words.empty() || words[0][0] == '/' ? nullptr : words[0];
}

test_serial::test_serial(arguments start_line) : module_double(start_line, start_line[0]) {
    const arguments words = start_line.subspan(1);
    trace = str::args_value(words, "/trace");
    autobind_ = str::args_value(words, "/autobind");
    if (const char* instance = instance_to_bind(words)) {
        serial* provider = modman::find_serial(instance);
        if (!provider)
            fail("bind");
        provider->bind(*this, 0);
    }
    deletes_closed_ = str::args_value(words, "/irql-serial");
    if (deletes_closed_)
        set_close_receiver(this);
}

test_serial::~test_serial() {
    if (&close_receiver() == this)
        set_close_receiver(nullptr);
}

void test_serial::matched_event(serial&, serial& sender, event& e, const script_element&) {
    if (autobind_) {
        unbind();
        bind(sender, 0);
    }
    if (deletes_closed_)
        delete_closed(e);
}

} // namespace tarv_os
