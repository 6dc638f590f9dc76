#include "test/unit/dect/radio/radio_call_rig.h"

#include "common/lib/str.h"
#include "common/voip/fty_event.h"

#include <gtest/gtest.h>

namespace tarv_os {

// ---- Events as words: "SETUP(23)", "REL16", "FTY_CT_INITIATE(23)"

static std::string in_parentheses(const party_number& number) {
    return number.digit_count() ? lib_string("(%s)", number.digits()) : "";
}

static std::string cause_of(const cause_ie& cause) {
    return cause.empty() ? "" : std::to_string(cause.value());
}

static std::string word_of(const event& e) {
    std::string word = e.type()->name;
    if (word.starts_with("SIG_"))
        word.erase(0, 4);
    if (const auto* setup = e.as<sig_event_setup>())
        return word + in_parentheses(setup->cdpn);
    if (const auto* info = e.as<sig_event_info>())
        return word + in_parentheses(info->cdpn) +
               std::string(byte_view(info->keypad).characters());
    if (const auto* disc = e.as<sig_event_disc>())
        return word + cause_of(disc->cause);
    if (const auto* rel = e.as<sig_event_rel>())
        return word + cause_of(rel->cause);
    if (const auto* initiate = e.as<fty_event_ct_initiate>())
        return word + in_parentheses(initiate->rerouting);
    if (const auto* result = e.as<fty_event_ct_initiate_result>())
        return word + std::to_string(result->error);
    if (const auto* result = e.as<fty_event_diversion_callreroute_result>())
        return word + std::to_string(result->error);
    if (const auto* digit = e.as<ph_event_dtmf>())
        return word + digit->digit;
    if (const auto* waiting = e.as<fty_event_tarvelonics_waiting_call>())
        return lib_string("waiting%u=%u", waiting->call_id, waiting->state);
    return word;
}

static std::string words_of(const event& e, const std::vector<event>& facilities) {
    std::string words = word_of(e);
    for (const event& facility : facilities)
        words += "+" + word_of(facility);
    return words;
}

// ---- The handset

played_air_leg::~played_air_leg() {
    if (rig_.air == this)
        rig_.air = nullptr;
}

void played_air_leg::send_from_handset(event e, std::vector<event> facilities) {
    if (e.is<sig_event_setup>())
        state_ = air_state::setup_received;
    else if (e.is<sig_event_alert>())
        state_ = air_state::ringing;
    else if (e.is<sig_event_disc>())
        state_ = air_state::disc_received;
    else if (e.is<sig_event_conn>())
        state_ = air_state::connected;
    else if (e.is<sig_event_rel>())
        rig_.air = nullptr;
    was_connected_ |= state_ == air_state::connected;
    call.from_air(std::move(e), std::move(facilities));
}

// Returns the state after the event, or none if the event isn't allowed in the current state.
static std::optional<air_state> state_after(const event& e, air_state now) {
    const auto in = [&](std::initializer_list<air_state> states, air_state next) {
        return std::ranges::find(states, now) == states.end() ? std::optional<air_state>() : next;
    };
    constexpr auto received = air_state::setup_received, ack = air_state::setup_ack_sent,
                   proc = air_state::call_proc_sent;
    if (e.is<sig_event_setup>())
        return in({air_state::init}, air_state::setup_sent);
    if (e.is<sig_event_setup_ack>())
        return in({received}, ack);
    if (e.is<sig_event_call_proc>())
        return in({received, ack}, proc);
    if (e.is<sig_event_alert>())
        return in({received, ack, proc}, air_state::alerting);
    if (e.is<sig_event_conn>())
        return in({received, ack, proc, air_state::alerting}, air_state::connected);
    if (e.is<sig_event_disc>() && now != air_state::disc_sent && now != air_state::released)
        return now == air_state::disc_received ? now : air_state::disc_sent;
    if (e.is<sig_event_rel>() && now != air_state::released)
        return air_state::released;
    return {};
}

void played_air_leg::to_air(event e, std::vector<event>) {
    EXPECT_FALSE((e.is<sig_event_info, sig_event_facility>())); // other functions send these events
    const std::optional<air_state> next = state_after(e, state_);
    if (!next)
        return;
    state_ = *next;
    was_connected_ |= state_ == air_state::connected;
    rig_.note(rig_.to_handset_, word_of(e));
}

void played_air_leg::show(std::string_view text) {
    if (!text.empty())
        rig_.note(rig_.to_handset_, lib_string("'%s'", text));
}

void played_air_leg::play(uint8_t signal) {
    rig_.note(rig_.to_handset_, lib_string("tone%x", signal));
}

void played_air_leg::inband_digits(sig_event_info digits) {
    rig_.note(rig_.to_handset_, "inband" + word_of(digits));
}

void played_air_leg::send_facility(event facility) {
    rig_.note(rig_.to_handset_, word_of(facility));
}

void played_air_leg::to_media(event e) {
    rig_.note(rig_.to_handset_, word_of(e));
}

void played_air_leg::pause_media() {
    rig_.note(rig_.to_handset_, "pause");
}

void played_air_leg::unpause_media() {
    rig_.note(rig_.to_handset_, "unpause");
}

// ---- A master

played_master_leg::~played_master_leg() {
    clear_partner();
    leave();
}

void played_master_leg::leave() {
    if (const auto at = rig_.legs.find(number_); at != rig_.legs.end() && at->second == this)
        rig_.legs.erase(at);
}

void played_master_leg::note(const std::string& what) {
    rig_.note(rig_.from_radio_, lib_string("%u:%s", number_, what));
}

void played_master_leg::clear_partner() {
    if (played_master_leg* const partner = std::exchange(partner_, nullptr))
        partner->partner_ = nullptr;
}

void played_master_leg::send_from_master(event e, std::vector<event> facilities) {
    const bool is_over = e.is<sig_event_disc, sig_event_rel>();
    if (e.is<sig_event_setup_ack>())
        state_ = master_leg_state::dialing;
    else if (e.is<sig_event_call_proc>())
        state_ = master_leg_state::proceeding;
    else if (e.is<sig_event_alert>())
        state_ = master_leg_state::alerting;
    else if (e.is<sig_event_conn>())
        state_ = master_leg_state::connected;
    else if (is_over)
        state_ = e.is<sig_event_rel>() ? master_leg_state::released : master_leg_state::disc_in;
    was_connected_ |= state_ == master_leg_state::connected;
    if (is_over && step_ == transfer_step::completing)
        place(master_leg_owner::outcome::failed);
    else if (is_over && step_ == transfer_step::waits_for_target)
        finish_transfer(1);
    if (e.is<sig_event_rel>())
        leave(); // the next leg gets the number of this one
    call.from_master(*this, std::move(e), std::move(facilities));
}

void played_master_leg::send_facility_from_master(event facility) {
    std::vector<event> facilities;
    facilities.push_back(std::move(facility));
    send_from_master(sig_event_facility{}, std::move(facilities));
}

played_master_leg* played_master_leg::end_transfer() {
    played_master_leg* const partner = partner_;
    step_ = transfer_step::none;
    if (partner)
        partner->step_ = transfer_step::none;
    clear_partner();
    return partner;
}

void played_master_leg::finish_transfer(uint32_t error) {
    if (step_ != transfer_step::waits_for_target && step_ != transfer_step::initiated &&
        step_ != transfer_step::deflected)
        return;
    call.transfer_result(*this, end_transfer(), error);
}

void played_master_leg::continue_transfer() {
    const bool target_has_ended = !partner_;
    if (step_ != transfer_step::waits_for_target || target_has_ended)
        return;
    step_ = transfer_step::initiated;
    partner_->step_ = transfer_step::none;
}

void played_master_leg::place(master_leg_owner::outcome result) {
    if (step_ != transfer_step::completing)
        return;
    call.leg_joined(*this, end_transfer(), result);
}

void played_master_leg::send_to_master(event e, std::vector<event> facilities) {
    if (state_ == master_leg_state::released)
        return;
    if (const auto* setup = e.as<sig_event_setup>())
        remote_.set_number(setup->cdpn);
    else if (const auto* info = e.as<sig_event_info>())
        remote_.number.append(info->cdpn.digits());
    else if (e.is<sig_event_alert>())
        state_ = master_leg_state::ringing;
    else if (e.is<sig_event_conn>())
        state_ = master_leg_state::connected;
    else if (e.is<sig_event_disc>())
        state_ = master_leg_state::disc_out;
    else if (e.is<sig_event_rel>())
        state_ = master_leg_state::released;
    note(words_of(e, facilities));
}

void played_master_leg::send_master_facility(event facility) {
    note(word_of(facility));
}

void played_master_leg::deliver(sig_event_setup setup, keep for_later) {
    remote_.set_number(setup.cgpn);
    kept_ = std::move(setup);
    if (for_later == keep::no)
        replay_kept();
}

void played_master_leg::replay_kept() {
    EXPECT_TRUE(kept_);
    state_ = master_leg_state::postponed;
    call.from_master(*this, std::move(*kept_), {});
    kept_.reset();
}

void played_master_leg::send_channel_event(event e) {
    note(word_of(e));
}

void played_master_leg::remote_hold() {
    if (state_ != master_leg_state::connected)
        return;
    state_ = master_leg_state::hold;
    note("hold");
}

void played_master_leg::remote_retrieve(when) {
    if (state_ != master_leg_state::hold)
        return;
    state_ = master_leg_state::connected;
    note("retrieve");
}

void played_master_leg::call_waiting() {
    if (state_ != master_leg_state::postponed && state_ != master_leg_state::ringing)
        return;
    state_ = master_leg_state::waiting;
    note("waits");
}

bool played_master_leg::deflect(event initiate) {
    if (step_ != transfer_step::none)
        return false;
    step_ = transfer_step::deflected;
    note(word_of(initiate));
    return true;
}

bool played_master_leg::transfer_to(radio_master_leg& target) {
    if (step_ != transfer_step::none || target.step() != transfer_step::none)
        return false;
    step_ = transfer_step::waits_for_target;
    partner_ = &static_cast<played_master_leg&>(target);
    partner_->partner_ = this;
    partner_->step_ = transfer_step::target_asked;
    note(lib_string("join%u", target.number()));
    return true;
}

void played_master_leg::expect_initiate(radio_master_leg& target) {
    step_ = transfer_step::asked_to_transfer;
    partner_ = &static_cast<played_master_leg&>(target);
}

void played_master_leg::expect_reroute(radio_master_leg& target) {
    step_ = transfer_step::asked_to_reroute;
    partner_ = &static_cast<played_master_leg&>(target);
}

void played_master_leg::complete_for(radio_master_leg& transferred) {
    step_ = transfer_step::completing;
    partner_ = &static_cast<played_master_leg&>(transferred);
}

void played_master_leg::open_conference_leg(const party_number& unit) {
    in_conference_ = true;
    note("meet" + in_parentheses(unit));
}

void played_master_leg::close_conference_leg() {
    if (std::exchange(in_conference_, false))
        note("part");
}

// ---- The radio

void radio_call_rig::begin() {
    context_.faults = &faults;
    if (chosen_ == option::with_texts)
        context_.display = this;
    call = new dectradio_call(
        context_, radio.registration,
        {.ipei = "000010000011", .dials_anonymously = chosen_ == option::anonymous});
}

radio_call_rig::~radio_call_rig() {
    delete call;
    serial_queue_run();
}

void radio_call_rig::owner::serial_event(serial*, event& e) {
    const auto* const close = e.as<serial_event_close>();
    EXPECT_TRUE(close && close->closing == rig.call && rig.call->has_ended());
    delete std::exchange(rig.call, nullptr);
}

std::unique_ptr<air_leg> radio_call_rig::make_air_leg(radio_call& owner, call_direction direction,
                                                      std::unique_ptr<facility_entity>) {
    EXPECT_FALSE(air);
    auto made = std::make_unique<played_air_leg>(*this, owner, direction);
    air = made.get();
    return made;
}

std::unique_ptr<radio_master_leg>
radio_call_rig::make_master_leg(radio_call& owner, dectradio_reg_if& registration,
                                call_direction direction, unsigned number,
                                std::unique_ptr<facility_entity>) {
    EXPECT_FALSE(legs.contains(number));
    auto made = std::make_unique<played_master_leg>(*this, owner, registration.reference(),
                                                    direction, number);
    legs[number] = made.get();
    return made;
}

radio_masters::choice radio_call_rig::select_master(std::string_view id, std::string_view) {
    note(asked_for, std::string(id));
    return next_master;
}

sig_event_setup radio_call_rig::setup_of_master() {
    return {.cgpn = party_number(party_number::unknown, "30"), .media = {.channel = any_channel}};
}

void radio_call_rig::offer(dectradio_call::turn when) {
    call->offer(radio.registration, setup_of_master(), nullptr, when);
}

bool radio_call_rig::replace(std::string_view identity) {
    sig_event_setup setup = setup_of_master();
    std::unique_ptr<facility_entity> entity;
    return call->replace(radio.registration, setup, entity, identity);
}

// ---- Display texts, which name their meaning

class played_display final : public dectdisplay_call_if {
    static octets text_of(const std::string& text) { return octets(byte_view(text)); }

    octets network_event(unsigned call, event& e, std::vector<event>&) override {
        return e.is<sig_event_disc>() ? text_of(lib_string("%u ends", call)) : octets();
    }
    octets handset_event(unsigned call, const event& e, const event&) override {
        return e.is<sig_event_setup>() ? text_of(lib_string("%u begins", call)) : octets();
    }
    octets echo_key(unsigned call, uint8_t key) override {
        keys_ += static_cast<char>(key);
        return text_of(lib_string("%u dials %s", call, keys_));
    }
    octets take_display(unsigned call) override { return text_of(lib_string("%u", call)); }
    octets call_notice(unsigned call) override { return text_of(lib_string("%u waits", call)); }
    octets mark_call(unsigned call, bool selected) override {
        return text_of(lib_string("%u %s", call, selected ? "goes to" : "stays"));
    }
    octets conference_result(unsigned call, uint32_t result) override {
        return text_of(lib_string("%u is member %u", call, result));
    }
    octets show_conference(unsigned call) override {
        return text_of(lib_string("%u is the conference", call));
    }
    void set_diversion_mode(bool) override {}

    std::string keys_;
};

std::unique_ptr<dectdisplay_call_if>
radio_call_rig::create_display_record(const displaying_handset&) {
    return std::make_unique<played_display>();
}

void radio_call_rig::settle() {
    for (bool more = true; more;) {
        serial_queue_run();
        more = air && air->state() == air_state::released;
        if (more)
            air->send_from_handset(sig_event_rel{});
        for (const auto& [number, leg] : std::map(legs)) {
            const bool confirms =
                legs.contains(number) && (leg->state() == master_leg_state::released ||
                                          leg->state() == master_leg_state::disc_out);
            if (confirms)
                leg->send_from_master(sig_event_rel{});
            more |= confirms;
        }
    }
}

// ---- Steps

void radio_call_rig::play(std::string_view steps) {
    while (!steps.empty()) {
        step(str::take_until(steps, " "));
        settle();
    }
}

void radio_call_rig::step(std::string_view word) {
    if (word == "out" || word == "dial")
        call->air_setup({.cdpn = party_number(party_number::unknown, word == "out" ? "23" : ""),
                         .media = {.channel = any_channel}},
                        nullptr);
    else if (word == "in")
        offer();
    else if (word[0] == '+')
        run_for(atoi(std::string(word.substr(1)).c_str()));
    else if (word[0] == '>')
        from_handset(word.substr(1));
    else if (word.ends_with('='))
        EXPECT_TRUE(replace(lib_string("id%c", word[0])));
    else if (const auto leg = legs.find(word[0] - '0'); leg != legs.end())
        from_master(*leg->second, word.substr(2));
    else
        ADD_FAILURE() << "there is no " << word;
}

void radio_call_rig::from_handset(std::string_view word) {
    if (!air)
        ADD_FAILURE() << "no handset for " << word;
    else if (word == "alert")
        air->send_from_handset(sig_event_alert{});
    else if (word == "conn")
        air->send_from_handset(sig_event_conn{});
    else if (word == "disc")
        air->send_from_handset(sig_event_disc{.cause = cause_ie::of(cause_normal)});
    else if (word == "rel")
        air->send_from_handset(sig_event_rel{.cause = cause_ie::of(cause_normal)});
    else
        air->send_from_handset(
            sig_event_info{.keypad = octets(byte_view(word == "R" ? "\x15" : word))});
}

void radio_call_rig::from_master(played_master_leg& leg, std::string_view word) {
    const auto cause_in = [](std::string_view text) {
        return text.empty() ? cause_ie() : cause_ie::of(atoi(std::string(text).c_str()));
    };
    if (word == "ack")
        leg.send_from_master(sig_event_setup_ack{});
    else if (word == "proc")
        leg.send_from_master(sig_event_call_proc{});
    else if (word == "alert")
        leg.send_from_master(sig_event_alert{});
    else if (word == "conn")
        leg.send_from_master(sig_event_conn{});
    else if (word.starts_with("disc"))
        leg.send_from_master(sig_event_disc{.cause = cause_in(word.substr(4))});
    else if (word.starts_with("rel"))
        leg.send_from_master(sig_event_rel{.cause = cause_in(word.substr(3))});
    else if (word == "hold")
        leg.send_facility_from_master(fty_event_remote_hold{});
    else if (word == "retrieve")
        leg.send_facility_from_master(fty_event_remote_retrieve{});
    else if (word == "transfer")
        leg.send_facility_from_master(
            fty_event_ct_initiate{.id = 7, .rerouting = party_number(party_number::unknown, "40")});
    else if (word == "reroute")
        leg.send_facility_from_master(fty_event_diversion_callreroute{
            .called = party_number(party_number::unknown, "40"), .reason = 1, .counter = 1});
    else if (word == "meet")
        leg.send_facility_from_master(
            fty_event_tarvelonics_remote_control{.control = remote_control::three_party_on});
    else if (word == "identified")
        leg.continue_transfer();
    else if (word == "done")
        leg.finish_transfer(0);
    else if (word == "refused")
        leg.finish_transfer(5);
    else if (word == "placed")
        leg.place(master_leg_owner::outcome::done);
    else if (word == "connect")
        leg.send_facility_from_master(fty_event_tarvelonics_remote_control{});
    else
        ADD_FAILURE() << "no master does " << word;
}

bool radio_call_rig::wind_up() {
    if (air)
        air->send_from_handset(sig_event_rel{});
    settle();
    for (int rounds = 0; rounds < 20 && call; ++rounds) {
        for (const auto& [number, leg] : std::map(legs))
            if (legs.contains(number))
                leg->send_from_master(sig_event_rel{});
        if (air)
            air->send_from_handset(sig_event_rel{});
        settle();
        run_for(10);
    }
    return !call && !air && legs.empty() && !radio.registration.uses && !other_master.uses;
}

} // namespace tarv_os
