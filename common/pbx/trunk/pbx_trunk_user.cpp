#include "common/pbx/trunk/pbx_trunk_user.h"

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/trunk/name_dialling.h"
#include "common/pbx/trunk/pbx_trunk_call.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "common/voip/fty_event.h"

namespace tarv_os {
namespace {

const class pbx_trunk_handler final : public pbx_pseudo_handler {
public:
    pbx_trunk_handler()
        : pbx_pseudo_handler("trunk", "Trunk Line", {.endpoint = false, .hides_devices = true}) {}

    std::unique_ptr<pbx_pseudo_user> create(pbx_api&, pbx_user& user, const xml_io& xml,
                                            xml_io::index pseudo) const override {
        trunk_config config;
        config.read_xml(xml, pseudo);
        return std::make_unique<pbx_trunk_user>(user, std::move(config));
    }

    packet type_xml(arguments options, text&) const override {
        xml_io xml;
        const xml_io::index pseudo = xml.add_tag(xml_io::none, "pseudo");
        xml.add_attrib(pseudo, "type", type());
        trunk_config::write_options(options, xml, pseudo);
        return xml.encode();
    }
} trunk_handler;

// The party that diverted or transferred the call takes the caller's place, if it is named.
void present_diverting_party(endpoint_addr& caller, routed_setup& routed) {
    for (event& facility : std::exchange(routed.facilities, {})) {
        if (const auto* diversion = facility.as<fty_event_diverting_leg2>()) {
            if (!diversion->diverting.number && !diversion->diverting.name)
                continue;
            routed.setup.cgpn = diversion->diverting.number;
            routed.setup.source_email = diversion->diverting.name;
            routed.setup.display = {};
            caller = {.number = routed.setup.cgpn, .h323 = routed.setup.source_email};
            if (!diversion->redirecting_info.empty())
                routed.facilities.emplace_back(
                    fty_event_name_identification{.name = diversion->redirecting_info});
        } else if (const auto* transfer = facility.as<fty_event_ct_setup>()) {
            if (transfer->transferring)
                caller.set_number(routed.setup.cgpn = transfer->transferring);
        } else if (!facility.is<fty_event_name_identification>()) {
            routed.facilities.push_back(std::move(facility));
        }
    }
}

int32_t take_wanted_line(std::vector<event>& facilities) {
    const auto* key = find_facility<fty_event_cp_setup>(facilities);
    const int32_t line = key ? static_cast<int32_t>(key->park_position) : line_indexes::any;
    erase_facilities<fty_event_cp_setup>(facilities);
    return line;
}

} // namespace

pbx_trunk_user::pbx_trunk_user(pbx_user& user, trunk_config config)
    : user_(user), config_(std::move(config)) {
    user.calls().add_connector_info(*this);
}

pbx_trunk_user::~pbx_trunk_user() {
    stop_observing();
    while (!calls_.empty())
        calls_.begin()->second->trunk_ends();
}

void pbx_trunk_user::config_xml(xml_io& xml, xml_io::index pseudo) const {
    config_.write_xml(xml, pseudo);
}

void pbx_trunk_user::release() {
    user_.release(pbx_user::with_registrations::yes);
}

// ---- Numbers

std::string_view pbx_trunk_user::access_code() const {
    return user_.address().number.digits();
}

bool pbx_trunk_user::loops_back(const sig_party& called) const {
    const endpoint_addr presented{.number = user_.calling_number()};
    return config_.loopback.is_set() &&
           (user_.address().compare_number(called.number, called.name) == prefix_match::match ||
            presented.is_prefix_of(called.number));
}

void pbx_trunk_user::adapt_connected_number(party_number& number) const {
    number = config_.public_from_line(number, access_code());
}

bool pbx_trunk_user::reroutes(party_number& called, party_number& diverting) const {
    if (config_.reroute && called && diverting)
        for (party_number* number : {&called, &diverting})
            number->strip_digits(user_.address().number.digit_count());
    return config_.reroute;
}

// ---- Legs

void pbx_trunk_user::connector_added(pbx_connector_api& leg, const leg_start& start) {
    std::optional<hand_over> given = std::exchange(pending_, {});
    // In a parked call, `line_index` is the park position.
    const bool parked = leg.marks().line_index >= 0;
    if (parked || !leg.state().is(call_state::idle))
        return;
    const int32_t line = lines_.take(given ? given->line : line_indexes::any);
    leg.marks().line_index = line;
    auto made = std::make_unique<pbx_trunk_call>(*this, line, start.to_endpoint);
    pbx_trunk_call& call = *(calls_[line] = made.get());
    leg.intercepts().add(std::move(made));
    if (given)
        call.set_retry(std::move(given->call));
    if (call.leg() && start.setup && !start.to_endpoint)
        call.accept_from_line(*start.setup);
}

void pbx_trunk_user::call_ended(int32_t line) {
    calls_.erase(line);
    lines_.give_back(line);
}

// ---- Calls to the line

std::optional<bool> pbx_trunk_user::setup(pbx_user&, pbx_connector_api& leg, sig_event_setup& setup,
                                          std::vector<event>& facilities, cause_ie& cause) {
    routed_setup routed{setup, clone_facilities(facilities)};
    const bool loops =
        config_.int_loopback && config_.loopback.is_set() && comes_from_line(leg, routed);
    const route_result result =
        loops ? loop_back(leg, std::move(routed)) : call_out(leg, std::move(routed));
    cause = result.cause;
    return static_cast<bool>(result);
}

bool pbx_trunk_user::comes_from_line(const pbx_connector_api& leg,
                                     const routed_setup& routed) const {
    const auto* diversion = find_facility<fty_event_diverting_leg2>(routed.facilities);
    const party_number& origin = diversion ? diversion->diverting.number : leg.parties().own.number;
    return user_.address().is_prefix_of(number_seen_by(leg, origin, &user_));
}

// Refuses a fork: to route it again would take the call from the phones that ring in parallel.
route_result pbx_trunk_user::loop_back(pbx_connector_api& leg, routed_setup routed) {
    if (looping_back_ || find_facility<fty_event_forked>(routed.facilities))
        return route_result::refused(cause_unallocated_number);
    routed.set_called(party_of(config_.loopback));
    looping_back_ = true;
    const route_result result = user_.pbx().router().route(user_, leg, std::move(routed.setup),
                                                           std::move(routed.facilities));
    looping_back_ = false;
    return result;
}

// The line may get another calling number than the caller's own. Until the call has been sent, the
// caller's leg has that number, too, so observers see it.
route_result pbx_trunk_user::call_out(pbx_connector_api& leg, routed_setup routed) {
    endpoint_addr& caller = leg.parties().own;
    const endpoint_addr real_caller = caller;
    // Outside, people call back through the trunk, so they need the number as its node dials it.
    const bool calls_as_itself = routed.setup.cgpn == caller.number;
    routed.show_to(&user_, leg);
    if (calls_as_itself)
        caller.number = routed.setup.cgpn;
    if (config_.diverting)
        present_diverting_party(caller, routed);
    if (config_.no_name) {
        erase_facilities<fty_event_name_identification>(routed.facilities);
        routed.setup.display = {};
    }
    const int32_t line = take_wanted_line(routed.facilities);
    choose_calling_number(caller, routed.setup);
    if (config_.restricted) {
        routed.setup.cgpn.set_restricted(true);
        caller.number.set_restricted(true);
    }

    const route_result result = call_next_device(leg, {std::move(routed)}, line);
    caller = real_caller;
    return result;
}

party_number pbx_trunk_user::number_for_caller(const ucs2_text& name) const {
    party_number chosen = number_in_name(config_, name);
    if (!chosen && !config_.out_cgpn.empty())
        chosen = party_number::from_text(config_.out_cgpn);
    return chosen;
}

void pbx_trunk_user::choose_calling_number(endpoint_addr& caller, sig_event_setup& setup) const {
    party_number chosen = number_for_caller(caller.h323);
    if (!chosen)
        return;
    if (setup.cgpn.is_restricted())
        chosen.set_restricted(true);
    caller.set_number(setup.cgpn = chosen);
}

route_result pbx_trunk_user::call_next_device(pbx_connector_api& caller, trunk_setup call,
                                              int32_t line) {
    const pbx_registration* gateway = devices_.next(user_, call.position);
    if (!gateway)
        return route_result::refused(cause_no_circuit);
    routed_setup routed = call.routed.clone();
    const bool no_name = caller.marks().no_name;
    caller.marks().no_name |= config_.no_name;
    pending_ = {std::move(call), line};
    const route_result result = user_.pbx().router().call_registration(
        caller, *gateway, std::move(routed.setup), std::move(routed.facilities));
    pending_.reset();
    caller.marks().no_name = no_name;
    return result;
}

} // namespace tarv_os
