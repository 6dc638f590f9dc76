#include "common/media/rtpch.h"
#include "test/doubles/double.h"

namespace tarv_os {

// Owns one RTP channel, which gets the events that the script sends. If another event refers to
// this object by its name, the channel is meant.
class rtpch_channel_user final : public test_double<> {
public:
    rtpch_channel_user(const char* name, rtpch_if& module)
        : test_double(name), channel_(module.create_rtp(*this, 0, "RTPCH-CHANNEL", false)) {}

    serial* get_serial() override { return channel_.get(); }

private:
    serial* receiver(const script_element&) override { return channel_.get(); }

    const serial_ref channel_;
};

// Uses the module "rtpch". Events that the script sends go to the module instance used last.
static class test_rtpch_user final : public test_double<> {
public:
    test_rtpch_user() : test_double("test_rtpch_user") {}

    serial* get_serial() override { return module_.get(); }

    void exe(const script_element& step) override {
        if (const script_element asked = step.child("create_rtp")) {
            const char* instance = asked.attribute("rtpch");
            auto* module = dynamic_cast<rtpch_if*>(modman::find_serial(instance));
            module_ = module;
            if (module)
                new rtpch_channel_user(asked.attribute("ret"), *module);
            else
                remark(lib_string("no rtpch %s", str::view(instance)));
        }
        test_double::exe(step);
    }

private:
    serial* receiver(const script_element&) override { return module_.get(); }

    serial_ref module_;
} test_rtpch_user;

} // namespace tarv_os
