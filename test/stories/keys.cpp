// People whose phones have the function keys that the PBX sends to them: keys for colleagues,
// parking places, the night switch and call forwarding. Anna has two phones. Each lamp must show
// the state of what its key is for, and each key must work.
#include "common/pbx/admin/object_change.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/phone/phone_user_config.h"
#include "common/pbx/users/pbx_user.h"
#include "test/stories/colleagues.h"
#include "test/stories/display.h"
#include "test/stories/phone_on_stack.h"
#include "test/stories/story.h"

namespace tarv_os {

namespace {

struct key_user;

struct key_phone {
    key_user& user;
    std::string name;
    pbx_phone phone;
    std::string configured = {}; // the configuration that the PBX has sent
    std::vector<phone_key_function> keys = {};
    std::map<std::string, group_lamp> lamps = {}; // by the number that they watch
    uint16_t messages = 0;

    void configure(const std::string& sent) {
        configured = sent;
        phone_user_config config;
        config.merge_elements(sent);
        keys.clear();
        const std::map<std::string, group_lamp> before = std::exchange(lamps, {});
        for (uint16_t id = 1; id < 10; ++id)
            if (const phone_key_function* key = config.keys.find_key(id))
                keys.push_back(*key);
        for (const phone_key_function& key : keys) {
            const std::string& number = key.settings.e164.digits;
            if (before.contains(number))
                lamps[number] = before.at(number);
            else if (!number.empty() && !lamps.contains(number))
                lamps[number].call = phone.request(number, fty_event_dialog_info_subscribe{});
        }
        for (const auto& [number, lamp] : before)
            if (!lamps.contains(number))
                lamp.call->hang_up();
    }
};

struct key_user {
    const char *name, *number;
    std::string own_keys = {};
    key_user* forwards_to = nullptr;
    uint16_t messages = 0;
    std::list<key_phone> phones = {};
};

class keys : public story {
public:
    explicit keys(unsigned seed) : story(seed) {
        rig_.put_user("staff", "",
                      {"<user phone-config='true'/>", "<pseudo type='config'/>", common_keys_});
        rig_.put_user("lot", "60", in_team);
        std::vector<std::string> night = in_team;
        night.emplace_back("<pseudo type='bool'/>");
        rig_.put_user("night", "70", night);
        mailbox_ = rig_.add_phone("mail", "80");
        if (one_in(2))
            network_.emplace(rig_);
        for (key_user& each : people_)
            plugs_in(each, rig_.add_account(each.name, each.number, "config='staff'", in_team));
        plugs_in(people_[0],
                 {&rig_.phones(), rig_.stack().admit("anna", {.port = 9, .authenticated = true})});
        check();
        if (network_ && one_in(2))
            network_->becomes_slow(*this);
    }

    void step() override {
        key_user& who = one_of(people_);
        conversation* own = talk_of(who);
        if (one_in(25))
            gets_keys(who.name, who.own_keys, pick({"", with_partner, with_place}));
        else if (one_in(25))
            gets_keys("staff", common_keys_, pick({all_keys, few_keys}));
        else if (one_in(25))
            gets_messages(who);
        else if (own && own->called() == &who && !own->answered && one_in(2))
            answers(*own, one_of(own->phones));
        else if (own && one_in(3))
            hangs_up(*own);
        else if (key_phone& at = phone_of(who, own); !at.keys.empty())
            presses(at, own, one_of(at.keys));
        check();
    }

    void end() override {
        while (!talks_.empty())
            hangs_up(talks_.front());
        check();
    }

private:
    struct side {
        key_phone* at;
        fake_call_ptr call;
    };
    struct conversation {
        side caller;
        std::vector<side> phones = {}; // phones that ring, or the one that has answered
        std::string dialled = {};
        bool answered = false;
        std::string place = {}; // where the caller is parked

        key_user* called() const { // null if the caller is parked
            return phones.empty() ? nullptr : &phones.front().at->user;
        }
    };

    // Function keys, as they are stored.
    static constexpr const char* all_keys =
        "<phone><f id='1'><p e164='10'/></f><f id='2'><p e164='20'/></f>"
        "<f id='3'><p e164='30'/></f><f id='4'><park e164='60' pos='1'/></f>"
        "<f id='5'><park e164='60' pos='2'/></f><f id='6'><cond e164='70'/></f>"
        "<f id='7'><cf><state><u e164='30'/></state></cf></f></phone>";
    static constexpr const char* few_keys = "<phone><f id='2'><p e164='30'/></f></phone>";
    static constexpr const char* with_partner = "<phone><f id='2'><p e164='10'/></f></phone>";
    static constexpr const char* with_place =
        "<phone><f id='8'><park e164='60' pos='3'/></f></phone>";

    // ---- The record

    conversation* talk_where(auto is_wanted) {
        const auto found = std::ranges::find_if(talks_, is_wanted);
        return found == talks_.end() ? nullptr : &*found;
    }
    conversation* talk_of(const key_user& who) {
        return talk_where([&](const conversation& each) {
            return &each.caller.at->user == &who || each.called() == &who;
        });
    }
    conversation* parked_at(const std::string& place) {
        return talk_where([&](const conversation& each) { return each.place == place; });
    }
    key_phone& phone_of(key_user& who, const conversation* own) {
        return !own                            ? one_of(who.phones)
               : &own->caller.at->user == &who ? *own->caller.at
                                               : *one_of(own->phones).at;
    }
    key_user* user_at(std::string_view number) {
        const auto found = std::ranges::find(people_, number, &key_user::number);
        return found == people_.end() ? nullptr : &*found;
    }
    void end_record(const conversation& gone) {
        talks_.remove_if([&](const conversation& each) { return &each == &gone; });
    }

    // ---- Lamps

    void settle() { messages_arrive(network_); }

    void check() {
        run_for(1); // the switch shows its first state
        read_configurations();
        settle();
        for (key_user& user : people_)
            for (key_phone& phone : user.phones) {
                if (phone.configured != common_keys_ + user.own_keys)
                    wrong("a phone has other keys", phone.name + ": " + phone.configured);
                if (phone.messages != user.messages)
                    wrong("a phone shows other messages", phone.name);
                for (auto& [number, lamp] : phone.lamps)
                    lamp.read();
                for (const phone_key_function& key : phone.keys)
                    check_lamp(phone, key);
            }
    }
    void read_configurations() {
        settle();
        for (key_user& user : people_)
            for (key_phone& phone : user.phones) {
                const context_t reference = phone.phone.reference; // 0 for phones with a real stack
                for (const event& e :
                     reference ? rig_.stack().gatekeeper.events : phone.phone.on->events)
                    if (const auto* sent = e.as<ras_event_tarvelonics_data>();
                        sent && sent->cmd == 1 && sent->reference == reference)
                        phone.configure(sent->data.str());
                if (!reference)
                    phone.phone.on->events.clear();
            }
        rig_.stack().gatekeeper.events.clear();
    }
    void check_lamp(const key_phone& phone, const phone_key_function& key) {
        const std::string &number = key.settings.e164.digits, &place = key.settings.pos;
        if (number.empty())
            return;
        std::string shown;
        for (const auto& [id, call] : phone.lamps.at(number).on)
            if (place.empty() || place == std::to_string(call.park_position))
                shown += lib_string("%u>%s", call.call_type, call.parked_calling.number.digits());
        if (const std::string expected = state_of(number, place); shown != expected)
            wrong("a lamp is wrong", lib_string("%s, key for %s %s: '%s', not '%s'", phone.name,
                                                number, place, shown, expected));
    }
    // Returns the type of the call that a lamp should show, and the other party.
    std::string state_of(const std::string& number, const std::string& place) {
        if (number == "70")
            return lib_string("%u>", night_);
        const key_user* partner = user_at(number);
        const conversation* talk = partner ? talk_of(*partner) : parked_at(place);
        if (!talk)
            return "";
        const char* caller = talk->caller.at->user.number;
        if (!partner)
            return lib_string("0>%s", caller);
        if (talk->called() == partner)
            return lib_string("%u>%s", talk->answered ? 32 : 1, caller);
        return lib_string("32>%s", !talk->called()   ? "60"
                                   : !talk->answered ? talk->dialled.c_str()
                                                     : talk->called()->number);
    }

    // ---- Actions

    void gets_keys(const char* entry, std::string& stored, const char* keys) {
        tell(lib_string("the keys of %s become %s", entry, keys));
        stored = keys;
        object_modify(rig_.pbx(), nullptr,
                      {.object = rig_.user(entry).record().guid, .phone = stored});
    }
    // The phone asks the mailbox for waiting messages.
    void plugs_in(key_user& who, pbx_phone simulated) {
        struct {
            const char* name;
            pbx_phone phone;
        } plugged{who.name, simulated};
        if (network_ && who.phones.empty())
            network_->give_phone(plugged, pick({phone_kind::simulated, phone_kind::h323}));
        who.phones.push_back(
            {who, lib_string("%s's phone %u", who.name, who.phones.size() + 1), plugged.phone});

        const fake_call_ptr question = plugged.phone.request(
            "80", fty_event_mwi_interrogate{.served_user = sig_party::from_text(who.number)});
        settle();
        mailbox_.call()->send(
            sig_event_conn{.facilities = event_to_packet(facility_list(
                               fty_event_mwi_interrogate_result{{{.number = who.messages}}}))});
        settle();
        who.phones.back().messages =
            question->last<fty_event_mwi_interrogate_result>().messages.at(0).number;
        question->hang_up();
    }
    void gets_messages(key_user& who) {
        who.messages = static_cast<uint16_t>(below(4));
        tell(lib_string("%s has %u messages", who.name, who.messages));
        const fake_call_ptr notice =
            mailbox_.request(who.number, fty_event_mwi_activate{.number = who.messages});
        settle();
        for (key_phone& phone : who.phones)
            if (const fake_call_ptr in = phone.phone.call()) {
                phone.messages = in->last<fty_event_mwi_activate>().number;
                in->answer();
            }
        notice->hang_up();
    }

    void presses(key_phone& at, conversation* own, const phone_key_function& key) {
        const std::string &number = key.settings.e164.digits, &place = key.settings.pos;
        if (own && !(own->answered && own->called()))
            return;
        if (key.code == phone_key_code::park && own)
            parks(at, *own, place);
        else if (conversation* parked = parked_at(place); key.code == phone_key_code::park)
            return parked ? picks_up(at, *parked,
                                     {.retrieve_address = sig_party::from_text(number),
                                      .park_position = str::to_unsigned(place)})
                          : void();
        else if (key.code == phone_key_code::partner)
            presses_partner(at, own, *user_at(number));
        else if (key.code == phone_key_code::cond && !own)
            switches(at);
        else if (key.code == phone_key_code::cf && !own)
            forwards(at, key.cf_states[0].diversions[0].e164.digits);
    }
    // The key transfers the caller's party, picks up a call that rings there, or dials.
    void presses_partner(key_phone& at, conversation* own, key_user& partner) {
        key_user& reached = partner.forwards_to ? *partner.forwards_to : partner;
        conversation* there = talk_of(partner);
        if (!own && there && there->called() == &partner && !there->answered)
            return picks_up(at, *there,
                            {.call_id = at.lamps[partner.number].on.begin()->second.call_id,
                             .park_position = UINT32_MAX});
        if (there || talk_of(reached) || &partner == &at.user || &reached == &at.user)
            return;
        tell(lib_string("%s presses the key for %s", at.name, partner.name));
        if (!own)
            return rings({&at, at.phone.dial(partner.number)}, {&reached}, partner.number);
        const auto [call, party] = sides(at, *own);
        call->transfer_to(partner.number);
        end_record(*own);
        rings(party, {&reached}, partner.number);
        answers(talks_.back(), talks_.back().phones.front());
    }
    // Returns the call at this phone, and the other party.
    static std::pair<fake_call_ptr, side> sides(const key_phone& at, const conversation& own) {
        const side answered = own.phones.front();
        return own.caller.at == &at ? std::pair(own.caller.call, answered)
                                    : std::pair(answered.call, own.caller);
    }
    // All phones of one of these users must ring, and no others.
    void rings(const side& caller, std::initializer_list<key_user*> at,
               const std::string& dialled) {
        settle();
        conversation& made = talks_.emplace_back(caller);
        made.dialled = dialled;
        for (key_user& user : people_)
            for (key_phone& phone : user.phones)
                while (const fake_call_ptr call = phone.phone.call())
                    if (!call->is_over())
                        made.phones.push_back({&phone, call});
        key_user* const called = made.called();
        if (!called)
            wrong("no phone rings");
        if (!std::ranges::count(at, called) || made.phones.size() != called->phones.size())
            wrong("other phones ring", called->name);
        for (const side& each : made.phones)
            each.call->alert();
    }
    void answers(conversation& open, const side at) {
        const bool both_answer = one_in(3); // if the user has two phones, both at the same moment
        for (const side& each : open.phones)
            if (each.at == at.at || both_answer) {
                tell(lib_string("%s answers", each.at->name));
                each.call->answer();
            }
        settle();
        std::erase_if(open.phones, [](const side& each) { return each.call->is_over(); });
        if (open.phones.size() != 1 || (open.phones.front().at != at.at && !both_answer))
            wrong("another phone gets the call", at.at->name);
        open.answered = true;
    }
    void hangs_up(const conversation& open) {
        const side by =
            open.answered && open.called() && one_in(2) ? open.phones.front() : open.caller;
        if (!open.answered && one_in(3)) {
            tell(lib_string("%s answers, and at the same moment", open.phones.front().at->name));
            open.phones.front().call->answer();
        }
        tell(lib_string("%s hangs up", by.at->name));
        by.call->hang_up();
        settle();
        for (const side& each : open.phones)
            if (!each.call->is_over())
                wrong("isn't released", each.at->name);
        if (!open.caller.call->is_over())
            wrong("isn't released", open.caller.at->name);
        end_record(open);
    }
    void parks(key_phone& at, conversation& own, const std::string& place) {
        const auto [call, party] = sides(at, own);
        const bool is_taken = parked_at(place);
        tell(lib_string("%s parks %s at place %s", at.name, party.at->name, place));
        call->send_facility(fty_event_cp_park{.parked_to = sig_party::from_text("60"),
                                              .park_position = str::to_unsigned(place)});
        settle();
        if ((call->last<fty_event_cp_park_result>().error != 0) != is_taken)
            wrong("parking gives another result", at.name);
        if (!is_taken)
            own = {.caller = party, .answered = true, .place = place};
        rig_.play_tones();
    }
    // The PBX then calls all phones of the user. If a colleague picks up the same call at the same
    // moment, only one of the two gets it.
    void picks_up(key_phone& at, const conversation& waiting,
                  const fty_event_cp_pick_req& request) {
        key_user& other = one_of(people_);
        std::vector<key_phone*> pressed{&at};
        if (&other != &at.user && !talk_of(other))
            pressed.push_back(&other.phones.front());
        std::vector<fake_call_ptr> requests;
        for (const key_phone* each : pressed) {
            tell(lib_string("%s picks up %s", each->name, waiting.caller.at->name));
            requests.push_back(each->phone.request(each->user.number, request));
        }
        settle();
        for (const fake_call_ptr& each : requests)
            if (each)
                each->hang_up();
        const conversation former = waiting;
        end_record(waiting);
        rings(former.caller, {&at.user, &other}, "");
        for (const side& each : former.phones)
            if (!each.call->is_over())
                wrong("still rings", each.at->name);
        answers(talks_.back(), one_of(talks_.back().phones));
    }
    // The lamps follow within ten seconds.
    void switches(key_phone& at) {
        const std::string digits = pick({"0", "10", "11"});
        tell(lib_string("%s dials %s to switch", at.name, digits));
        const fake_call_ptr call = at.phone.dial("70" + digits);
        settle();
        rig_.play_tones();
        call->hang_up();
        const bool on = digits == "11" || (digits == "0" && night_ != manually_on);
        night_ = on ? manually_on : manually_off;
        run_for(10 * ticks_per_second);
    }
    void forwards(key_phone& at, const std::string& number) {
        key_user& to = *user_at(number);
        if (&to == &at.user)
            return;
        at.user.forwards_to = at.user.forwards_to ? nullptr : &to;
        tell(lib_string("%s %s forwarding", at.name, at.user.forwards_to ? "begins" : "ends"));
        const fake_call_ptr request = at.phone.request(
            at.user.number, at.user.forwards_to
                                ? event(fty_event_diversion_activate{
                                      .diverted_to = {party_number::from_text(number)}})
                                : event(fty_event_diversion_deactivate{}));
        settle();
        request->hang_up();
    }

    // States of the switch, as lamps receive them.
    static constexpr unsigned automatic = '!', manually_off = '#', manually_on = '$';

    client_rig rig_;
    std::optional<office_network> network_; // if some phones have a real H.323 stack
    pbx_phone mailbox_;
    std::array<key_user, 3> people_{{{"anna", "10"}, {"bob", "20"}, {"carol", "30"}}};
    std::list<conversation> talks_;
    std::string common_keys_ = all_keys;
    unsigned night_ = automatic;
};

const plays<keys> known("keys", {.stories = 200, .steps = 60});

} // namespace

} // namespace tarv_os
