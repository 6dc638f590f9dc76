#include "common/dect/radio/handsets/handset_copy.h"

#include "common/os/debug.h"

namespace tarv_os {

using state = dectlocalendpoint::state;
using removal = local_users_monitor::removal;

// Identity of the system at which the handset has subscribed.
static std::string dect_id_of(const dectlocalendpoint& handset) {
    const byte_view subscription(handset.subscription);
    return subscription.empty() ? "------" : lib_string("%.3H", subscription);
}

// ---- Lookup

template <class Map>
static auto found_in(const Map& map, const auto& key) -> dectlocalendpoint* {
    const auto found = map.find(key);
    return found == map.end() ? nullptr : &*found->second;
}

dectlocalendpoint* handset_copy::find(std::string_view ipei) const {
    return found_in(handsets_, ipei);
}

dectlocalendpoint* handset_copy::find_cki(std::string_view cki) const {
    return found_in(by_cki_, cki);
}

dectlocalendpoint* handset_copy::find_reference(context_t reference) const {
    return found_in(by_reference_, reference);
}

dectlocalendpoint* handset_copy::next(std::string_view ipei) const {
    const auto found = handsets_.upper_bound(ipei);
    return found == handsets_.end() ? nullptr : found->second.get();
}

dectlocalendpoint* handset_copy::next_of(context_t registration, std::string_view ipei) const {
    dectlocalendpoint* handset = next(ipei);
    while (handset && (handset->get_reg_ref() != registration || handset->is_deleted()))
        handset = next(handset->ipei);
    return handset;
}

void handset_copy::index_cki(dectlocalendpoint& handset) {
    if (!handset.cki.empty() && !by_cki_.try_emplace(handset.cki, &handset).second)
        debug::printf("DECTLOCALUSERS: warning: add PP with IPEI %s, cki exists in endpoint list, "
                      "can not add.",
                      handset.ipei);
}

void handset_copy::unindex_cki(const dectlocalendpoint& handset) {
    if (find_cki(handset.cki) == &handset)
        by_cki_.erase(handset.cki);
}

// ---- Handset data from the masters

void handset_copy::apply(const users_handsets& received, context_t registration,
                         std::string_view system_ac) {
    switch (received.command) {
    case users_command::response:
        for (const handset_entry& each : received.handsets)
            if (dectlocalendpoint* known = find(each.ipei); known && !known->is_deleted())
                known->report_again();
        [[fallthrough]];
    case users_command::add:
    case users_command::update:
        for (const handset_entry& each : received.handsets)
            add_or_update(each, registration, system_ac);
        break;
    case users_command::overwrite:
        apply_part(received, registration, system_ac);
        break;
    case users_command::remove:
        for (const handset_entry& each : received.handsets)
            if (dectlocalendpoint* known = find(each.ipei);
                known && known->get_reg_ref() == registration)
                remove(*known, removal::by_master);
        break;
    case users_command::add_anon: // only masters handle these commands
    case users_command::del_anon:
    case users_command::del_all_anon:
        break;
    }
}

void handset_copy::add_or_update(const handset_entry& received, context_t registration,
                                 std::string_view system_ac) {
    if (received.ipei.empty())
        return;
    dectlocalendpoint* const known = find(received.ipei);
    const bool may_change = !known || known->get_reg_ref() == registration ||
                            known->is_anonymous() || known->is_deleted();
    if (known && may_change)
        return update(*known, received, registration, system_ac);
    if (known) {
        trace_("DECTLOCALUSERS: line %i, add ep, IPEI %s, reg reference dismatch, "
               "state %i, del ack %i",
               537, received.ipei, static_cast<int>(known->report_state()), known->holders());
        return;
    }
    auto made = std::make_unique<dectlocalendpoint>(++last_reference_, received.ipei);
    dectlocalendpoint& handset = *made;
    handset.update(received, registration, system_ac);
    handsets_[received.ipei] = std::move(made);
    by_reference_[handset.reference] = &handset;
    index_cki(handset);
    if (trace_)
        debug::printf("DECTLOCALUSERS: add PP with IPEI %s, DECT Id %s", handset.ipei,
                      dect_id_of(handset));
    report(handset);
}

void handset_copy::update(dectlocalendpoint& handset, const handset_entry& received,
                          context_t registration, std::string_view system_ac) {
    const bool was_deleted = handset.is_deleted();
    unindex_cki(handset);
    handset.update(received, registration, system_ac);
    index_cki(handset);
    if (was_deleted)
        debug::printf("DECTLOCALENDPOINT: line %i, unexpected ep state %i, del ack %i.", 993,
                      static_cast<int>(state::deleted), handset.holders());
    if (trace_)
        debug::printf("DECTLOCALUSERS: update PP with IPEI %s, DECT Id %s, state %i, update mask "
                      "0x%x",
                      handset.ipei, dect_id_of(handset), static_cast<int>(handset.report_state()),
                      handset.changes());
    report(handset);
}

void handset_copy::apply_part(const users_handsets& received, context_t registration,
                              std::string_view system_ac) {
    std::string& cursor = cursors_[registration];
    if (received.first)
        cursor.clear();
    for (const handset_entry& each : received.handsets) {
        if (each.ipei.empty())
            continue;
        const dectlocalendpoint* known = find(each.ipei);
        // A handset that is anonymous at one master may have a user at another.
        if (!known || known->is_deleted() || known->get_reg_ref() == registration ||
            !each.anonymous)
            add_or_update(each, registration, system_ac);
        remove_between(each.ipei, std::exchange(cursor, each.ipei), registration);
    }
    if (!received.last)
        return;
    remove_between("", cursor, registration);
    cursors_.erase(registration);
}

// Removes the handsets between two IPEIs, because the master's list has none there. If `high` is
// empty, removes all handsets after `low`.
void handset_copy::remove_between(const std::string& low, const std::string& high,
                                  context_t registration) {
    dectlocalendpoint* handset = next_of(registration, low);
    while (handset && (high.empty() || handset->ipei < high)) {
        dectlocalendpoint& gone = *handset;
        handset = next_of(registration, gone.ipei);
        remove(gone, removal::by_master);
    }
}

void handset_copy::set_system_ac(std::string_view code) {
    for (const auto& [ipei, handset] : handsets_) {
        if (!handset->is_anonymous() || handset->is_deleted())
            continue;
        handset->set_system_code(code);
        report(*handset);
    }
}

// ---- Reports to observers

void handset_copy::report(dectlocalendpoint& handset) {
    switch (handset.report_state()) {
    case state::unreported:
    case state::known_again:
        monitors_.notify(&local_users_monitor::handset_added, handset);
        break;
    case state::changed:
        monitors_.notify(&local_users_monitor::handset_changed, handset, handset.changes());
        break;
    case state::known:
    case state::deleted:
        return;
    }
    handset.reported();
}

void handset_copy::report_again(dectlocalendpoint& handset) {
    handset.report_again();
    report(handset);
}

void handset_copy::remove(dectlocalendpoint& handset, removal how) {
    if (handset.is_deleted())
        return;
    handset.remove();
    monitors_.notify([&](local_users_monitor& monitor) {
        if (monitor.handset_removed(handset, how))
            handset.hold();
    });
    if (!handset.holders())
        erase(handset);
}

void handset_copy::release(dectlocalendpoint& handset) {
    handset.release();
    if (!handset.holders() && handset.is_deleted())
        erase(handset);
}

void handset_copy::erase(dectlocalendpoint& handset) {
    trace_("DECTLOCALUSERS: delete EP %x %s", handset.reference, handset.ipei);
    unindex_cki(handset);
    by_reference_.erase(handset.reference);
    handsets_.erase(handset.ipei);
}

} // namespace tarv_os
