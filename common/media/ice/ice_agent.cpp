#include "common/media/ice/ice_agent.h"

namespace tarv_os {

constexpr uint32_t gathering_ticks = 10;

void trace_stun(const labelled_trace& trace, const media_port& own, const char* arrow,
                const media_port& other, const packet& message) {
    trace("STUN %a:%u %s %a:%u %s", own.addr, own.port, arrow, other.addr, other.port,
          stun_message_kind_name(message));
}

static std::string section_text(const candidate_section& section, const char* name) {
    trace_text text(SIZE_MAX);
    section.trace(text, name);
    return text.str();
}

static const char* role_name(bool controlling) {
    return controlling ? "controlling" : "controlled";
}

ice_agent::ice_agent(serial& owner, ice_sockets& sockets, ice_user& user, bool trace)
    : sockets_(sockets), user_(user), trace_(trace, "ICE.%u: ", owner.level()),
      timer_(owner, [this] { timeout(); }) {}

std::string ice_agent::own_sections() const {
    return trace_ ? section_text(audio_, "AUDIO") + section_text(t38_, "T38") : "";
}

bool ice_agent::receive(const media_arrival& arrival, const packet& datagram) {
    if (settings.disabled || !stun_is_message(datagram))
        return false;
    trace_stun(trace_, arrival.to, "<-", arrival.from, datagram);
    if (state_ == state::gathering) {
        if (gathering_->receive(arrival, datagram))
            end_gathering();
    } else if (stun_is_request(datagram)) {
        on_request(arrival, datagram);
    } else if (state_ == state::checking) {
        on_response(arrival, datagram);
    }
    return true;
}

bool ice_agent::may_be_peer(const ip_addr& source) const {
    return peer_.candidates.empty() ||
           std::ranges::count(peer_.candidates, source, &candidate::addr) != 0;
}

void ice_agent::timeout() {
    if (state_ == state::checking)
        pace();
    else if (state_ == state::gathering && gathering_->retransmit())
        timer_.start(gathering_ticks);
    else if (state_ == state::gathering)
        end_gathering();
}

// ---- Gathering

void ice_agent::initialize(bool t38, byte_view own_fingerprint) {
    timer_.stop();
    checks_ = {};
    audio_ = {.fingerprint = {own_fingerprint}};
    t38_ = peer_ = {};
    parameters_ = {};
    state_ = state::gathering;
    gathering_ = std::make_unique<ice_gathering>(sockets_, settings, trace_, t38);
    if (gathering_->query_servers())
        return timer_.start(gathering_ticks);
    trace_("Initialize");
    end_gathering();
}

void ice_agent::end_gathering() {
    const std::unique_ptr<ice_gathering> gathered = std::move(gathering_);
    if (!settings.disabled)
        gathered->add_candidates(audio_, t38_);
    audio_.new_credentials();
    t38_.new_credentials();
    state_ = state::initialized;
    media_transport own{.addr = settings.addr,
                        .rtp_port = gathered->port_of(settings.primary, media_flow::rtp),
                        .rtcp_port = gathered->port_of(settings.primary, media_flow::rtcp),
                        .t38_port = gathered->port_of(settings.primary, media_flow::t38),
                        .audio = audio_,
                        .t38 = t38_};
    trace_("Initialized %sRTP(%a:%u) RTCP(%a:%u) T38(%a:%u)%s",
           settings.disabled ? "DISABLED " : "", own.addr, own.rtp_port, own.addr, own.rtcp_port,
           own.addr, own.t38_port, own_sections());
    timer_.stop();
    user_.ice_initialized(std::move(own));
}

void ice_agent::update(const candidate_section& audio, const candidate_section& t38) {
    if (state_ < state::initialized)
        return;
    audio_ = audio;
    t38_ = t38;
    trace_("Update%s", own_sections());
}

// ---- Connecting

void ice_agent::connect(candidate_section peer, ice_check_parameters parameters) {
    if (state_ < state::initialized)
        return;
    if (trace_)
        trace_("Connect media=%s role=%s stun=%s%s", parameters.fax ? "fax" : "audio",
               role_name(parameters.controlling),
               parameters.flavour == stun_flavour::standard ? "standard" : "microsoft",
               section_text(peer, "REMOTE"));
    if (peer.lite) {
        watch("ICE_LITE");
        const bool was_controlling = std::exchange(parameters.controlling, true);
        trace_("Peer is a lite implementation%s",
               was_controlling ? "" : ", set role to controlling");
    }
    timer_.stop();
    peer_ = std::move(peer);
    parameters_ = parameters;
    role_switched_ = false;
    tie_breaker_ = kernel::get_random();
    tie_breaker_ |= uint64_t{kernel::get_random()} << 32;
    path_ = {};
    checks_ = {.list = {own(), peer_, parameters_.controlling}};
    const bool session_continues = peer_.usr == former_.usr && peer_.pwd == former_.pwd;
    if (session_continues)
        if (ice_check* former = checks_.list.find(media_flow::rtp, former_.path.local.addr,
                                                  former_.path.remote.of(media_flow::rtp)))
            former->was_selected = true;
    state_ = state::checking;
    pace();
}

void ice_agent::switch_role() {
    if (role_switched_)
        return;
    watch("ICE_SWITCHING_ROLE");
    trace_("Switch role from %s to %s", role_name(parameters_.controlling),
           role_name(!parameters_.controlling));
    connect(peer_, {!parameters_.controlling, parameters_.fax, parameters_.flavour});
    role_switched_ = true;
}

void ice_agent::on_error(uint16_t error) {
    if (error != stun_role_conflict || role_switched_)
        return trace_("Error code(%u), phrase(%s)", error, stun_error_name(error));
    trace_("Role conflict indicated, try switch to %s", role_name(!parameters_.controlling));
    switch_role();
}

void ice_agent::abort_connect() {
    if (state_ < state::checking)
        return;
    trace_("Abort connect");
    timer_.stop();
    checks_ = {};
    peer_ = {};
    state_ = state::initialized;
}

// If no pair works, reports an empty path.
void ice_agent::use_selected_pair() {
    const ice_check* selected = checks_.list.selected(parameters_.controlling);
    const ice_check pair = selected ? *selected : ice_check{};
    path_ = {{pair.local_addr, pair.rtp.local_port, pair.rtcp.local_port},
             {pair.remote_addr, pair.rtp.remote_port, pair.rtcp.remote_port}};
    if (selected)
        former_ = {peer_.usr, peer_.pwd, path_};
    checks_ = {};
    state_ = state::connected;
    const auto& [local, remote] = path_;
    trace_("Connected rtp(%a:%u -> %a:%u, %u retries) rtcp(%a:%u -> %a:%u, %u retries)", local.addr,
           local.rtp, remote.addr, remote.rtp, pair.rtp.retries, local.addr, local.rtcp,
           remote.addr, remote.rtcp, pair.rtcp.retries);
    timer_.stop();
    user_.ice_connected(path_, peer_.fingerprint.view(), parameters_.controlling);
}

} // namespace tarv_os
