// The module of a DECT radio: radio.h has the map.
#pragma once

#include "common/dect/dectusers_if.h"
#include "common/dect/radio/air_clock.h"
#include "common/dect/radio/call_dispatch.h"
#include "common/dect/radio/context/extra_masters.h"
#include "common/dect/radio/context/master_password.h"
#include "common/dect/radio/handsets/air_events.h"
#include "common/dect/radio/handsets/air_relay.h"
#include "common/dect/radio/handsets/message_waiting.h"
#include "common/dect/radio/interface/leg_factory.h"
#include "common/dect/radio/radio_parts.h"
#include "common/dect/radio/radio_reports.h"
#include "common/dect/radio/registration/air_activation.h"
#include "common/dect/radio/registration/master_table.h"
#include "common/os/modular.h"

namespace tarv_os {

// Owns the parts, and passes each event and command to the part that handles it.
class dectradio final : public modular_entity,
                        public serial,
                        config_context,
                        stream_budget,
                        radio_leg_factory {
public:
    MEM_CLASS(dectradio, "dectradio")

    // The command line's arguments before the options.
    struct start_words {
        explicit start_words(arguments line);
        const char *provider, *argument, *air, *display, *users, *commands; // null if none
        uint16_t streams, srtp_streams;
    };
    dectradio(modular& owner, dectusers_if& module, dectlocalusers& users, arguments line);
    ~dectradio() override;

    radio_context& context() { return context_; }

private:
    // ---- dectradio.cpp
    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t timer) override { callback_timer::expire(timer); }
    void on_closed(serial_event_close& e);
    void on_config_result(module_event_config_result&);
    void on_version(vars_notify& e);
    void on_setup(sig_event_setup& e);
    void on_link(sig_event_link_info& e);
    void on_discovered(ras_event_discovery_confirm& e);
    void on_message(ras_event_tarvelonics_data& e, serial* sender);

    uint32_t limit() const override;
    void check_limit() override;
    std::unique_ptr<air_leg> make_air_leg(radio_call& call, call_direction direction,
                                          std::unique_ptr<facility_entity> entity) override;
    std::unique_ptr<radio_master_leg>
    make_master_leg(radio_call& call, dectradio_reg_if& registration, call_direction direction,
                    unsigned number, std::unique_ptr<facility_entity> entity) override;

    // ---- dectradio_update.cpp
    bool cmd(bool is_new, arguments line) override;
    void parse_option_unknown(arguments group) override;
    bool restart_is_needed() const;
    void apply_trace_options();
    void start();

    // ---- dectradio_form.cpp
    packet xml_info(arguments words) override;
    void write_masters(xml_body_node info) const;
    void write_connection(xml_body_node info) const;
    void prepare_form() override { extra_masters_.begin_form(); }
    void form_option_unknown(arguments group, config_lines& lines) override;

    // ---- dectradio_commands.cpp
    packet path_cmd(serial& requester, arguments words, const char* path) override;
    packet calls_xml(arguments words);
    packet broadcast_xml() const;
    packet request_handset(arguments words);
    packet send_location(arguments words);
    packet remove_handset(arguments words);

    const start_words start_;
    dectusers_if& module_;
    radio_options options_{this};
    extra_masters extra_masters_;
    master_password password_;
    bool password_changed_ = false;
    bool busy_reported_ = false; // has reported that all streams are in use

    radio_context context_;
    radio_parts parts_;
    radio_reports reports_{parts_};
    air_activation activation_{parts_};
    air_clock clock_{parts_};
    master_table masters_{parts_};
    air_relay air_{parts_};
    air_events air_events_{parts_};
    message_waiting waiting_{parts_};
    call_dispatch calls_{parts_};
};

} // namespace tarv_os
