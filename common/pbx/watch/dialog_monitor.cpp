#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/watch/monitor_binding.h"
#include "common/voip/fty/fty_hold.h"

namespace tarv_os {
namespace {

// Represents a call that another system has reported.
class remote_dialog final : public pbx_connector_api {
public:
    remote_dialog(pbx_api& pbx, std::function<void(remote_dialog&)> ended)
        : pbx_connector_api(pbx), tell_end_(std::move(ended)) {}

    void describe(const fty_event_cp_group_indication_on& on) {
        has_other_party_ = party_of(parties().remote) != on.parked_calling;
        set_ids({.call = on.call_id});
        parties().own = {.number = on.member.number, .h323 = on.member.name};
        parties().remote = {.number = on.parked_calling.number,
                            .h323 = on.parked_calling.name,
                            .dn = on.to_retrieve_name};
        marks().line_index = static_cast<int32_t>(on.park_position);
    }

    void follow(uint32_t word) {
        using enum call_message;
        const uint16_t before = state().call_flags();
        const bool called = word & call_flag::to_endpoint;
        if (state().is(call_state::idle))
            state().set_call_state(called ? r_setup : x_setup);
        const auto code = call_state_in(word);
        if (code == call_state::alerting && !state().is(code))
            state().set_call_state(called ? x_alert : r_alert);
        else if (code == call_state::connected && !state().is(code))
            state().set_call_state(called ? x_conn : r_conn);
        else if (code == call_state::parked && !state().is(code))
            state().set_parked();
        state().set_flag(call_flag::holding, word & call_flag::holding);
        if (has_other_party_ && state().call_flags() == before)
            state().report_new_party();
    }

private:
    void on_end() override { tell_end_(*this); }

    bool has_other_party_ = false;

    const std::function<void(remote_dialog&)> tell_end_;
};

class pbx_dialog_monitor final : public pbx_monitor {
public:
    MEM_CLASS(pbx_dialog_monitor, "pbx_dialog_monitor")
    pbx_dialog_monitor(pbx_user& owner, pbx_dialog_info& info, monitor_request request)
        : pbx_monitor(owner, std::move(request), pbx_right::dialog | pbx_right::ids), info_(info) {}

private:
    struct watched final : pbx_connector_info {
        explicit watched(pbx_dialog_monitor& monitor) : monitor(monitor) {}
        void connector_added(pbx_connector_api& leg, const leg_start& start) override {
            if (leg.marks().is_ordinary)
                monitor.add(leg, start.to_endpoint);
        }
        void connector_deleted(pbx_connector_api& leg) override { monitor.remove(leg); }

        pbx_dialog_monitor& monitor;
    };

    void report_state(bool up) override {
        if (!ended())
            info_.monitor_state(address(), up, rights());
    }
    void report_rights(uint32_t /*before*/) override { info_.set_flags(rights()); }

    void add(pbx_connector_api& leg, bool to_endpoint) {
        if (shown_.emplace(leg.id(), &leg).second)
            info_.dialog_added(leg, to_endpoint);
    }

    void remove(pbx_connector_api& leg) {
        if (shown_.erase(leg.id()) && !ended())
            info_.dialog_deleted(leg);
    }

    void watch(pbx_user& user) override {
        user.calls().add_connector_info(watched_.try_emplace(&user, *this).first->second);
    }

    void unwatch(pbx_user& user) override {
        watched_.erase(&user);
        for (pbx_connector_api* leg : user.calls().legs())
            remove(*leg);
    }

    void unwatch_all() override {
        watched_.clear();
        end_all_remote();
        while (!shown_.empty())
            remove(*shown_.begin()->second);
    }

    // ---- Calls at another system

    bool wants_members() const override { return info_.wants_calls(); }
    event subscribe_facility() const override {
        return fty_event_dialog_info_subscribe{.off = !info_.wants_calls()};
    }

    void handle_notifications(std::vector<event> facilities) override {
        for (const event& facility : facilities) {
            const auto* on = facility.as<fty_event_cp_group_indication_on>();
            const auto* off = facility.as<fty_event_cp_group_indication_off>();
            if (on && !ended())
                show_remote(*on);
            else if (off && off->full) // calls may have ended while nobody could report it
                end_all_remote();
            else if (off && remote_.contains(off->call_id))
                end_remote(*remote_[off->call_id]);
        }
    }

    void show_remote(const fty_event_cp_group_indication_on& on) {
        remote_dialog*& known = remote_[on.call_id];
        if (!known)
            known = &pbx().legs().make<remote_dialog>(
                pbx(), [this](remote_dialog& leg) { end_remote(leg); });
        remote_dialog& leg = *known;
        leg.describe(on);
        add(leg, on.sig_call_state & call_flag::to_endpoint);
        if (!leg.ended())
            leg.follow(on.sig_call_state);
    }

    void end_remote(remote_dialog& leg) {
        remote_.erase(leg.ids().call);
        remove(leg);
        leg.end();
    }

    void end_all_remote() {
        while (!remote_.empty())
            end_remote(*remote_.begin()->second);
    }

    pbx_dialog_info& info_;
    std::map<const pbx_user*, watched> watched_;
    std::map<uint32_t, pbx_connector_api*> shown_; // legs by their ids
    std::map<call_identifier, remote_dialog*> remote_;
};

} // namespace

monitor_handle make_dialog_monitor(pbx_user& owner, pbx_dialog_info& info,
                                   monitor_request request) {
    return monitor_handle(new pbx_dialog_monitor(owner, info, std::move(request)));
}

monitor_handle monitor_dialog(pbx_user& user, pbx_dialog_info& info, sig_party target) {
    monitor_handle made = make_dialog_monitor(user, info, {std::move(target)});
    made->connect();
    return made;
}

} // namespace tarv_os
