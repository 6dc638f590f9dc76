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
                           names()) {}

dectradio_mastercall::dectradio_mastercall(radio_context& radio, master_leg_owner& owner,
                                           dectradio_reg_if& registration, call_direction direction,
                                           unsigned number, std::unique_ptr<facility_entity> entity,
                                           const names& called)
    : dectradio_reg_call(radio, {.name = called.serial,
                                 .log_name = called.log,
                                 .registration = registration,
                                 .entity = std::move(entity),
                                 .to_all = owner.ipei() == "*"}),
      owner_(owner), direction_(direction), number_(number), transfer_(*this, owner),
      conference_(*this, owner),
      lookup_(*this, radio.traces(radio_trace::directory), registration.settings(),
              [this](const std::string& name) { name_found(name); }) {
    trace = radio.traces(radio_trace::master_leg);
    create_channel("DECTRADIO-CHANNEL-MASTER");
    const system_settings& system = radio.users.settings();
    init_channel(system.coder);
    coder_config nearby = system.lcoder;
    nearby.local = true;
    init_channel(std::move(nearby));
}

dectradio_mastercall::~dectradio_mastercall() = default;

// ---- The setup of a call from the master

void dectradio_mastercall::deliver(sig_event_setup setup, keep for_later) {
    keeps_setup_ = for_later == keep::yes;
    take_setup(std::move(setup));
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
    if (e.is<sig_event_channels, sig_event_progress, sig_event_call_proc, sig_event_alert,
             sig_event_conn>())
        if (const packet& described = sig_media_of(e)->channels) {
            channels_ = described;
            channels_packet_set_type(channels_, channels_type::relay);
        }
    dispatch<&self::on_setup, &self::on_setup_ack, &self::on_call_proc, &self::on_alert,
             &self::on_conn, &self::on_disc, &self::on_rel>(*this, e);
    for (event& facility : facilities)
        dispatch<&self::on_identify, &self::on_identified, &self::on_initiated, &self::on_diverted,
                 &self::on_transferred, &self::on_picked_up, &self::on_name, &self::on_hold_notify,
                 &self::on_remote_hold, &self::on_retrieve_notify, &self::on_remote_retrieve>(
            *this, facility);
    pass_to_owner(std::move(e), std::move(facilities));
}

void dectradio_mastercall::pass_to_owner(event e, std::vector<event> facilities) {
    if (keeps_setup_ && e.is<sig_event_setup>()) {
        kept_ = {std::move(e), std::move(facilities)};
    } else if (e.is<sig_event_channels>() && conference_.is_on()) {
        conference_.take_media(std::move(e));
    } else if (!e.is<sig_event_rel>() || !conference_.unit_leg()) { // else told when that has ended
        owner_.from_master(*this, std::move(e), std::move(facilities));
    }
}

void dectradio_mastercall::on_setup(sig_event_setup& e) {
    enter(master_leg_state::postponed);
    set_remote(e.cgpn, e.source_email);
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
    set_remote(e.number, e.name);
    transfer_.call_progresses(leg_transfer::progress::alerts);
    query_unknown_name();
}

void dectradio_mastercall::on_conn(sig_event_conn& e) {
    enter(master_leg_state::connected);
    was_connected_ = true;
    set_remote(e.cn, e.cn_name);
    transfer_.call_progresses(leg_transfer::progress::connects);
}

void dectradio_mastercall::on_disc(sig_event_disc&) {
    enter(master_leg_state::disc_in);
    call_ends();
}

void dectradio_mastercall::on_rel(sig_event_rel& e) {
    release_cause_ = e.cause;
    enter(master_leg_state::released);
    call_ends();
}

void dectradio_mastercall::call_ends() {
    transfer_.call_ends();
    conference_.party_clears();
}

// ---- Its facilities. The radio call gets them too.

void dectradio_mastercall::on_identify(fty_event_ct_identify&) {
    constexpr uint16_t identities = 10000;
    radio_.transfer_identity = (radio_.transfer_identity + 1) % identities;
    transfer_id_ = lib_string("%04u", radio_.transfer_identity);
    send_master_facility(fty_event_ct_identify_result{.id = radio_.transfer_identity});
}

void dectradio_mastercall::on_identified(fty_event_ct_identify_result& e) {
    transfer_.identified(e);
}

void dectradio_mastercall::on_initiated(fty_event_ct_initiate_result& e) {
    transfer_.initiated(e.error);
}

void dectradio_mastercall::on_diverted(fty_event_diversion_callreroute_result& e) {
    transfer_.diverted(e.error);
}

void dectradio_mastercall::on_transferred(fty_event_ct_complete& e) {
    remote_.set_number(e.redirection.number);
    remote_.h323 = e.redirection.name;
    remote_.dn = e.redirection_info ? text(e.redirection_info.utf8()) : text();
    query_unknown_name();
}

void dectradio_mastercall::on_picked_up(fty_event_cp_pick_exe& e) {
    remote_.set_number(e.party_to_retrieve.number);
    remote_.h323 = e.party_to_retrieve.name;
    remote_.dn = {};
    query_directory();
}

void dectradio_mastercall::on_name(fty_event_name_identification& e) {
    lookup_.give_up();
    if (!e.restricted)
        remote_.dn = e.name.empty() ? text(e.name_ucs2.utf8()) : e.name;
}

void dectradio_mastercall::on_hold_notify(fty_event_hold_notify&) {
    held_by_remote(leg_hold::remote::notified);
}

void dectradio_mastercall::on_remote_hold(fty_event_remote_hold&) {
    send_master_facility(fty_event_remote_hold_result{});
    held_by_remote(leg_hold::remote::held);
}

void dectradio_mastercall::held_by_remote(leg_hold::remote how) {
    if (!radio_.has_a) {
        hold_.set_remote(how);
        send_to_channel(hold_.media());
    }
    conference_.tell_unit(fty_event_hold_notify{});
}

void dectradio_mastercall::on_remote_retrieve(fty_event_remote_retrieve&) {
    send_master_facility(fty_event_remote_retrieve_result{});
    fty_event_retrieve_notify notify;
    on_retrieve_notify(notify);
}

void dectradio_mastercall::on_retrieve_notify(fty_event_retrieve_notify&) {
    hold_.set_remote(leg_hold::remote::none);
    send_to_channel(hold_.media());
    conference_.tell_unit(fty_event_retrieve_notify{});
}

// ---- To the master

void dectradio_mastercall::send_to_master(event e, std::vector<event> facilities) {
    using self = dectradio_mastercall;
    if (state_ == master_leg_state::released)
        return;
    const bool master_has_cleared = state_ == master_leg_state::disc_in;
    if (master_has_cleared && e.is<sig_event_call_proc, sig_event_alert, sig_event_conn>())
        return; // the handset didn't know it yet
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
    set_remote(e.cdpn, e.dest_email);
    query_directory();
}

void dectradio_mastercall::on_own_info(sig_event_info& e) {
    std::string digits(e.cdpn.digits());
    if (radio_.has_a) {
        constexpr char r_key = 0x15;
        digits.assign(e.keypad.begin(), e.keypad.end());
        if (digits.starts_with('^'))
            digits.erase(0, 1);
        std::ranges::replace(digits, r_key, 'R');
    }
    remote_.number.append(digits);
}

void dectradio_mastercall::on_own_alert(sig_event_alert&) {
    enter(master_leg_state::ringing);
    query_unknown_name();
}

void dectradio_mastercall::on_own_conn(sig_event_conn&) {
    enter(master_leg_state::connected);
    waiting_timer_.stop();
}

void dectradio_mastercall::call_waiting() {
    if (state_ == master_leg_state::ringing)
        send_master_facility(fty_event_call_waiting{});
    else if (state_ == master_leg_state::init || state_ == master_leg_state::postponed)
        send_to_master(
            sig_event_alert{.media = {.command = channels_command::select, .channel = -1}},
            event_list(fty_event_call_waiting{}));
    else
        return;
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

// ---- Transfers

bool dectradio_mastercall::transfer_to(radio_master_leg& target) {
    return transfer_.start(static_cast<dectradio_mastercall&>(target));
}

void dectradio_mastercall::expect_initiate(radio_master_leg& target) {
    transfer_.expect(transfer_step::asked_to_transfer, static_cast<dectradio_mastercall&>(target));
}

void dectradio_mastercall::expect_reroute(radio_master_leg& target) {
    transfer_.expect(transfer_step::asked_to_reroute, static_cast<dectradio_mastercall&>(target));
}

void dectradio_mastercall::complete_for(radio_master_leg& transferred) {
    transfer_.complete_for(static_cast<dectradio_mastercall&>(transferred));
}

// ---- The remote party

void dectradio_mastercall::set_remote(const party_number& number, const ucs2_text& alias) {
    if (number)
        remote_.set_number(number);
    if (alias)
        remote_.h323 = alias;
}

void dectradio_mastercall::query_unknown_name() {
    if (remote_.dn.empty())
        query_directory();
}

void dectradio_mastercall::name_found(const std::string& name) {
    if (state_ == master_leg_state::released)
        return;
    remote_.dn = name;
    owner_.from_master(*this, sig_event_facility{},
                       event_list(fty_event_name_identification{.name = name}));
}

// ---- The channel

void dectradio_mastercall::init_channel(coder_config config) {
    config.record = owner_.recording_address();
    send_to_channel(channel_event_init{std::move(config)});
}

void dectradio_mastercall::on_channel_event(event e) {
    if (auto* fault = e.as<log_event_error>())
        return owner_.fault(std::move(*fault));
    if (e.is<ph_event_recv_result>())
        return;
    if (const auto* init = e.as<channel_event_init>())
        takes_dtmf_ = !init->config.no_rtp_dtmf;
    if (conference_.is_on())
        conference_.take_media(std::move(e));
    else
        owner_.media_from_master(*this, std::move(e));
}

void dectradio_mastercall::send_channel_event(event e) {
    if (e.is<channel_event_media_initialized>() && (conference_.is_on() || !has_channel()))
        return owner_.media_from_master(*this, channel_event_media_reject{});
    if (conference_.is_on())
        return;
    const bool ends_pause = e.is<channel_event_unpause_done>();
    if (auto* init = e.as<channel_event_init>())
        init_channel(std::move(init->config));
    else
        send_to_channel(std::move(e));
    if (ends_pause)
        media_are_back();
}

void dectradio_mastercall::media_are_back() {
    if (retrieve_later_)
        remote_retrieve(when::now);
}

void dectradio_mastercall::hold_locally(bool hold) {
    if (hold_.set_local(hold))
        send_channel_event(hold_.media());
}

} // namespace tarv_os
