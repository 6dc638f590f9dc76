#include "common/protocol/dummyvoip/dummyvoip.h"

#include "common/os/module.h"
#include "common/voip/voip_options.h"

namespace tarv_os {

namespace {

// A gatekeeper that does nothing.
struct dummyvoip_gk_user final : serial, list_element {
    MEM_CLASS(dummyvoip_gk_user, "dummyvoip_gk_user")
    dummyvoip_gk_user() : serial("DUMMYVOIP_GK") {}
};

class dummyvoip final : public module_entity, public voip_provider {
public:
    MEM_CLASS(dummyvoip, "dummyvoip")

    explicit dummyvoip(arguments args)
        : module_entity(args[0]), voip_provider("dummyvoip", *this) {}

    serial* get_serial() override { return this; }
    voip_protocol get_protocol() override { return voip_protocol::none; }

    signaling* create_voip_signaling(const signaling_config& config) override {
        auto* line = dynamic_cast<dummyvoip_signaling*>(config.existing);
        if (!line || line->voip_type != config.voip_type)
            line = &lines_.put_tail(std::make_unique<dummyvoip_signaling>(lines_, config, *this));
        if (config.user)
            line->bind(*config.user, config.context);
        if (config.voip_type == voip_type::reg_endpoint ||
            config.voip_type == voip_type::reg_gateway)
            line->send_bound(ras_event_registration_up{.own_peer = true, .v6 = true, .kind = 2});
        return line;
    }

    serial* create_gatekeeper(const char*, serial& user, context_t context, const char*) override {
        serial& made = gatekeepers_.put_tail(std::make_unique<dummyvoip_gk_user>());
        made.bind(user, context);
        return &made;
    }

    void set_tone_set(signaling& line, int tone_set) override {
        if (auto* own = dynamic_cast<dummyvoip_signaling*>(&line))
            own->tone_set = tone_set;
    }

    void serial_event(serial* sender, event& e) override {
        const auto* close = e.as<serial_event_close>();
        if (!close)
            answer(*sender, e);
        else if (auto* line = alive_as<dummyvoip_signaling>(close->closing))
            line->close();
        else if (auto* gatekeeper = alive_as<dummyvoip_gk_user>(close->closing))
            gatekeepers_.remove(*gatekeeper);
    }

private:
    owning_list<dummyvoip_signaling> lines_;
    owning_list<dummyvoip_gk_user> gatekeepers_;
};

module_of<dummyvoip> dummyvoip_kind("dummyvoip");

} // namespace
} // namespace tarv_os
