#include "common/pbx/mobility/mobility.h"

#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/joining.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/users/user_forks.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

namespace {

class pbx_mobility_handler final : public pbx_pseudo_handler {
public:
    pbx_mobility_handler() : pbx_pseudo_handler("mobility", "Mobility", {.settings = ".grp."}) {}

    std::unique_ptr<pbx_pseudo_user> create(pbx_api&, pbx_user& user, const xml_io& xml,
                                            xml_io::index pseudo) const override {
        const xml_body_element settings = xml_body_element(&xml, pseudo).child("mobility");
        return std::make_unique<pbx_mobility_user>(user, read_record<mobility_config>(settings));
    }

    packet type_xml(arguments options, text&) const override {
        xml_body_writer document(xml_declaration::none, "pseudo");
        mobility_config::write_options(options, document.root().attribute("type", type()));
        return document.to_packet();
    }
};

pbx_mobility_handler the_mobility_handler;

mobile_identity mobile_of(const pbx_fork& fork) {
    const fork_record& record = fork.record();
    return {.fork_id = fork.id(),
            .address = record.target.party(),
            .device = record.hw,
            .max_scramble_key = static_cast<uint8_t>(record.gsm ? 2 : 0)};
}

} // namespace

pbx_mobility_user::pbx_mobility_user(pbx_user& entry, mobility_config config)
    : entry_(entry), config_(std::move(config)) {
    config_changed();
    entry.add_config_info(*this);
}

pbx_mobility_user::~pbx_mobility_user() {
    close_calls();
}

void pbx_mobility_user::release() {
    close_calls();
    entry_.release(pbx_user::with_registrations::no);
}

void pbx_mobility_user::config_xml(xml_io& xml, xml_io::index pseudo) const {
    add_record({xml, pseudo}, config_);
}

void pbx_mobility_user::config_changed() {
    if (ending_ || (record_ && record_->name() == entry_.cn()))
        return;
    leave_record();
    record_ = entry_.pbx().mobilities().get(entry_.cn());
    record_->define(this);
}

void pbx_mobility_user::leave_record() {
    if (record_ && record_->object() == this)
        record_->define(nullptr);
}

// ---- Calls

pbx_mobility_call* pbx_mobility_user::find_call(const pbx_fork& fork) const {
    const auto found = calls_.find(fork.id());
    return found == calls_.end() ? nullptr : found->second.get();
}

pbx_mobility_call* pbx_mobility_user::make_call(pbx_user& owner, mobile_identity mobile) {
    const uint64_t fork = mobile.fork_id;
    if (ending_ || owner.ending() || calls_.contains(fork))
        return nullptr;
    forks_by_owner_.emplace(&owner, fork);
    auto call = std::make_unique<pbx_mobility_call>(*this, owner, std::move(mobile));
    return calls_.emplace(fork, std::move(call)).first->second.get();
}

void pbx_mobility_user::retire_call(const pbx_mobility_call& call) {
    forks_by_owner_.erase({&call.owner(), call.fork_id()});
    retire(std::move(calls_.extract(call.fork_id()).mapped()));
}

void pbx_mobility_user::close_calls() {
    ending_ = true;
    leave_record();
    while (!calls_.empty())
        calls_.begin()->second->object_ends();
    cc_list_.notify(&pbx_mobility_cc::object_ends);
}

// ---- Requests of the forks

route_result pbx_mobility_user::fork_call(pbx_connector_api& calling, pbx_fork& fork,
                                          const sig_event_setup& setup, const ringing& how) {
    const route_result busy = route_result::refused(cause_user_busy);
    const mobile_ringing_time time{fork.record().min, fork.record().max};
    if (!setup.media.channel || calling.released())
        return busy;
    if (pbx_mobility_call* call = find_call(fork)) {
        if (!fork.record().cw)
            return busy;
        call->add_waiting(calling, setup, how, time);
        return route_result::placed();
    }
    pbx_mobility_call* call = how.user_is_busy ? nullptr : make_call(fork.user(), mobile_of(fork));
    return call ? call->ring(calling, setup, how, time) : busy;
}

pbx_connector_api* pbx_mobility_user::device_call(pbx_fork& fork, sig_event_setup setup) {
    if (pbx_mobility_call* call = find_call(fork))
        return call->control().add_call(std::move(setup));
    mobile_identity mobile = mobile_of(fork);
    mobile.max_scramble_key = 0;
    pbx_mobility_call* call = make_call(fork.user(), std::move(mobile));
    return call ? call->call_back(std::move(setup)) : nullptr;
}

void pbx_mobility_user::device_cmd(pbx_fork& fork, arguments args) {
    pbx_mobility_call* call = find_call(fork);
    const char* keys = str::args_value(args, "/dtmf");
    if (call && keys)
        for (const char key : std::string_view(keys))
            call->control().press(dtmf_digit(key));
}

cc_request_handle pbx_mobility_user::cc_request(const pbx_fork& fork, pbx_cc_info& requester,
                                                bool no_reply) {
    auto* made = new pbx_mobility_cc(requester);
    cc_request_handle request(made);
    cc_list_.add(*made);
    return made->send_request(fork, no_reply) ? std::move(request) : nullptr;
}

// ---- Calls to the object

std::optional<bool> pbx_mobility_user::setup(pbx_user& caller, pbx_connector_api& leg,
                                             sig_event_setup& setup, std::vector<event>&,
                                             cause_ie& cause) {
    const endpoint_addr& from = leg.parties().own;
    // A leg that already has a party is being transferred to this object, or only listens to tones.
    const bool own_call = !leg.state().was_connected() && !leg.marks().plays_tone;
    pbx_fork* fork = own_call ? record_->find_fork(from.number, from.h323) : nullptr;
    party_number preset = fork ? fork->take_callthru() : party_number();
    if (const int own_digits = entry_.address().number.digit_count();
        !preset && setup.cdpn.digit_count() > own_digits) {
        preset = std::exchange(setup.cdpn, {});
        preset.strip_digits(own_digits);
    }

    pbx_mobility_call* call = nullptr;
    if (fork && setup.media.channel)
        call = make_call(fork->user(), mobile_of(*fork));
    if (call) {
        cause = call->accept_mobile(leg, setup, std::move(preset)).cause;
        return cause.empty();
    }
    bool handed_over = false;
    if (own_call)
        handed_over = hand_over_to(caller, leg);
    if (!handed_over)
        cause = cause_ie::of(cause_service_unavailable);
    return false;
}

// Another device of the user takes over the party of the user's mobile. For the mobile, this is as
// if the party had hung up.
bool pbx_mobility_user::hand_over_to(const pbx_user& owner, pbx_connector_api& leg) {
    const auto first = forks_by_owner_.lower_bound({&owner, 0});
    if (first == forks_by_owner_.end() || first->first != &owner)
        return false;
    pbx_connector_api* party = calls_.at(first->second)->party();
    if (!party || party->released() || !may_join(*party, leg.user()))
        return false;
    leg.xmit(sig_event_conn{.cn = address_seen_by(*party, leg.user()).number,
                            .cn_name = shown_party(leg.pbx(), party->parties().own).name});
    replace_peer(*party, leg);
    return true;
}

} // namespace tarv_os
