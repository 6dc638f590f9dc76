#include "common/dect/radio/master_leg/leg_transfer.h"

#include "common/dect/radio/master_leg/dectradio_mastercall.h"

namespace tarv_os {

// Ticks that the target's master has to identify the call, depending on its progress.
constexpr uint32_t proceeding_timeout = 1250;
constexpr uint32_t alerting_timeout = 3000;
constexpr uint32_t connected_timeout = 250;

constexpr uint32_t transfer_failed = 1;

leg_transfer::leg_transfer(dectradio_mastercall& leg, master_leg_owner& owner, radio_context& radio)
    : leg_(leg), owner_(owner), radio_(radio), timer_(leg, [this] { time_out(); }) {}

const dectradio_mastercall* leg_transfer::target() const {
    return step_ == transfer_step::waits_for_target ? partner_.get() : nullptr;
}

dectradio_mastercall* leg_transfer::leave() {
    step_ = transfer_step::none;
    return partner_.take();
}

dectradio_mastercall* leg_transfer::stop() {
    timer_.stop();
    return leave();
}

void leg_transfer::on_facility(event& facility) {
    using self = leg_transfer;
    dispatch<&self::on_identify, &self::on_identified, &self::on_initiated, &self::on_diverted>(
        *this, facility);
}

// Another call will be transferred to this leg's call, and needs its identity.
void leg_transfer::on_identify(fty_event_ct_identify&) {
    constexpr uint16_t identities = 10000;
    radio_.transfer_identity = (radio_.transfer_identity + 1) % identities;
    identity_ = lib_string("%04u", radio_.transfer_identity);
    leg_.send_master_facility(fty_event_ct_identify_result{.id = radio_.transfer_identity});
}

// ---- Transfer by the handset's user

// First the target's master returns an identity for the target's call. Then the master of this
// leg's call is asked to make a call with that identity.
bool leg_transfer::transfer_to(radio_master_leg& target) {
    auto& other = static_cast<dectradio_mastercall&>(target);
    if (step_ != transfer_step::none || !other.transfer().be_target(leg_))
        return false;
    partner_ = &other;
    enter(transfer_step::waits_for_target);
    return true;
}

bool leg_transfer::be_target(dectradio_mastercall& transferred) {
    if (step_ != transfer_step::none)
        return false;
    partner_ = &transferred;
    if (leg_.established() || leg_.state() == master_leg_state::proceeding ||
        leg_.state() == master_leg_state::alerting) {
        ask_identity(alerting_timeout);
    } else {
        enter(transfer_step::target_waits);
        timer_.start(proceeding_timeout);
    }
    return true;
}

void leg_transfer::ask_identity(uint32_t timeout) {
    enter(transfer_step::target_asked);
    timer_.start(timeout);
    leg_.send_master_facility(fty_event_ct_identify{});
}

void leg_transfer::on_identified(fty_event_ct_identify_result& target) {
    if (step_ != transfer_step::target_asked)
        return;
    if (dectradio_mastercall* transferred = stop())
        transferred->transfer().initiate(target);
}

void leg_transfer::initiate(const fty_event_ct_identify_result& target) {
    if (step_ != transfer_step::waits_for_target)
        return;
    enter(transfer_step::initiated);
    leg_.send_master_facility(fty_event_ct_initiate{.id = target.id,
                                                    .rerouting = target.rerouting,
                                                    .name = target.name,
                                                    .addr = target.addr,
                                                    .port = target.port});
}

void leg_transfer::initiated(uint32_t error) {
    if (step_ == transfer_step::initiated || step_ == transfer_step::deflected) {
        dectradio_mastercall* const target = stop();
        owner_.transfer_result(leg_, target, error);
    }
}

void leg_transfer::on_initiated(fty_event_ct_initiate_result& result) {
    initiated(result.error);
}

void leg_transfer::on_diverted(fty_event_diversion_callreroute_result& result) {
    if (step_ == transfer_step::deflected)
        initiated(result.error);
}

void leg_transfer::cancel() {
    if (step_ == transfer_step::waits_for_target)
        owner_.transfer_result(leg_, stop(), transfer_failed);
    else if (step_ == transfer_step::target_waits || step_ == transfer_step::target_asked)
        leave();
}

// Transfers the call to a number. A call that still rings is diverted instead.
bool leg_transfer::deflect(event initiate) {
    if (step_ != transfer_step::none)
        return false;
    const bool rings =
        leg_.state() == master_leg_state::ringing || leg_.state() == master_leg_state::waiting;
    if (const auto* to = initiate.as<fty_event_ct_initiate>(); rings && to) {
        initiate =
            fty_event_diversion_callreroute{.called = {to->rerouting, to->name},
                                            .reason = diversion_reason::unconditional,
                                            .counter = 1,
                                            .subscription_option = diversion_notice::with_number};
    }
    leg_.send_master_facility(std::move(initiate));
    enter(transfer_step::deflected);
    return true;
}

// ---- Transfer for the master: the old leg waits for the result of the new call

void leg_transfer::expect_initiate(radio_master_leg& target) {
    enter(transfer_step::asked_to_transfer);
    partner_ = &static_cast<dectradio_mastercall&>(target);
}

void leg_transfer::expect_reroute(radio_master_leg& target) {
    enter(transfer_step::asked_to_reroute);
    partner_ = &static_cast<dectradio_mastercall&>(target);
}

void leg_transfer::complete_for(radio_master_leg& transferred) {
    enter(transfer_step::completing);
    partner_ = &static_cast<dectradio_mastercall&>(transferred);
    timer_.start(proceeding_timeout);
}

void leg_transfer::finish(bool success) {
    const uint8_t error = success ? 0 : transfer_failed;
    std::vector<event> result;
    if (step_ == transfer_step::asked_to_transfer)
        result = event_list(fty_event_ct_initiate_result{.error = error});
    else if (step_ == transfer_step::asked_to_reroute)
        result = event_list(fty_event_diversion_callreroute_result{.error = error});
    else
        return;
    leg_.send_to_master(success ? event(sig_event_rel{}) : event(sig_event_facility{}),
                        std::move(result));
    stop();
}

void leg_transfer::fail_completion() {
    dectradio_mastercall* const transferred = stop();
    if (transferred)
        transferred->transfer().finish(false);
    owner_.leg_joined(leg_, transferred, master_leg_owner::outcome::failed);
}

// ---- Progress of this leg's call

void leg_transfer::call_progresses(progress to) {
    const uint32_t timeout = to == progress::proceeds ? proceeding_timeout
                             : to == progress::alerts ? alerting_timeout
                                                      : connected_timeout;
    switch (step_) {
    case transfer_step::target_waits:
        return ask_identity(timeout);
    case transfer_step::target_asked:
        if (to != progress::proceeds)
            timer_.start(timeout);
        return;
    case transfer_step::completing:
    case transfer_step::completing_proceeds:
    case transfer_step::completing_alerts:
        return completion_progresses(to);
    case transfer_step::none:
    case transfer_step::waits_for_target:
    case transfer_step::initiated:
    case transfer_step::deflected:
    case transfer_step::asked_to_transfer:
    case transfer_step::asked_to_reroute:
        return;
    }
}

void leg_transfer::completion_progresses(progress to) {
    const bool first = step_ == transfer_step::completing;
    dectradio_mastercall* transferred = partner_;
    if (to == progress::connects) {
        transferred = stop();
    } else if (first || to == progress::alerts) {
        if (first)
            timer_.stop();
        enter(to == progress::alerts ? transfer_step::completing_alerts
                                     : transfer_step::completing_proceeds);
    }
    if (first)
        owner_.leg_joined(leg_, transferred, master_leg_owner::outcome::done);
    if (to == progress::connects && transferred)
        transferred->transfer().finish(true);
}

void leg_transfer::call_ends() {
    switch (step_) {
    case transfer_step::target_waits:
    case transfer_step::target_asked:
    case transfer_step::waits_for_target: {
        const bool transferred = step_ == transfer_step::waits_for_target;
        dectradio_mastercall* const partner = stop();
        if (partner)
            partner->transfer().cancel();
        if (transferred)
            owner_.transfer_result(leg_, partner, transfer_failed);
        return;
    }
    case transfer_step::asked_to_transfer:
    case transfer_step::asked_to_reroute:
        if (dectradio_mastercall* target = leave())
            target->transfer().partner_ = {};
        return;
    case transfer_step::completing:
    case transfer_step::completing_proceeds:
    case transfer_step::completing_alerts:
        return fail_completion();
    case transfer_step::none:
    case transfer_step::initiated:
    case transfer_step::deflected:
        return;
    }
}

void leg_transfer::time_out() {
    if (step_ == transfer_step::target_waits || step_ == transfer_step::target_asked) {
        if (dectradio_mastercall* transferred = leave())
            transferred->transfer().cancel();
    } else if (step_ == transfer_step::completing) {
        fail_completion();
    }
}

} // namespace tarv_os
