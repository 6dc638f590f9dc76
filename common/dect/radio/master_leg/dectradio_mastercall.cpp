#include "common/dect/radio/master_leg/dectradio_mastercall.h"

namespace tarv_os {

constexpr uint32_t call_waiting_timeout = 1500;

std::unique_ptr<radio_master_leg> make_mastercall(radio_context& radio, master_leg_owner& owner,
                                                  dectradio_reg_if& registration,
                                                  call_direction direction, unsigned number,
                                                  std::unique_ptr<facility_entity> entity) {
    return std::make_unique<dectradio_mastercall>(radio, owner, registration, direction, number,
                                                  std::move(entity));
}

dectradio_mastercall::dectradio_mastercall(radio_context& radio, master_leg_owner& owner,
                                           dectradio_reg_if& registration, call_direction direction,
                                           unsigned number, std::unique_ptr<facility_entity> entity)
    : dectradio_mastercall(radio, owner, registration, direction, number, std::move(entity),
                           role()) {}

dectradio_mastercall::dectradio_mastercall(radio_context& radio, master_leg_owner& owner,
                                           dectradio_reg_if& registration, call_direction direction,
                                           unsigned number, std::unique_ptr<facility_entity> entity,
                                           const role& as)
    : dectradio_reg_call(radio, {.name = as.serial,
                                 .log_name = as.log,
                                 .registration = registration,
                                 .entity = std::move(entity),
                                 .to_all = owner.ipei() == "*"}),
      owner_(owner), direction_(direction), number_(number), transfer_(*this, owner, radio),
      conference_(*this, owner, radio, registration), media_(*this, owner, conference_, radio),
      remote_(*this, radio.traces(radio_trace::directory),
              as.looks_up_names ? &registration.settings() : nullptr,
              [this](const std::string& name) { name_found(name); }) {
    trace = radio.traces(radio_trace::master_leg);
    create_channel("DECTRADIO-CHANNEL-MASTER");
    const system_settings& system = radio.users.settings();
    media_.init(system.coder);
    coder_config nearby = system.lcoder;
    nearby.local = true;
    media_.init(std::move(nearby));
}

dectradio_mastercall::~dectradio_mastercall() = default;

void dectradio_mastercall::leave_call(std::unique_ptr<radio_master_leg> self) {
    if (has_ended() || !registration_->children())
        return retire(std::move(self));
    self.release();
    last_owner_ = registration_->keep_leg(std::unique_ptr<serial>(this));
}

void dectradio_mastercall::ended() {
    send(last_owner_, serial_event_close{.closing = this});
}

void dectradio_mastercall::enter(master_leg_state state) {
    state_ = state;
    if (state == master_leg_state::released)
        remote_.give_up();
}

// ---- The setup of a call from the master

void dectradio_mastercall::deliver(sig_event_setup setup, keep for_later) {
    keeps_setup_ = for_later == keep::yes;
    handle_setup(std::move(setup));
}

void dectradio_mastercall::replay_kept() {
    keeps_setup_ = false;
    if (auto kept = std::exchange(kept_, {}))
        owner_.from_master(*this, std::move(kept->setup), std::move(kept->facilities));
}

// ---- From the master

void dectradio_mastercall::on_master_signal(event e, std::vector<event> facilities) {
    using self = dectradio_mastercall;
    if (auto* fault = e.as<log_event_error>())
        return owner_.fault(std::move(*fault));
    media_.keep_description(e);
    dispatch<&self::on_setup, &self::on_setup_ack, &self::on_call_proc, &self::on_alert,
             &self::on_conn, &self::on_disc, &self::on_rel>(*this, e);
    for (event& facility : facilities) { // the radio call also gets these facilities
        remote_.on_facility(facility);
        transfer_.on_facility(facility);
        media_.on_facility(facility);
    }
    pass_to_owner(std::move(e), std::move(facilities));
}

void dectradio_mastercall::pass_to_owner(event e, std::vector<event> facilities) {
    if (keeps_setup_ && e.is<sig_event_setup>()) {
        kept_ = {std::move(e), std::move(facilities)};
    } else if (e.is<sig_event_channels>() && conference_.is_on()) {
        conference_.relay_media(std::move(e));
    } else if (const auto* rel = e.as<sig_event_rel>(); rel && conference_.unit_leg()) {
        conference_.release_when_ended(rel->cause);
    } else {
        owner_.from_master(*this, std::move(e), std::move(facilities));
    }
}

void dectradio_mastercall::on_setup(sig_event_setup& e) {
    enter(master_leg_state::postponed);
    remote_.set(e.cgpn, e.source_email);
}

void dectradio_mastercall::on_setup_ack(sig_event_setup_ack&) {
    enter(master_leg_state::dialing);
}

void dectradio_mastercall::on_call_proc(sig_event_call_proc&) {
    enter(master_leg_state::proceeding);
    transfer_.call_progresses(leg_transfer::progress::proceeds);
}

void dectradio_mastercall::on_alert(sig_event_alert& e) {
    enter(master_leg_state::alerting);
    remote_.set(e.number, e.name);
    transfer_.call_progresses(leg_transfer::progress::alerts);
    remote_.query_unknown_name();
}

void dectradio_mastercall::on_conn(sig_event_conn& e) {
    enter(master_leg_state::connected);
    was_connected_ = true;
    remote_.set(e.cn, e.cn_name);
    transfer_.call_progresses(leg_transfer::progress::connects);
}

void dectradio_mastercall::on_disc(sig_event_disc&) {
    enter(master_leg_state::disc_in);
    call_ends();
}

void dectradio_mastercall::on_rel(sig_event_rel&) {
    enter(master_leg_state::released);
    call_ends();
}

void dectradio_mastercall::call_ends() {
    transfer_.call_ends();
    conference_.party_clears();
}

void dectradio_mastercall::name_found(const std::string& name) {
    if (state_ == master_leg_state::released)
        return;
    owner_.from_master(*this, sig_event_facility{},
                       event_list(fty_event_name_identification{.name = name}));
}

// ---- To the master

void dectradio_mastercall::send_to_master(event e, std::vector<event> facilities) {
    using self = dectradio_mastercall;
    if (state_ == master_leg_state::released)
        return;
    const bool master_has_cleared = state_ == master_leg_state::disc_in;
    if (master_has_cleared && e.is<sig_event_call_proc, sig_event_alert, sig_event_conn>())
        return; // the handset has sent this event before it was notified of the clearing
    if (e.is<sig_event_call_proc>())
        return enter(master_leg_state::proceeding_here);
    if (e.is<sig_event_setup_ack>())
        enter(master_leg_state::paging);
    else if (e.is<sig_event_disc>())
        enter(master_leg_state::disc_out);
    else if (e.is<sig_event_rel>())
        enter(master_leg_state::released);
    else
        dispatch<&self::on_own_setup, &self::on_own_info, &self::on_own_alert, &self::on_own_conn>(
            *this, e);
    forward_to_master(std::move(e), std::move(facilities));
    if (state_ == master_leg_state::released)
        conference_.close();
}

void dectradio_mastercall::send_master_facility(event facility) {
    send_to_master(sig_event_facility{}, event_list(std::move(facility)));
}

void dectradio_mastercall::on_own_setup(sig_event_setup& e) {
    remote_.set(e.cdpn, e.dest_email);
    remote_.query_directory();
}

void dectradio_mastercall::on_own_info(sig_event_info& e) {
    std::string digits(e.cdpn.digits());
    if (radio_.system_argument_has_a) {
        constexpr char r_key = 0x15;
        digits.assign(e.keypad.begin(), e.keypad.end());
        if (digits.starts_with('^'))
            digits.erase(0, 1);
        std::ranges::replace(digits, r_key, 'R');
    }
    remote_.add_digits(digits);
}

void dectradio_mastercall::on_own_alert(sig_event_alert&) {
    enter(master_leg_state::ringing);
    remote_.query_unknown_name();
}

void dectradio_mastercall::on_own_conn(sig_event_conn&) {
    enter(master_leg_state::connected);
    waiting_timer_.stop();
}

void dectradio_mastercall::call_waiting() {
    if (state_ == master_leg_state::ringing) {
        send_master_facility(fty_event_call_waiting{});
    } else if (state_ == master_leg_state::init || state_ == master_leg_state::postponed) {
        send_to_master(
            sig_event_alert{.media = {.command = channels_command::select, .channel = any_channel}},
            event_list(fty_event_call_waiting{}));
        remote_.query_unknown_name();
    } else {
        return;
    }
    waiting_timer_.start(call_waiting_timeout);
    enter(master_leg_state::waiting);
}

void dectradio_mastercall::waited_too_long() {
    if (state_ == master_leg_state::waiting)
        send_to_master(sig_event_rel{.cause = cause_ie::of(cause_user_busy)});
}

void dectradio_mastercall::remote_hold() {
    retrieve_later_ = false;
    if (state_ != master_leg_state::connected)
        return;
    send_master_facility(fty_event_remote_hold{});
    enter(master_leg_state::hold);
}

void dectradio_mastercall::remote_retrieve(when retrieved) {
    if (state_ != master_leg_state::hold)
        return;
    retrieve_later_ = retrieved == when::media_are_back;
    if (retrieve_later_)
        return;
    send_master_facility(fty_event_remote_retrieve{});
    enter(master_leg_state::connected);
}

void dectradio_mastercall::media_are_back() {
    if (retrieve_later_)
        remote_retrieve(when::now);
}

} // namespace tarv_os
