#include "common/dect/radio/air/dectradio_dectcall.h"

#include "common/dect/radio/air/air_keypad.h"
#include "common/dect/radio/air/air_log.h"
#include "common/dect/radio/air/incoming_handovers.h"
#include "common/lib/enum_words.h"

namespace tarv_os {

namespace {

constexpr enum_words<air_state> air_state_names{
    "Init",           "Setup-sent", "Setup-received", "Setup-ack-sent", "Setup-ack-received",
    "Call-proc-sent", "Alerting",   "Ringing",        "Connected",      "Disc-sent",
    "Disc-received",  "Released"};

// The states in which an event may go to the handset, and the state that follows.
struct air_step {
    const event_type* type;
    std::initializer_list<air_state> from;
    air_state to;
};
using enum air_state;
const air_step steps_to_handset[] = {
    {&sig_event_setup::type, {init}, setup_sent},
    {&sig_event_setup_ack::type, {setup_received}, setup_ack_sent},
    {&sig_event_call_proc::type, {setup_received, setup_ack_sent}, call_proc_sent},
    {&sig_event_alert::type, {setup_received, setup_ack_sent, call_proc_sent}, alerting},
    {&sig_event_conn::type, {setup_received, setup_ack_sent, call_proc_sent, alerting}, connected},
};

class dectradio_dectcall final : public serial, public air_leg, private handover_in_owner {
public:
    MEM_CLASS_DESCRIBED(dectradio_dectcall, "dectradio_dectcall", describe)

    dectradio_dectcall(radio_context& radio, air_leg_owner& owner, std::string_view ipei,
                       call_direction direction, std::unique_ptr<facility_entity> entity);

    air_state state() const override { return state_; }
    call_direction direction() const override { return direction_; }
    bool was_connected() const override { return was_connected_; }
    bool has_air_call() const override { return air_.get_call(); }
    bool has_media() const override { return media_.is_open(); }

    void handle_setup(sig_event_setup setup) override;
    void to_air(event e, std::vector<event> facilities) override;
    void show(std::string_view display) override;
    void play(uint8_t signal) override;
    void inband_digits(sig_event_info digits) override;
    void send_facility(event facility) override;

    void to_media(event e) override { media_.to_master_side(std::move(e)); }
    void pause_media() override { media_.to_master_side(channel_event_pause{}); }
    void unpause_media() override { media_.to_master_side(channel_event_unpause{}); }
    packet channels() const override { return media_.channels(); }

    bool handover_request(dectradio_reg_if& registration, sig_event_setup& setup,
                          std::unique_ptr<facility_entity>& entity,
                          const event& handover) override {
        return handovers_.start(registration, setup, entity, handover);
    }

    void write_xml(xml_body_node call) const override;

private:
    static void describe(const void* object, packet& into);
    void serial_event(serial* sender, event& e) override;

    void from_handset(event e);
    bool on_alert(sig_event_alert& alert);
    bool on_conn(sig_event_conn& conn);
    void on_disc(sig_event_disc& disc);
    void on_rel(const sig_event_rel& rel);
    void report(event e, std::vector<event> facilities);

    void from_radio(dectradio_handover_in& leg, event e, std::vector<event> facilities) override;
    void handover_fault(log_event_error fault) override { owner_.fault(std::move(fault)); }
    void handover_closed(dectradio_handover_in& leg) override;

    bool enter_for(event& e);
    void end_check();

    radio_context& radio_;
    air_leg_owner& owner_;
    const std::string ipei_;
    const call_direction direction_;
    stream_in_use stream_;
    call_report report_;
    call_handle air_;
    air_media media_;
    incoming_handovers handovers_;
    air_state state_ = init;
    bool was_connected_ = false;
    bool ended_ = false; // the radio call knows that the leg has ended
    cause_ie cause_;     // cause with which the handset has released
};

dectradio_dectcall::dectradio_dectcall(radio_context& radio, air_leg_owner& owner,
                                       std::string_view ipei, call_direction direction,
                                       std::unique_ptr<facility_entity> entity)
    : serial(radio.self, "DECTRADIO-DECTCALL", mem_stamp_of_block(this)), radio_(radio),
      owner_(owner), ipei_(ipei), direction_(direction),
      stream_(radio.streams), report_{.from = *this,
                                      .log = radio.users.log(),
                                      .source = lib_string("%s/RADIOCALL-DECT", radio.name),
                                      .number = level(),
                                      .with_lines = radio.options.log},
      air_(*this, 0), media_(*this, air_),
      handovers_({radio, ipei_, *this, *this, owner, *this, media_}) {
    trace = radio.traces(radio_trace::air_leg);
    const bool from_handset = direction == call_direction::from_handset;
    ++(from_handset ? radio.statistics.calls_out : radio.statistics.calls_in);
    if (radio.air)
        air_.create_call(shared_signaling(*radio.air), radio.air_call_options(),
                         "DECTRADIO-CALL-DECT", radio.traces(radio_trace::stack));
    if (entity)
        air_.use_facility_entity(std::move(entity));
    else
        air_.create_facility_entity("DECT-FTY");
    if (!air_.get_call()) {
        cause_ = cause_ie::of(cause_destination_out_of_order);
        state_ = released;
    }
    if (!from_handset)
        return;
    sig_event_accept answer{.taker = air_.get_call()};
    if (!media_.open(radio.users.settings())) {
        air_.close();
        state_ = released;
        answer = {.cause = cause_ie::of(cause_no_circuit)};
    }
    send(serial_ref(radio.air_listener), std::move(answer));
}

void dectradio_dectcall::describe(const void* object, packet& into) {
    const auto& leg = *static_cast<const dectradio_dectcall*>(object);
    into.put_tail(lib_string("ipei=%s state=0x%04x dect_call=0x%08x handovers=%u ", leg.ipei_,
                             static_cast<unsigned>(leg.state_), leg.air_.get_call(),
                             leg.handovers_.count()));
}

void dectradio_dectcall::serial_event(serial* sender, event& e) {
    if (auto* fault = e.as<log_event_error>()) {
        owner_.fault(std::move(*fault));
    } else if (media_.has(sender)) {
        if (event for_master = media_.relay(sender, std::move(e)))
            owner_.media_from_air(std::move(for_master));
    } else if (sender && sender == air_.get_call() && !e.is<sig_event_accept_complete>()) {
        from_handset(std::move(e));
    }
    end_check();
}

// ---- From the handset

void dectradio_dectcall::handle_setup(sig_event_setup setup) {
    if (air_.get_call())
        from_handset(std::move(setup));
    end_check();
}

void dectradio_dectcall::from_handset(event e) {
    log_step(report_, ipei_, '>', e);
    std::vector<event> facilities;
    if (packet_list* encoded = sig_facilities_of(e))
        facilities = air_.decode(std::exchange(*encoded, {}));

    if (auto* setup = e.as<sig_event_setup>()) {
        setup->clear_addresses();
        setup->reference = 0; // only valid on the air side
        setup->media.channels = media_.channels();
    } else if (auto* info = e.as<sig_event_info>()) {
        normalise_keypad(*info);
    } else if (auto* alert = e.as<sig_event_alert>()) {
        if (!on_alert(*alert))
            return;
    } else if (auto* conn = e.as<sig_event_conn>()) {
        if (!on_conn(*conn))
            return;
    } else if (e.is<sig_event_disc>() && handovers_.any()) {
        return air_.send(sig_event_disc{}); // the call goes on at another radio
    } else if (const auto* rel = e.as<sig_event_rel>()) {
        return on_rel(*rel);
    } else if (e.is<sig_event_facility>()) {
        return handovers_.on_facilities(nullptr, facilities);
    }
    report(std::move(e), std::move(facilities));
}

bool dectradio_dectcall::on_alert(sig_event_alert& alert) {
    if (!media_.has_air_channel() && !media_.open(radio_.users.settings()))
        return false;
    if (!alert.media.channels)
        alert.media = {.channels = media_.channels(),
                       .command = channels_command::select,
                       .channel = any_channel};
    return true;
}

bool dectradio_dectcall::on_conn(sig_event_conn& conn) {
    if (!media_.has_air_channel() && !media_.open(radio_.users.settings()))
        return false;
    // The master has had the media description since the handset rang.
    const bool known = state_ == ringing || conn.media.channels;
    conn.media = known ? call_media()
                       : call_media{.channels = media_.channels(),
                                    .command = channels_command::select,
                                    .channel = any_channel};
    air_.send(sig_event_conn_ack{});
    return true;
}

void dectradio_dectcall::on_rel(const sig_event_rel& rel) {
    const bool paged = state_ == setup_sent || state_ == setup_ack_received;
    const bool unanswered =
        state_ == disc_received && direction_ == call_direction::to_handset && !was_connected_;
    cause_ = rel.cause;
    if (paged || unanswered || rel.cause.is(cause_no_route_to_destination))
        cause_ = cause_ie::of(cause_no_user_responding);
    handovers_.air_call_released();
    air_.close();
    media_.leave_air();
}

// ---- From the radio that has the handset now

void dectradio_dectcall::from_radio(dectradio_handover_in& leg, event e,
                                    std::vector<event> facilities) {
    if (e.is<sig_event_disc>() && (air_.get_call() || handovers_.count() > 1)) {
        leg.send(sig_event_disc{});
    } else if (const auto* rel = e.as<sig_event_rel>()) {
        if (leg.is_completed())
            cause_ = rel->cause;
        handovers_.leg_released(leg);
        end_check();
    } else if (e.is<sig_event_facility>()) {
        handovers_.on_facilities(&leg, facilities);
    } else {
        report(std::move(e), std::move(facilities));
    }
}

void dectradio_dectcall::handover_closed(dectradio_handover_in& leg) {
    handovers_.leg_closed(leg);
    end_check();
}

void dectradio_dectcall::report(event e, std::vector<event> facilities) {
    if (e.is<sig_event_setup>())
        state_ = setup_received;
    else if (e.is<sig_event_setup_ack>())
        state_ = setup_ack_received;
    else if (e.is<sig_event_alert>())
        state_ = ringing;
    else if (e.is<sig_event_conn>())
        was_connected_ = true, state_ = connected;
    else if (auto* disc = e.as<sig_event_disc>(); disc && state_ != disc_sent)
        on_disc(*disc);
    owner_.from_air(std::move(e), std::move(facilities));
}

void dectradio_dectcall::on_disc(sig_event_disc& disc) {
    if (radio_.knows_all_handsets() && state_ == ringing && disc.cause.is(cause_normal))
        disc.cause = cause_ie::of(cause_call_rejected);
    state_ = disc_received;
}

// ---- Towards the handset

bool dectradio_dectcall::enter_for(event& e) {
    if (e.is<sig_event_progress, sig_event_user_info>())
        return true;
    if (e.is<sig_event_disc>()) {
        if (state_ == disc_sent || state_ == released)
            return false;
        if (state_ != disc_received)
            state_ = disc_sent;
        return true;
    }
    if (e.is<sig_event_rel>())
        return std::exchange(state_, released) != released;
    const auto step = std::ranges::find(steps_to_handset, e.type(), &air_step::type);
    if (step == std::end(steps_to_handset) ||
        std::ranges::find(step->from, state_) == end(step->from))
        return false;
    state_ = step->to;
    was_connected_ |= state_ == connected;
    return true;
}

void dectradio_dectcall::to_air(event e, std::vector<event> facilities) {
    if (e.is<sig_event_channels>()) {
        handovers_.send_channels();
    } else if (enter_for(e)) {
        log_step(report_, ipei_, '<', e);
        bool rings_specially = false;
        if (auto* setup = e.as<sig_event_setup>()) {
            constexpr uint8_t special = 0x40;
            setup->clear_addresses();
            rings_specially = radio_.knows_all_handsets() && !setup->signal.empty() &&
                              setup->signal.octets[0] == special;
        } else if (auto* ack = e.as<sig_event_setup_ack>()) {
            report_.line("%s < SetupAck", ipei_);
            ack->in_band_info = true;
        } else if (e.is<sig_event_call_proc>()) {
            report_.line("%s < CallProc", ipei_);
        } else if (auto* alert = e.as<sig_event_alert>()) {
            alert->in_band_info = true;
        }
        const packet_list list = event_to_packet(std::move(facilities));
        handovers_.send(e, list);
        if (e.is<sig_event_setup, sig_event_alert, sig_event_conn>())
            *sig_facilities_of(e) = air_.encode(fty_packets_to_events(list));
        air_.send(std::move(e));
        if (rings_specially)
            air_.send(sig_event_user_info{.user_user = octets("\0\2", 2)});
    }
    end_check();
}

void dectradio_dectcall::show(std::string_view display) {
    if (display.empty())
        return;
    const sig_event_info info{.display = octets(byte_view(display))};
    air_.send(info);
    handovers_.send(info);
}

void dectradio_dectcall::play(uint8_t signal) {
    media_.to_handset(radio_.tone_for_signal(signal));
    handovers_.send(sig_event_info{.signal = {signal}});
}

void dectradio_dectcall::inband_digits(sig_event_info digits) {
    if (event tone = keypad_tone(digits))
        media_.to_handset(std::move(tone));
    handovers_.send(sig_event_info{.cdpn = digits.cdpn,
                                   .keypad = digits.keypad,
                                   .signal = digits.signal,
                                   .display = digits.display});
}

void dectradio_dectcall::send_facility(event facility) {
    if (facility.is<fty_event_tarvelonics_waiting_call, fty_event_tarvelonics_remote_control>())
        handovers_.send_facility(facility);
    if (air_.get_call())
        air_.send(sig_event_facility{.facilities = air_.encode(event_list(std::move(facility)))});
}

// ---- Release

void dectradio_dectcall::end_check() {
    if (!air_.get_call() && !handovers_.any())
        state_ = released;
    if (ended_ || state_ != released || air_.get_call() || !handovers_.all_closed() ||
        !media_.finish())
        return;
    ended_ = true;
    owner_.from_air(sig_event_rel{.cause = cause_}, {});
}

void dectradio_dectcall::write_xml(xml_body_node call) const {
    const xml_body_node dect = call.add("dect")
                                   .attribute("state", air_state_names[state_])
                                   .attribute("coder", coder_text(media_.coder().coder));
    const auto text = [&](const char* blanks) {
        dect.document().add_content(dect.index(), blanks);
    };
    text("\r\n");
    if (air_.get_call()) {
        text("        ");
        dect.add("local");
        text("\r\n");
    }
    handovers_.write_xml(dect);
    text("      ");
}

} // namespace

std::unique_ptr<air_leg> make_dectcall(radio_context& radio, air_leg_owner& owner,
                                       std::string_view ipei, call_direction direction,
                                       std::unique_ptr<facility_entity> entity) {
    return std::make_unique<dectradio_dectcall>(radio, owner, ipei, direction, std::move(entity));
}

} // namespace tarv_os
