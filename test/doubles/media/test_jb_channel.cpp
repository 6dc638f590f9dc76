#include "common/media/endpoint/jitter_buffer.h"
#include "common/os/module.h"
#include "test/doubles/media/close_result.h"
#include "test/doubles/test_media_channel.h"

namespace tarv_os {

// A real jitter buffer without audio. It handles its own events.
class test_jb_channel final : public module_entity, public jitter_buffer, public test_object {
public:
    explicit test_jb_channel(arguments args)
        : module_entity(args[0]), jitter_buffer("SERIAL", this, false), test_object(args[0]) {}

    serial* get_serial() override { return this; }

    void exe(const script_element& step) override {
        if (const script_element asked = step.child("create_media_channel"))
            (new test_media_channel(asked.attribute("name")))->reports_to = this;
        if (const script_element asked = step.child("jb_close"))
            check_close_result(asked, close());
        serial_queue_run();
    }

private:
    void jb_closed() override { expect_call("jb_closed"); }
    size_t produce(std::span<uint8_t>) override { return 0; }
    void play_out(byte_view) override {}
};

static module_of<test_jb_channel> test_jb_channel_kind("test_jb_channel");

} // namespace tarv_os
