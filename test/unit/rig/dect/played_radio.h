// Plays the services of a DECT radio that its legs and calls need, for tests of a single leg or
// call.
#pragma once

#include "common/dect/radio/radio.h"
#include "test/unit/rig/fake_stack.h"
#include "test/unit/rig/stack_rig.h"

namespace tarv_os {

// A registration at a master, which is a fake signaling with a listening call.
class played_registration final : public dectradio_reg_if {
public:
    explicit played_registration(context_t reference = 1, const char* name = "MASTER")
        : master(name), reference_(reference),
          listener_(master.create_call(listening, 0, 0, "LISTEN", false)) {
        listening.send(*listener_, sig_event_listen{});
        serial_queue_run();
    }

    event_recorder<> listening{"LISTENER"}; // receives the calls offered by the master
    fake_signaling master;
    master_settings profile;
    int uses = 0;

    context_t reference() const override { return reference_; }
    shared_signaling master_signaling() const override {
        return const_cast<fake_signaling&>(master);
    }
    call* listen_call() const override { return listener_; }
    const master_settings& settings() const override { return profile; }

private:
    void inc_usage() override { ++uses; }
    void dec_usage() override { --uses; }

    const context_t reference_;
    call* const listener_;
};

// Plays the radio. Deletes objects that end by sending SERIAL_CLOSE to it.
class played_radio : radio_system, radio_masters, stream_budget {
public:
    virtual ~played_radio() = default;

    struct option_list final : config_context {};
    struct closing_serial final : serial {
        closing_serial() : serial("RADIO") {}
        void serial_event(serial*, event& e) override { delete_closed(e); }
    };

    stack_kernel kernel;
    running_time time;
    closing_serial self;
    option_list option_names;
    radio_options options{&option_names};
    system_settings system;
    event_recorder<> log_lines{"LOG"};
    played_registration registration; // registration at the primary master
    uint32_t max_streams = 0;

    radio_context& context() { return context_; }
    using stream_budget::in_use;

private:
    const system_settings& settings() const override { return system; }
    serial* log() const override { return const_cast<event_recorder<>*>(&log_lines); }

    dectradio_reg_if* primary() const override {
        return const_cast<played_registration*>(&registration);
    }
    dectradio_reg_if* find(context_t reference) const override {
        return reference == registration.reference() ? primary() : nullptr;
    }
    void send(context_t, dect_message) override {}
    choice select_master(std::string_view, std::string_view) override {
        return {choice::outcome::unknown};
    }
    text recording_address() const override { return options.record.value(); }

    uint32_t limit() const override { return max_streams; }
    void check_limit() override {}

    struct no_legs final : radio_leg_factory {
        std::unique_ptr<air_leg> make_air_leg(radio_call&, call_direction,
                                              std::unique_ptr<facility_entity>) override {
            return nullptr;
        }
        std::unique_ptr<radio_master_leg>
        make_master_leg(radio_call&, dectradio_reg_if&, call_direction, unsigned,
                        std::unique_ptr<facility_entity>) override {
            return nullptr;
        }
    } no_legs_;
    radio_context context_{.self = self,
                           .name = "RADIO",
                           .full_name = "DECT RADIO",
                           .options = options,
                           .users = *this,
                           .masters = *this,
                           .legs = no_legs_,
                           .streams = *this};
};

} // namespace tarv_os
