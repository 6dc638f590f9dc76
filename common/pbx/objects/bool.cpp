// Objects of the type "bool": a switch that follows the clock or is set by a call. It shows its
// state as a call of its own, so that a phone's lamp can follow it.
#include "common/os/kernel.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/objects/bool_config.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/pbx_timer.h"
#include "common/pbx/routing/call_router.h"
#include "common/pbx/users/pbx_bool.h"
#include "common/pbx/users/pbx_user.h"
#include "common/voip/fty_event.h"
#include "common/voip/ph_event.h"

#include <functional>

namespace tarv_os {

namespace {

// The leg that represents one state.
class pbx_bool_api_conn final : public pbx_connector_api {
public:
    MEM_CLASS(pbx_bool_api_conn, "pbx_bool_api_conn")

    struct state_name {
        uint8_t indication;
        const char* number;
    };
    static state_name name_of(const bool_config& config) {
        constexpr state_name names[2][2] = {{{'!', "00"}, {'"', "01"}}, {{'#', "10"}, {'$', "11"}}};
        return names[config.is_manual()][config.value()];
    }

    explicit pbx_bool_api_conn(pbx_api& pbx) : pbx_connector_api(pbx) {}

    void show(pbx_user& object, state_name name) {
        marks().has_media = true; // otherwise group indications would ignore the call
        marks().is_ordinary = true;
        marks().indication = name.indication;
        parties().own.number = party_number(party_number::unknown, name.number);
        set_ids({.call = kernel::create_guid()});
        state().set_call_state(call_message::x_setup);
        owner().set(object);
        owner().add_call({.to_endpoint = true});
    }
};

// Handles a caller's keys during the announcement: 0 for automatic, 10 for false, 11 for true. Ends
// with the object.
class pbx_bool_call final : public pbx_intercept, public observer {
public:
    MEM_CLASS(pbx_bool_call, "pbx_bool_call")

    pbx_bool_call(std::function<void(bool_mode requested)> set_mode,
                  const pbx_connector_api& caller)
        : set_mode_(std::move(set_mode)),
          former_peer_(caller.links().peer() ? caller.links().peer()->id() : 0) {}

private:
    bool intercept_recv(event& e) override {
        const auto* key = e.as<ph_event_dtmf>();
        // `announcement_` is 0 until the announcement answers.
        if (!key || peer_id() != announcement_)
            return true;
        const bool second = std::exchange(manual_, !manual_ && key->digit == '1');
        if (key->digit == '0')
            choose(second ? bool_mode::manual_false : bool_mode::automatic);
        else if (key->digit == '1' && second)
            choose(bool_mode::manual_true);
        return false;
    }

    // The caller's next peer is the announcement. Keys pressed with any later peer are passed on.
    void new_state(uint16_t, const char*, bool) override {
        if (!announcement_ && peer_id() != former_peer_)
            announcement_ = peer_id();
    }
    uint32_t peer_id() const {
        const pbx_connector_api* peer = leg()->links().peer();
        return peer ? peer->id() : 0;
    }

    void choose(bool_mode requested) {
        set_mode_(requested);
        leg()->release();
    }

    const std::function<void(bool_mode requested)> set_mode_;
    const uint32_t former_peer_;
    uint32_t announcement_ = 0; // the id of its leg; 0 until it answers
    bool manual_ = false;       // the previous key was the first "1" of "10" or "11"
};

class pbx_bool_user final : public pbx_pseudo_user, pbx_bool_api, pbx_user_config_info {
public:
    MEM_CLASS(pbx_bool_user, "pbx_bool_user")

    pbx_bool_user(pbx_user& user, const xml_io& xml, xml_io::index pseudo)
        : user_(user),
          state_timer_(std::make_shared<pbx_timer>(user.pbx(), [this] { publish(); })) {
        config_.read_xml(xml, pseudo);
        config_changed();
        user.add_config_info(*this);
        state_timer_->start(1);
    }

    ~pbx_bool_user() override {
        leave_record();
        while (pbx_bool_call* call = calls_.first()) {
            calls_.remove(*call);
            call->remove();
        }
        if (pbx_connector_api* shown = state_leg())
            shown->end();
    }

private:
    bool value() const override { return config_.value(); }
    bool_reason reason() const override {
        return config_.is_manual() ? bool_reason::manual : bool_reason::automatic;
    }

    void config_xml(xml_io& xml, xml_io::index pseudo) const override {
        config_.write_xml(xml, pseudo);
    }
    void info_xml(xml_io& xml, xml_io::index pseudo) const override {
        xml.add_flag(pseudo, "bool-state", value());
    }
    void release() override { user_.release(pbx_user::with_registrations::no); }
    bool is_gateway() const override { return true; }

    // ---- The name by which others refer to it

    void config_changed() override {
        if (record_ && record_->name() == user_.cn())
            return;
        leave_record();
        record_ = user_.pbx().booleans().get(user_.cn());
        record_->define(this);
    }

    void leave_record() {
        if (record_)
            record_->define(nullptr);
    }

    // ---- Its state as a call

    pbx_connector_api* state_leg() const { return user_.pbx().legs().find(state_leg_id_); }

    void publish() {
        const std::shared_ptr<pbx_timer> timer = state_timer_; // observers of a leg may delete this
        show_state();
        if (timer.use_count() > 1)
            timer->start(10 * ticks_per_second);
    }

    void show_state() {
        const auto name = pbx_bool_api_conn::name_of(config_);
        pbx_connector_api* shown = state_leg();
        if (shown && shown->marks().indication == name.indication)
            return shown->state().report("update", true);

        pbx_user& object = user_; // still needed after shown->end(), which may delete `this`
        auto& next = object.pbx().legs().make<pbx_bool_api_conn>(object.pbx());
        state_leg_id_ = next.id();
        if (shown)
            shown->end();
        if (!next.ended())
            next.show(object, name);
    }

    // ---- Its mode

    // The lamp follows with the next publication, or when the entry is read again.
    void set_mode(bool_mode mode) {
        if (mode != std::exchange(config_.mode, mode))
            user_.store_object();
    }

    // ---- Calls to the object

    // The digits dialled after the object's own number choose the mode.
    bool_mode mode_dialled(const party_number& called) const {
        const std::string_view own = user_.address().number.digits(), digits = called.digits();
        const std::string_view more = digits.starts_with(own) ? digits.substr(own.size()) : "";
        return more.starts_with("0")    ? config_.mode_for_request(bool_mode::automatic)
               : more.starts_with("10") ? bool_mode::manual_false
               : more.starts_with("1")  ? bool_mode::manual_true
                                        : config_.mode;
    }

    std::optional<bool> setup(pbx_user&, pbx_connector_api& leg, sig_event_setup& setup,
                              std::vector<event>& facilities, cause_ie& cause) override {
        // This object plays an announcement. If a conference or another announcement were
        // transferred to it, neither side would ever hang up.
        if (!leg.marks().has_media || leg.marks().is_conference ||
            (leg.marks().plays_tone && leg.marks().is_ordinary)) {
            cause = cause_ie::of(cause_incompatible_destination);
            return false;
        }
        set_mode(mode_dialled(setup.cdpn));
        pbx_bool_call* const listener = is_direct_call(leg, facilities) ? &listen_to(leg) : nullptr;
        // This may delete `this`.
        cause = announce(user_, bool_config(config_), leg, setup, facilities).cause;
        if (!cause.empty() && listener)
            listener->remove();
        return cause.empty();
    }

    // Callers who are diverted or transferred here may be outside parties, and don't know that this
    // is a switch. Their keys are for the announcement, which may be a mailbox.
    static bool is_direct_call(const pbx_connector_api& caller,
                               const std::vector<event>& facilities) {
        const bool is_transferred = caller.state().was_connected();
        return !is_transferred && !find_facility<fty_event_diverting_leg2>(facilities) &&
               !find_facility<fty_event_forked>(facilities);
    }

    pbx_bool_call& listen_to(pbx_connector_api& caller) {
        auto made = std::make_unique<pbx_bool_call>(
            [this](bool_mode requested) { set_mode(config_.mode_for_request(requested)); }, caller);
        pbx_bool_call& listener = *made;
        calls_.add(listener);
        caller.intercepts().add(std::move(made));
        return listener;
    }

    static route_result announce(pbx_user& object, const bool_config& config,
                                 pbx_connector_api& leg, sig_event_setup setup,
                                 const std::vector<event>& facilities) {
        setup.user_user = {};
        if (const text& stored = config.announcement(); !stored.empty()) {
            std::string plain = stored.c_str();
            xml_decode_entities_ex(plain.data(), plain.c_str(), entity_bytes::latin1);
            setup.user_user = ie_from_text(plain.c_str(), 3, 256);
        }
        call_router& router = object.pbx().router();
        if (!config.ext_announce.is_set())
            return router.call_tone_source(leg, std::move(setup), &object);

        // Counting hops isn't enough where forks lead back here: each round doubles the calls.
        static std::set<const pbx_user*> routing_now;
        if (!routing_now.insert(&object).second)
            return route_result::refused(cause_routing_error);
        setup.cdpn = config.ext_announce.number;
        setup.dest_email = config.ext_announce.h323;
        const route_result result =
            router.route_call(object, leg, std::move(setup), clone_facilities(facilities));
        routing_now.erase(&object);
        return result;
    }

    pbx_user& user_;
    bool_config config_;
    named_ref<pbx_bool> record_;
    uint32_t state_leg_id_ = 0;
    const std::shared_ptr<pbx_timer> state_timer_;
    observer_list<pbx_bool_call> calls_;
};

const class pbx_bool_handler final : public pbx_pseudo_handler {
public:
    pbx_bool_handler() : pbx_pseudo_handler("bool", "Boolean", {.settings = ".busy-out.cfnr."}) {}

    std::unique_ptr<pbx_pseudo_user> create(pbx_api&, pbx_user& user, const xml_io& xml,
                                            xml_io::index pseudo) const override {
        return std::make_unique<pbx_bool_user>(user, xml, pseudo);
    }

    packet type_xml(arguments options, text& error) const override {
        xml_io xml;
        const xml_io::index pseudo = xml.add_tag(xml_io::none, "pseudo");
        xml.add_attrib(pseudo, "type", type());
        if (bool_config::options_to_xml(options, xml, pseudo) > bool_config::max_time_map)
            error = "Too many Time Maps";
        return xml.encode();
    }
} bool_handler;

} // namespace

} // namespace tarv_os
