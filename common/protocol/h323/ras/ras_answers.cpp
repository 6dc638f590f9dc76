// Messages that an endpoint receives from its gatekeeper: answers and requests.
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"
#include "common/protocol/h323/ras/ras_endpoint.h"

namespace tarv_os {

template <class... Kinds>
static bool is_one_of(const ras_message& message) {
    return (std::holds_alternative<Kinds>(message.body) || ...);
}

void ras_endpoint::receive(const packet& octets, const h323_socket& connection) {
    receive(octets, connection.is_kept() || connection.peer().ip == link_.gatekeeper().ip);
}

// The answer to a discovery isn't signed, but it names the gatekeeper for which the next request is
// signed. So an answer from another host may name only the gatekeeper that was asked, unless the
// request was a multicast.
bool ras_endpoint::is_authentic(const ras_message& message, bool from_gatekeeper) const {
    const byte_view key = owner_.key().view();
    const auto* gcf = std::get_if<ras::gatekeeper_confirm>(&message.body);
    if (!gcf && !is_one_of<ras::gatekeeper_reject>(message))
        return message.proves(key);
    const ip_addr& asked = link_.gatekeeper().ip;
    return key.empty() || from_gatekeeper || ip_addr_is_multicast(asked) ||
           (gcf && gcf->ras_address.ip == asked);
}

// Answers are matched by number. Requests must be signed, or come from the gatekeeper.
void ras_endpoint::receive(const packet& octets, bool from_gatekeeper) {
    using namespace ras;
    const auto message = ras_message::decode(octets, ras_message::room::as_needed,
                                             owner_.provider().options().ras_trace);
    if (!message || !link_.is_usable())
        return;
    if (!is_authentic(*message, from_gatekeeper)) {
        // Gatekeepers of other vendors don't sign this request, so check whether it is true.
        if (from_gatekeeper && is_one_of<unregistration_request>(*message))
            refresh();
        return;
    }
    if (is_one_of<admission_confirm, admission_reject, disengage_confirm, disengage_reject>(
            *message))
        admission_.on_answer(*message);
    else if (!is_one_of<unregistration_request, disengage_request, info_request, vendor_message>(
                 *message))
        on_answer(*message);
    else if (from_gatekeeper || !owner_.key().empty())
        on_request(*message, from_gatekeeper);
}

// ---- Answers

void ras_endpoint::on_answer(const ras_message& answer) {
    const auto* rcf = std::get_if<ras::registration_confirm>(&answer.body);
    if (rcf && state_ == state::stopping && answer.number == abandoned_rrq_) {
        abandoned_rrq_.reset();
        link_.endpoint_id = rcf->endpoint_id;
        return send_urq();
    }
    if (!request_.is_open() || answer.number != request_.number())
        return;

    if (state_ == state::discovering) {
        if (const auto* gcf = std::get_if<ras::gatekeeper_confirm>(&answer.body))
            on_gcf(*gcf);
        else if (const auto* grj = std::get_if<ras::gatekeeper_reject>(&answer.body))
            try_alternate(grj->alternate);
    } else if (state_ == state::registering || is_registered()) {
        if (rcf) {
            confirmed_at_ = answer.tokens.time;
            on_rcf(*rcf);
        } else if (const auto* rrj = std::get_if<ras::registration_reject>(&answer.body))
            on_rrj(*rrj);
    } else if (is_one_of<ras::unregistration_confirm>(answer) && owner_.settings().aliases) {
        request_.answered();
        unregistered();
    }
}

// A signaling that only searches for gatekeepers keeps asking.
void ras_endpoint::on_gcf(const ras::gatekeeper_confirm& gcf) {
    const h323_settings& settings = owner_.settings();
    if (settings.registers() && !owner_.key().empty() && !gcf.wants_password)
        return;
    link_.redirect(gcf.ras_address);
    if (!settings.registers())
        return owner_.send_bound(
            ras_event_discovery_confirm{.addr = gcf.ras_address.ip, .port = gcf.ras_address.port});
    request_.answered();
    state_ = state::registering;
    send_rrq();
}

bool ras_endpoint::try_alternate(const std::optional<alternate_gatekeeper>& alternate) {
    constexpr int max_redirections = 4;
    if (!alternate || redirections_ >= max_redirections)
        return false;
    request_.answered();
    owner_.forget_old_key();
    ++redirections_;
    link_.redirect(alternate->address);
    if (!owner_.settings().has(voip_option::redirect_without_gk_id)) {
        const std::u16string_view id = alternate->id;
        link_.learned_gatekeeper_id = uses_alternate_ ? id.substr(id.find(u'@') + 1) : id;
    }
    if (link_.over_connection())
        owner_.connections().shut_down_all();
    state_ = state::starting;
    link_.bind();
    return true;
}

void ras_endpoint::on_rcf(const ras::registration_confirm& rcf) {
    // Less than the 50 ticks of a second, so that the next request is in time.
    constexpr uint32_t ticks_per_second_of_life = 45;
    if (rcf.time_to_live)
        request_.start_timer(std::clamp(*rcf.time_to_live, 1u, 1800u) * ticks_per_second_of_life);
    else
        request_.stop_timer();
    request_.drop();
    if (state_ == state::registering)
        on_registration_confirmed(rcf);
}

void ras_endpoint::on_registration_confirmed(const ras::registration_confirm& rcf) {
    h323_settings& settings = owner_.settings();
    link_.endpoint_id = rcf.endpoint_id;
    link_.learned_gatekeeper_id = rcf.gatekeeper_id;
    state_ = state::registered;

    settings.same_vendor = is_same_vendor(rcf.maker);
    link_.registered();
    std::optional<vendor_block> block = vendor_block::decode(rcf.own_data);
    const uint32_t granted = block ? block->features : 0;
    vendor_.begin(granted);
    if (block)
        settings.fix = block->fix;
    if (granted & ras_feature::keep_connection)
        settings.policy = connection_policy::keep;
    if (settings.features & ras_feature::required & ~granted) {
        log("REGISTRATION-CANCEL");
        state_ = state::unregistering;
        return send_urq();
    }

    log("REGISTRATION-UP");
    pregranted_ = rcf.pregranted;
    call_address_ = rcf.call_address;
    registration_ = {.addr = link_.gatekeeper().ip,
                     .alias = rcf.aliases,
                     .name = link_.gatekeeper_id(),
                     .own_peer = settings.same_vendor,
                     .v6 = rcf.maker == own_h221_identity,
                     .standby = uses_alternate_,
                     .data = block ? std::move(block->data) : octets(),
                     .keep_connection = rcf.maintain_connection,
                     .public_addr = settings.public_address.value_or(ip_addr{})};
    report_again();
}

void ras_endpoint::on_rrj(const ras::registration_reject& rrj) {
    request_.drop();
    link_.learned_gatekeeper_id = {};
    if (try_alternate(rrj.alternate))
        return;
    report_down(rejected + rrj.reason, "Registration Rejected");
    if (is_registered()) {
        switch_gatekeeper();
        return restart();
    }
    state_ = state::starting;
    request_.start_timer(device_is_starting() ? 2 * ticks_per_second : timing_.restart_timeout);
}

// ---- Requests

// False for a retransmission, or a replay by an eavesdropper. Both are answered again.
bool ras_endpoint::record_proof(const ras_message& request) const {
    const byte_view key = owner_.key().view();
    return key.empty() ||
           owner_.provider().gatekeeper_proofs.record(request.proof(key), link_.gatekeeper().ip) ==
               replay_guard::shown::first;
}

// By the gatekeeper's clock, the message was sent after the registration was confirmed.
bool ras_endpoint::is_of_this_registration(const ras_message& request) const {
    constexpr uint32_t longest_registration = 1800;
    return request.tokens.time - confirmed_at_ <= longest_registration;
}

// A repeated order is accepted if it fits the time of this registration: a script may play the same
// registration twice, with the same bytes, while its clock stands still.
bool ras_endpoint::accept_order(const ras_message& request) const {
    const bool is_new = record_proof(request);
    return is_new || (is_registered() && is_of_this_registration(request));
}

// Commands run with administrator rights, and a datagram's source address can be forged, so a
// command in a datagram must be signed. A replay from before a restart is recognised by its time:
// it is older than the registration. Both times are by the gatekeeper's clock. If that clock has
// been set since the last confirm, the command may be refused until the next confirm.
bool ras_endpoint::accept_command(const ras_message& request, bool from_gatekeeper) {
    const bool is_trusted_path =
        from_gatekeeper && (link_.over_connection() || ip_addr_is_loopback(link_.gatekeeper().ip));
    if (!is_trusted_path) {
        if (owner_.key().empty())
            return false;
        if (!is_of_this_registration(request)) {
            refresh();
            return false;
        }
    }
    return record_proof(request);
}

void ras_endpoint::on_request(const ras_message& request, bool from_gatekeeper) {
    const uint16_t number = request.number;
    if (const auto* data = std::get_if<ras::vendor_message>(&request.body)) {
        if (is_registered()) // retransmissions are accepted, because the channel recognises them
            vendor_.channel().receive(number, data->own_data.str());
        return;
    }
    if (is_one_of<ras::unregistration_request>(request)) {
        link_.send(link_.encode(number, ras::unregistration_confirm{}));
        if (accept_order(request))
            on_urq();
    } else if (const auto* drq = std::get_if<ras::disengage_request>(&request.body)) {
        link_.send(link_.encode(number, ras::disengage_confirm{}));
        if (accept_order(request))
            owner_.calls().disengage(drq->call.conference_id);
    } else if (const auto* irq = std::get_if<ras::info_request>(&request.body);
               irq && is_registered()) {
        const bool has_command = !irq->own_data.empty() && accept_command(request, from_gatekeeper);
        commands_.on_request(number, has_command ? *irq : ras::info_request{});
    }
}

void ras_endpoint::on_urq() {
    if (state_ == state::starting || state_ == state::stopped)
        return;
    request_.drop();
    if (state_ == state::stopping ||
        (state_ == state::unregistering && owner_.settings().aliases)) {
        request_.stop_timer();
        return unregistered();
    }
    state_ = state::unregistered;
    owner_.calls().unregistered();
    report_down(by_gatekeeper, "Unregistered");
    request_.start_timer(5 * ticks_per_second);
    uses_alternate_ = false;
    state_ = state::waiting;
    link_.set_gatekeeper(owner_.settings().address);
    link_.learned_gatekeeper_id = {};
}

} // namespace tarv_os
