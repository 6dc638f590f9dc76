#include "common/os/services.h"
#include "test/doubles/double.h"

namespace tarv_os {

class test_file final : public test_double<> {
    using test_double::test_double;
};

// A file system that the script plays.
class test_file_provider final : public module_double<file_provider> {
public:
    explicit test_file_provider(arguments args) : module_double(args, "FILE-PROVIDER") {}

    serial* create_file(serial& user, context_t context, const char* name, bool) override {
        const script_element step =
            creating_step("create_file", script_attribute("name", str::view(name)));
        step.accept_unused("name"); // shown in errors, but not compared
        auto* file = new test_file(step.attribute("ret"));
        bind_for_life(*file, user, context);
        return file;
    }
    serial* create_directory(serial&, context_t, const char*, bool) override { return nullptr; }

    void exe(const script_element&) override {}
};

static module_of<test_file_provider> test_file_provider_kind("test_file_provider");

class fileio_directory_user final : public test_double<> {
    using test_double::test_double;
};

// Plays the user of a real file system.
static class test_fileio_user final : public test_double<> {
public:
    test_fileio_user() : test_double("test_fileio_user") {}

    void exe(const script_element& step) override {
        if (const script_element asked = step.child("create_directory"))
            create_directory(asked);
        serial_queue_run();
    }

private:
    static void create_directory(const script_element& asked) {
        auto* provider = modman::find_interface<file_provider>(asked.attribute("provider"));
        if (!provider)
            fail("serial not found");
        auto* user = new fileio_directory_user(asked.attribute("ret"));
        if (serial* directory = provider->create_directory(*user, 0, "DIRECTORY", false))
            user->play_user_of(*directory);
    }
} test_fileio_user;

} // namespace tarv_os
