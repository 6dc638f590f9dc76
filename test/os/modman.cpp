#include "common/lib/command_line.h"
#include "common/lib/str.h"
#include "common/os/debug.h"
#include "common/os/module.h"
#include "test/test.h"

#include <algorithm>
#include <cstring>

namespace tarv_os {

namespace {

constinit std::vector<module_entity*> started; // all module instances, in the order of their start
constinit std::vector<resource_driver*> drivers;
constinit arguments start_line; // valid while an instance reads it

// Splits a start or command line into words. The line is cut off at 1999 characters and 100 words.
class cut_line {
public:
    explicit cut_line(const char* line)
        : text_(str::copy(line, 1999)), cut_(lib_tokenize(text_.data(), 100)) {}
    arguments words() const { return cut_.words; }

private:
    std::string text_;
    command_words cut_;
};

void start_instance(module& kind, arguments args) {
    const arguments of_another = std::exchange(start_line, args);
    module_entity* const instance = kind.create(args);
    start_line = of_another;
    if (instance)
        started.push_back(instance);
}

// Receives the event SERIAL_CLOSE of media channels.
class channel_closer final : public serial {
public:
    channel_closer() : serial("MODMAN") {}
    void serial_event(serial*, event& e) override {
        if (!e.is<serial_event_close>())
            return;
        for (resource_driver* driver : std::vector(drivers))
            send(driver->driver_serial(), e.clone());
    }
};

// Receives the event SERIAL_CLOSE with which an object asks to be deleted.
class built_in_close_receiver final : public serial {
public:
    built_in_close_receiver() : serial("CLOSE") {}
    void serial_event(serial*, event& e) override { delete_closed(e); }
};

constinit serial* scripted_close_receiver = nullptr;

} // namespace

serial& close_receiver() {
    static built_in_close_receiver built_in;
    return scripted_close_receiver ? *scripted_close_receiver : built_in;
}

void set_close_receiver(serial* receiver) {
    scripted_close_receiver = receiver;
}

module* module::find(const char* name) {
    module* kind = newest_;
    while (kind && std::strcmp(kind->name_, name) != 0)
        kind = kind->next_;
    return kind;
}

module_entity::~module_entity() {
    std::erase(started, this);
}

resource_driver::~resource_driver() {
    std::erase(drivers, this);
}

void modman::start(arguments args) {
    if (args.size() < 2)
        return;
    module* kind = module::find(args[0]);
    if (!kind) {
        debug::printf("%s not found", args[0]);
        return;
    }
    for (const module_entity* instance : started)
        if (str::equal_nocase(instance->instance_name(), args[1]))
            return;
    debug::printf("start %s %s", args[0], args[1]);
    start_instance(*kind, args.subspan(1));
}

void modman::start_cmdline(const char* line) {
    const cut_line cut(line);
    const arguments words = cut.words();
    if (words.size() < 2)
        return;
    if (module* kind = module::find(words[0]))
        start_instance(*kind, words.subspan(1));
}

bool modman::cmd(arguments args) {
    module_entity* instance = args.size() < 2 ? nullptr : find(args[0]);
    return instance && instance->cmd(args.subspan(1));
}

bool modman::cmd_cmdline(const char* line) {
    const cut_line cut(line);
    return cmd(cut.words());
}

module_entity* modman::find(const char* instance_name) {
    for (module_entity* instance : started)
        if (std::strcmp(instance->instance_name(), instance_name) == 0)
            return instance;
    // These names get no remark if no such instance exists: "-", "." and "X", with which start
    // lines say that the module must do without a service, and the name of the log, which few
    // scripts start.
    const auto is_it = [=](const char* word) { return std::strcmp(word, instance_name) == 0; };
    const std::string_view name = instance_name;
    if (name.size() > 1 && name[0] != '/' && !name.starts_with("LOG") &&
        std::ranges::any_of(start_line, is_it))
        remark(lib_string("no instance %s", instance_name));
    return nullptr;
}

serial* modman::find_serial(const char* instance_name) {
    module_entity* instance = instance_name ? find(instance_name) : nullptr;
    return instance ? instance->get_serial() : nullptr;
}

void modman::register_driver(resource_driver& driver) {
    drivers.push_back(&driver);
}

serial* modman::create_channel(int type, serial& owner, context_t context, const char* name,
                               serial* peer) {
    for (resource_driver* driver : drivers)
        if (serial* channel = driver->create_channel(type, owner, context, name, peer))
            return channel;
    return nullptr;
}

serial& modman::manager() {
    static channel_closer manager;
    return manager;
}

} // namespace tarv_os
