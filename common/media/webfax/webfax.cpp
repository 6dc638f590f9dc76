// The module that creates fax channels for other modules:
//     webfax WEBFAX 0 FILES CHANNELS [/trace] [/disable-ECM]
#include "common/lib/str.h"
#include "common/media/webfax/webfax_ch.h"
#include "common/os/module.h"
#include "common/os/vars.h"

#include <unordered_map>

namespace tarv_os {

namespace {

class webfax final : public module_entity, public serial, resource_driver {
public:
    MEM_CLASS(webfax, "webfax")

    webfax(arguments args, file_provider& files)
        : module_entity(args[0]), serial("WEBFAX", *this), files_(files),
          max_channels_(args.size() > 3 ? str::to_unsigned(args[3]) : 0) {
        configure(args);
        modman::register_driver(*this);
        if (the_vars)
            the_vars->create("FAX", "CHANNELS", -1, std::to_string(max_channels_),
                             vars_type::plain);
        trace("webfax::webfax()");
    }

    void configure(arguments args) {
        const auto has = [&](const char* option) {
            return std::ranges::any_of(args,
                                       [&](auto word) { return str::equal_nocase(word, option); });
        };
        trace = has("/trace");
        ecm_allowed_ = !has("/disable-ECM");
        for (const auto& [key, channel] : channels_)
            channel->trace = trace;
    }

    serial* get_serial() override { return this; }

private:
    serial& driver_serial() override { return *this; }

    serial* create_channel(int type, serial& user, context_t context, const char*,
                           serial*) override {
        constexpr int plain = 16, with_dsp = 19;
        if ((type != plain && type != with_dsp) || channels_.size() >= max_channels_ ||
            !kernel::alloc_mips(webfax_ch::mips))
            return nullptr;
        auto made = std::make_unique<webfax_ch>(*this, files_, ecm_allowed_, trace);
        if (type == with_dsp && !made->use_dsp())
            return nullptr;
        made->bind(user, context);
        serial* const channel = made.get();
        channels_[channel] = std::move(made);
        return channel;
    }

    void serial_event(serial* sender, event& e) override {
        // The channel may belong to another module. Then there is nothing to erase.
        if (const auto* close = e.as<serial_event_close>())
            channels_.erase(close->closing);
        else
            answer(*sender, e);
    }

    file_provider& files_;
    const uint32_t max_channels_;
    bool ecm_allowed_ = true;
    std::unordered_map<const serial*, std::unique_ptr<webfax_ch>> channels_;
};

class webfax_module final : public module {
public:
    using module::module;

    module_entity* create(arguments args) override {
        if (args.size() > 1 && str::to_int(args[1]))
            return nullptr;
        if (auto* files =
                modman::find_interface<file_provider>(args.size() > 2 ? args[2] : nullptr))
            return new webfax(args, *files);
        debug::printf("WEBFAX: file provider module not found.");
        return nullptr;
    }
    module_entity* update(arguments args, module_entity& running) override {
        static_cast<webfax&>(running).configure(args);
        return &running;
    }
} webfax_kind("webfax");

} // namespace

} // namespace tarv_os
