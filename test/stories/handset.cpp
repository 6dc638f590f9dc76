// Anna walks between two radios with her DECT handset. She has up to three calls with phones of the
// PBX, which can be waiting, held, connected or transferred. After each step, the phone that she
// talks to must receive her audio, and her display must show its number.
#include "test/stories/story.h"
#include "test/unit/dect/dect_office.h"

#include <set>

namespace tarv_os {

namespace {

struct desk {
    const char *name, *number; // as dialled by Anna
    app_line* phone;
    agreeing_party* call = nullptr; // the phone's call with the handset
    // Phones that have withheld their number in this call, also before the handset was transferred.
    std::set<const desk*> secret;
    bool is_secret() const { return secret.contains(this); }
};

class handset : public story {
public:
    explicit handset(unsigned seed) : story(seed) {
        arrives_at(kitchen_);
        if (!has_codes_)
            return;
        tell("anna enables call waiting by a feature code");
        const fake_call_ptr code = kitchen_.dial(ipei, "*43#");
        rig_.wait(100);
        code->hang_up();
    }

    void step() override {
        if (!active_ && held_)
            retrieves();
        else if (!active_)
            begins();
        else if (waiting_)
            answers_the_second_caller();
        else
            acts();
        check();
    }

    void end() override {
        if (anna_ && !anna_->is_over())
            anna_->hang_up();
        rig_.wait(10 * ticks_per_second);
        for (desk& each : desks_)
            if (each.call)
                hangs_up(each);
        for (const dect_device* radio : {&kitchen_, &lobby_})
            for (const fake_call_ptr& call : radio->air().open_calls())
                call->hang_up(); // a waiting call rings after the other calls have ended
        rig_.wait(20 * ticks_per_second);
        active_ = held_ = waiting_ = nullptr;
        arrives_at(*radio_);
        for (desk& each : desks_) {
            is_called_by(each);
            check();
            ends_active();
        }
    }

private:
    static constexpr const char* ipei = dect_office::annas_handset;
    static constexpr std::string_view handover = "FWD-SLAVE-HO-IN";

    // ---- Audio and display

    bool is_heard_by(const agreeing_party& phone) {
        bool is_heard = false;
        rig_.net.fate = [&](const memory_datagram& sent) {
            is_heard |= sent.to.port == phone.port && sent.from.port == phone.sends_to;
            return datagram_fate::arrives;
        };
        const auto word = [] { return ph_event_send{.data = packet("hello"), .payload_type = 8}; };
        anna_->send_from_channel(word());
        // After a handover, audio passes from radio to radio.
        for (const auto& each : rig_.forwarder.open) {
            const auto* other = alive_as<fake_forwarder::channel>(each->peer.get());
            if (each->active && other && str::view(other->name()) == handover)
                each->send_bound(word());
        }
        run_for(2);
        rig_.net.fate = {};
        return is_heard;
    }
    std::string display() const {
        std::string shown;
        const auto show = [&](const auto* e) {
            if (e && e->display)
                shown = byte_view(e->display).characters();
        };
        for (const event& e : anna_->events) {
            show(e.as<sig_event_setup>());
            show(e.as<sig_event_info>());
            show(e.as<sig_event_conn>());
            show(e.as<sig_event_disc>());
        }
        return shown;
    }
    void check() {
        for (const desk& each : desks_)
            if (each.call && str::contains(each.call->call.received_until_release(), "SIG_REL"))
                wrong("a call has ended", each.name);
        if (!active_)
            return;
        if (anna_->is_over())
            wrong("the handset's call has ended");
        if (!is_heard_by(*active_->call))
            wrong("isn't heard", active_->name);
        check_display(waiting_ ? *waiting_ : *active_);
    }
    // The display shows the other party's name, number or both, or stars if the number is withheld.
    // The number must be the one that Anna would dial.
    void check_display(const desk& party) const {
        const std::string shown = display(), separators = "\f\r\n!>";
        for (size_t at = 0, end; (at = shown.find_first_not_of(separators, at)) != shown.npos;
             at = end) {
            end = std::min(shown.find_first_of(separators, at), shown.size());
            const std::string line = shown.substr(at, end - at);
            if (party.is_secret() ? line != "************"
                                  : line != party.name && line != party.number)
                wrong("the display shows another party",
                      lib_string("not %s: %s", party.name, shown));
        }
    }

    // ---- Anna's actions

    desk* idle_desk() {
        std::vector<desk*> idle;
        for (desk& each : desks_)
            if (!each.call)
                idle.push_back(&each);
        return idle.empty() ? nullptr : idle[below(idle.size())];
    }
    void arrives_at(dect_device& radio) {
        radio_ = &radio;
        radio.send_from_air(sig_event_dect_req{.ipei = ipei});
        radio.send_from_air(sig_event_dect_location_update{.ref = radio.reference(ipei),
                                                           .dsp_cap = 4,
                                                           .no_of_lines = 5,
                                                           .char_per_line = 20,
                                                           .cntl_codes = 2,
                                                           .esc = 1});
        radio.send_from_air(
            sig_event_dect_location_complete{.ref = radio.reference(ipei), .char_coding = 1});
    }
    void begins() {
        desk& other = *idle_desk();
        if (one_in(5))
            return is_called_in_vain(other);
        if (one_in(2))
            return is_called_by(other);
        tell(lib_string("anna calls %s", other.name));
        anna_ = radio_->dial(ipei, other.number);
        if (!anna_)
            wrong("the handset can't call");
        active_ = &other;
        is_answered_by(other);
    }
    void rings_for_a_while() {
        const uint32_t seconds = pick({1, 1, 5, 40, 70});
        tell(lib_string("  it rings for %u s", seconds));
        rig_.wait(seconds * ticks_per_second);
    }
    void is_answered_by(desk& other) {
        other.call = &rig_.rings(*other.phone);
        rings_for_a_while();
        if (one_in(4)) {
            walks();
            rings_for_a_while();
        }
        rig_.pick_up(*other.call);
        rig_.wait(100);
    }
    void is_called_by(desk& other) {
        tell(lib_string("%s calls anna, who answers", other.name));
        calls_anna(other);
        rings(other);
    }
    void is_called_in_vain(desk& caller) {
        tell(lib_string("%s calls anna", caller.name));
        calls_anna(caller);
        const fake_call_ptr missed = radio_->ringing(ipei);
        if (!missed)
            wrong("the handset doesn't ring", caller.name);
        missed->alert();
        rings_for_a_while();
        if (one_in(2)) {
            tell("who declines, or is out of reach");
            missed->hang_up(pick({cause_user_busy, cause_handset_lost}));
            is_released(&caller);
        } else {
            tell("and gives up just as she answers");
            missed->answer();
            hangs_up(caller);
        }
        rig_.wait(5 * ticks_per_second);
        if (!missed->is_over())
            wrong("the handset isn't released", caller.name);
    }
    void calls_anna(desk& who) {
        const bool is_secret = one_in(3);
        if (is_secret)
            tell("and withholds the number");
        who.call = &rig_.dial(*who.phone, {.cgpn = party_number::from_text(is_secret ? "R" : ""),
                                           .cdpn = party_number::from_text("10"),
                                           .sending_complete = true});
        if (is_secret)
            who.secret.insert(&who);
    }
    void rings(desk& caller) {
        anna_ = radio_->ringing(ipei);
        if (!anna_)
            wrong("the handset doesn't ring", caller.name);
        anna_->alert();
        rings_for_a_while();
        if (one_in(4)) {
            tell("  anna walks to the other radio, where it rings again");
            arrives_at(radio_ == &kitchen_ ? lobby_ : kitchen_);
            rig_.wait(50);
            anna_ = radio_->ringing(ipei);
            if (!anna_)
                wrong("the handset doesn't ring after a move", caller.name);
            anna_->alert();
            rings_for_a_while();
        }
        anna_->answer();
        active_ = &caller;
        rig_.wait(200);
    }
    void press(const std::string& keys) {
        tell("anna presses " + keys);
        rig_.press(*anna_, keys);
        rig_.wait(300);
    }
    void retrieves() {
        press("R");
        active_ = std::exchange(held_, nullptr);
    }
    void answers_the_second_caller() {
        if (one_in(3) && !held_)
            return ends_the_first_call();
        one_in(5) ? lets_wait() : one_in(3) ? rejects() : changes_calls();
    }
    void ends_the_first_call() {
        if (one_in(2)) {
            ends_active();
        } else {
            tell(lib_string("%s hangs up on anna", active_->name));
            hangs_up(*std::exchange(active_, nullptr));
            rig_.wait(5 * ticks_per_second);
        }
        tell(lib_string("%s, who has waited, rings", waiting_->name));
        rings(*std::exchange(waiting_, nullptr));
    }
    void rejects() {
        press("R0");
        is_released(std::exchange(waiting_, nullptr));
    }
    void lets_wait() {
        tell("anna lets the caller wait for half a minute");
        rig_.wait(31 * ticks_per_second);
        is_released(std::exchange(waiting_, nullptr));
    }
    void changes_calls() { // switches to the waiting call, or else to the held one
        const bool keeps = one_in(2) && !(held_ && waiting_);
        desk* const next = waiting_ ? waiting_ : held_;
        if (held_ && waiting_)
            return rejects();
        (waiting_ ? waiting_ : held_) = nullptr;
        press(keeps ? "R2" : "R1");
        desk* const former = std::exchange(active_, next);
        keeps ? void(held_ = former) : is_released(former);
    }
    void leaves_while_it_rings(desk& party, desk& other) {
        other.call = &rig_.rings(*other.phone);
        rings_for_a_while();
        tell("anna hangs up");
        anna_->send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
        rig_.wait(has_sip_ ? 40 * ticks_per_second : pick({1, 40, 80}) * ticks_per_second);
        rig_.pick_up(*other.call);
        rig_.wait(100);
        are_joined(party, other);
    }
    void joins() {
        press("R4");
        desk &one = *std::exchange(active_, nullptr), &other = *std::exchange(held_, nullptr);
        are_joined(one, other);
    }
    void are_joined(desk& one, desk& other) {
        if (!anna_->is_over())
            wrong("the handset isn't released after a transfer");
        if (!dect_office::talk(*one.call, *other.call))
            wrong("don't hear each other", lib_string("%s and %s", one.name, other.name));
        hangs_up(one);
        is_released(&other);
    }
    void ends_active() {
        tell("anna hangs up");
        anna_->hang_up();
        is_released(std::exchange(active_, nullptr));
    }
    void walks() {
        dect_device& to = radio_ == &kitchen_ ? lobby_ : kitchen_;
        tell("anna walks to the other radio");
        to.send_from_air(sig_event_dect_req{.ipei = ipei});
        const fake_call_ptr now = to.dial(ipei, "", event_list(fty_event_tarvelonics_handover{}));
        if (!now)
            wrong("the radio doesn't take the handset");
        anna_->send_facility(fty_event_tarvelonics_handover_result{});
        rig_.wait(50);
        now->send_facility(fty_event_tarvelonics_handover_complete{});
        rig_.wait(50);
        anna_->send(sig_event_disc{});
        anna_->hang_up();
        anna_ = now;
        radio_ = &to;
        rig_.wait(250);
        if (one_in(2))
            arrives_at(to);
    }
    void acts() {
        desk* const other = idle_desk();
        switch (below(8)) {
        case 0:
        case 1:
            return walks();
        case 2:
            if (held_)
                return joins();
            tell(lib_string("%s calls anna and waits", other->name));
            calls_anna(*other);
            waiting_ = other;
            return rig_.wait(200);
        case 3:
            if (held_)
                return changes_calls();
            press(lib_string("R%s", other->number));
            if (one_in(4))
                return leaves_while_it_rings(*std::exchange(active_, nullptr), *other);
            held_ = std::exchange(active_, other);
            return is_answered_by(*other);
        case 4:
            if (other)
                is_sent_to(*other);
            return;
        case 5:
            return held_ ? changes_calls() : ends_active();
        case 6:
            tell(lib_string("%s hangs up on anna", active_->name));
            hangs_up(*std::exchange(active_, nullptr));
            return rig_.wait(30 * ticks_per_second);
        default:
            return;
        }
    }

    // ---- Actions of the others

    void hangs_up(desk& who) {
        who.secret.clear();
        rig_.hangs_up(*std::exchange(who.call, nullptr));
    }
    void is_released(desk* who) {
        who->secret.clear();
        rig_.is_over(*std::exchange(who->call, nullptr));
    }
    void is_sent_to(desk& other) {
        desk& sender = *std::exchange(active_, &other);
        tell(lib_string("%s sends anna to %s", sender.name, other.name));
        sender.call->call.send(sig_event_facility{facility_at(
            *sender.phone,
            fty_event_ct_initiate{.rerouting = party_number::from_text(other.number)})});
        rig_.wait(100);
        other.call = &rig_.rings(*other.phone);
        rings_for_a_while();
        rig_.pick_up(*other.call);
        other.secret = std::exchange(sender.secret, {});
        rig_.wait(200);
        agreeing_party& left = *std::exchange(sender.call, nullptr);
        if (!str::contains(left.call.received_until_release(), "SIG_REL"))
            rig_.hangs_up(left);
        else
            left.call.close();
    }

    // Dora is in another node of the number plan.
    app_line& adds_dora() {
        rig_.put_entry(
            "west",
            {{"h323", "west"}, {"e164", "6"}, {"node", "root"}, {"pbx", "<pseudo type='loc'/>"}});
        rig_.put_entry("dora", {{"node", "west"}});
        return rig_.add_phone("dora", "40");
    }

    const bool has_sip_ = one_in(2); // the DECT system uses SIP towards the PBX
    const bool has_codes_ = one_in(2);
    dect_office rig_{has_sip_ ? "/prot SIP" : "",
                     has_sip_ ? dect_office::stacks::sip : dect_office::stacks::h323,
                     has_codes_ ? "" : nullptr};
    dect_device &kitchen_ = rig_.kitchen, &lobby_ = rig_.add_radio(2);
    std::array<desk, 3> desks_{
        {{"bob", "20", &rig_.bob}, {"carl", "30", &rig_.carl}, {"dora", "640", &adds_dora()}}};
    dect_device* radio_ = &kitchen_;
    fake_call_ptr anna_; // the handset's call at its radio, which is the same for all parties
    desk *active_ = nullptr, *held_ = nullptr, *waiting_ = nullptr;
};

const plays<handset> known("handset", {.stories = 400, .steps = 40});

} // namespace

} // namespace tarv_os
