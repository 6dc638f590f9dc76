#include "common/media/ice/ice_check_list.h"

#include "common/lib/enum_words.h"

namespace tarv_os {

constexpr size_t max_reflexive = 4;
constexpr size_t max_checks =
    candidate_section::max_candidates * candidate_section::max_candidates + max_reflexive;

uint64_t ice_pair_priority(uint32_t own, uint32_t peer, bool controlling) {
    const auto [low, high] = std::minmax(own, peer);
    return (uint64_t{low} << 32) + 2 * uint64_t{high} + (controlling ? own > peer : peer > own);
}

std::string ice_check::description() const {
    const auto describe = [this](const ice_component& c) {
        static constexpr enum_words<ice_state> states{
            "frozen", "waiting", "in-progress", "succeeded", "failed", "nominated", "valid"};
        return lib_string("%s(%a:%u -> %a:%u %s%s)", name_of(c), local_addr, c.local_port,
                          remote_addr, c.remote_port, states[c.state],
                          c.nominated ? " nominated" : "");
    };
    return describe(rtp) + ", " + describe(rtcp);
}

ice_check_list::ice_check_list(const candidate_section& own, const candidate_section& peer,
                               bool controlling) {
    for (const candidate& local : own.candidates)
        for (const candidate& remote : peer.candidates)
            if (family_of(local.addr) == family_of(remote.addr))
                add(local, remote, controlling);
}

// Checks are sent from the base address of a candidate. Candidates with the same base give the same
// pair, which is added only once.
void ice_check_list::add(const candidate& own, const candidate& peer, bool controlling) {
    const media_ports base =
        ip_addr_is_any(own.related_addr)
            ? media_ports{own.addr, own.rtp_port, own.rtcp_port}
            : media_ports{own.related_addr, own.related_rtp_port, own.related_rtcp_port};
    std::unique_ptr<ice_check> made(new ice_check{
        .local_addr = base.addr,
        .remote_addr = peer.addr,
        .rtp = {base.rtp, peer.rtp_port, own.rtp_priority,
                ice_pair_priority(own.rtp_priority, peer.rtp_priority, controlling),
                ice_state::waiting},
        .rtcp = {peer.rtcp_port ? base.rtcp : uint16_t{0}, peer.rtcp_port, own.rtcp_priority,
                 ice_pair_priority(own.rtcp_priority, peer.rtcp_priority, controlling)}});

    if (const ice_check* same = find(media_flow::rtp, base.addr, {peer.addr, peer.rtp_port})) {
        if (same->rtp.pair_priority >= made->rtp.pair_priority)
            return;
        checks_.erase(checks_.begin() + position_of(same));
    }
    insert(std::move(made));
}

void ice_check_list::insert(std::unique_ptr<ice_check> check) {
    const auto rank = [](const std::unique_ptr<ice_check>& c) {
        return std::tuple(c->rtp.pair_priority, c->rtp.local_priority, c->rtcp.pair_priority,
                          c->rtcp.local_priority);
    };
    check->number = inserted_++;
    const auto at = std::ranges::upper_bound(checks_, rank(check), std::greater(), rank);
    checks_.insert(at, std::move(check));
}

size_t ice_check_list::position_of(const ice_check* check) const {
    const auto at = std::ranges::find(checks_, check, &std::unique_ptr<ice_check>::get);
    return at == checks_.end() ? 0 : at - checks_.begin();
}

ice_check* ice_check_list::find(media_flow flow, const ip_addr& local,
                                const media_port& remote) const {
    ice_check* found = nullptr;
    for (const auto& check : checks_) {
        const ice_component& c = check->component(flow);
        if (c.remote_port == remote.port && (flow != media_flow::rtcp || c.local_port) &&
            check->local_addr == local && check->remote_addr == remote.addr &&
            (!found || check->number < found->number))
            found = check.get();
    }
    return found;
}

// If the peer has nominated several pairs, the one with the lowest priority counts. A peer that
// continues its ICE session after a new offer nominates none: then select the pair used before, or
// else the best pair that works.
const ice_check* ice_check_list::selected(bool controlling) const {
    if (controlling) {
        const auto nominated = std::ranges::find_if(
            checks_, [](const auto& check) { return check->both(ice_state::nominated); });
        return nominated == checks_.end() ? nullptr : nominated->get();
    }
    const ice_check *chosen = nullptr, *working = nullptr;
    for (const auto& check : checks_) {
        if (check->chosen_by_peer() && check->rtp.pair_priority)
            chosen = check.get();
        if (check->both(ice_state::valid) && (!working || check->was_selected))
            working = check.get();
    }
    return chosen ? chosen : working;
}

bool ice_check_list::former_pair_works() const {
    return std::ranges::any_of(checks_, [](const std::unique_ptr<ice_check>& check) {
        return check->was_selected && check->both(ice_state::valid);
    });
}

ice_check* ice_check_list::add_reflexive(const ip_addr& local, const ip_addr& remote) {
    for (const auto& check : incomplete_)
        if (check->local_addr == local && check->remote_addr == remote)
            return check.get();
    if (incomplete_.size() == max_reflexive || checks_.size() + incomplete_.size() >= max_checks)
        return nullptr;
    return incomplete_.emplace_back(new ice_check{local, remote}).get();
}

void ice_check_list::activate(ice_check& reflexive) {
    const auto at = std::ranges::find(incomplete_, &reflexive, &std::unique_ptr<ice_check>::get);
    insert(std::move(*at));
    incomplete_.erase(at);
}

} // namespace tarv_os
