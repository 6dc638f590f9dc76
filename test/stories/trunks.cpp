// Two offices, each with a PBX and with SIP and H.323 phones, on real stacks with real audio. They
// are joined by a relay, at which each PBX has a SIP or H.323 trunk, or by a line of one PBX that
// is registered at the other, or else as head office and branch over H.323 alone.
#include "common/media/media_channel.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/pbx/routing/forwarding.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_table.h"
#include "test/stories/people_with_phones.h"
#include "test/stories/phone_codecs.h"
#include "test/stories/slow_network.h"
#include "test/unit/rig/device_certificate.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/living_objects.h"
#include "test/unit/rig/pbx_admin_client.h"
#include "test/unit/rig/relay_rig.h"

namespace tarv_os {

namespace {

// A device at the address 192.0.2.NUMBER, with stacks for H.323 and SIP over UDP and TCP. A PBX at
// which another PBX registers over SIP needs /prefer-pai.
class office_device {
public:
    office_device(memory_network& net, int number) : number_(number) {
        net.add_host(name("IP").c_str(), addr());
        start("sip", name("SIP"), lib_string("0 %s - - - 1000000 /prefer-pai", name("IP")));
        start("sip", name("TSIP"), lib_string("0 %s - - - 1000000 TCP /prefer-pai", name("IP")));
        start("h323", name("H323-"), lib_string("0 %s - - - - -", name("IP")));
    }
    ip_addr addr() const { return ip_addr::v4(192, 0, 2, static_cast<uint8_t>(number_)); }
    std::string name(const char* kind) const { return lib_string("%s%u", kind, number_); }
    voip_provider& stack(const char* kind) const {
        return provider_in(*modman::find(name(kind).c_str()));
    }

private:
    void start(const char* kind, const std::string& name, const std::string& rest) {
        modules_.push_back(start_module<module_entity>(kind, name, rest));
    }

    const int number_;
    std::vector<std::unique_ptr<module_entity>> modules_;
};

// All devices share the media module of this process. Each channel uses the network of its own
// device.
media_channel* make_in_its_office(media_user& user, const rtp_channel_config& config,
                                  const media_services& of_all) {
    media_services services = of_all;
    const module_entity* stack = user.media_owner().owner();
    services.ipv4 = modman::find_interface<socket_provider>(
        lib_string("IP%c", std::string_view(stack->instance_name()).back()).c_str());
    return make_rtp_channel(user, config, services);
}

class trunks : public people_with_phones {
public:
    explicit trunks(unsigned seed)
        : people_with_phones(seed, make_people()), codecs_(seed), habits_(seed + 2) {
        surroundings_.kernel.random_step = surroundings_.kernel.unique_id_step = 1;
        surroundings_.kernel.srtp_mips = 1000;
        rtp_channels = make_in_its_office;
        network_.watch_streams = [this](memory_datagram& sent) { pass(sent); };
        network_.fate = [this](memory_datagram& sent) {
            pass(sent);
            return datagram_fate::arrives;
        };
        // The habits of the whole story. gives_phone() draws those of each person.
        has_trunks_ = !one_in(4);
        has_music_ = !one_in(4);
        dials_slowly_ = one_in(3);
        if (dials_slowly_)
            tell("all dial digit by digit");
        if (!has_music_)
            tell("there is no music on hold");
        if (has_trunks_)
            one_in(3) ? joins_by_own_line() : joins_by_relay();
        else
            joins_as_branch();
        const bool are_alike = one_in(4);
        if (has_pin_) {
            tell("the conference asks for a PIN");
            people_.push_back({.name = "voice", .number = "600", .plays_music = true});
        }
        for (phone_user& each : people_) {
            if (are_alike)
                reseed(seed); // for the same choices
            gives_phone(each);
        }
        waits(30 * ticks_per_second);
        for (phone_user& each : people_)
            if (each.is_person())
                watches_others(each);
        waits(30 * ticks_per_second);
        alive_before_ = living_objects(surroundings_.kernel);
        is_slow_ = one_in(2);
        if (is_slow_)
            makes_slow(network_, *this,
                       {north_.addr(), south_.addr(), between_.addr(), north_phones_.addr(),
                        south_phones_.addr(), secret_phone_.addr()});
    }
    ~trunks() override {
        people_.clear();
        relay_.reset();
        south_pbx_.reset();
        north_pbx_.reset();
        rtp_channels = make_rtp_channel;
    }

    void step() override {
        if (gives_up_waiting())
            return;
        if (one_in(12))
            time_passes();
        else if (!talks_.empty() && one_in(8))
            both_act(one_of(talks_));
        else if (one_in(6))
            client_holds(somebody());
        else if (one_in(8))
            client_parks(somebody());
        else if (one_in(20))
            forwards(somebody(), one_of(people_));
        else if (one_in(12))
            misdials(somebody());
        else if (has_trunks_ && one_in(12))
            calls_team(somebody());
        else if (relay_ && habits_.one_in(80))
            relay_restarts();
        else if (habits_.one_in(12))
            visits_conference(somebody());
        else if (one_in(8))
            client_picks_up(somebody());
        else
            acts(somebody());
        check();
        for (const auto& [who, lamp] : lamps_)
            check_parties(*who, *lamp);
    }
    void end() override {
        while (!forwards_.empty())
            forwards(*forwards_.begin()->first, *forwards_.begin()->first);
        everybody_calls_again();
        waits(600 * ticks_per_second);
        if (relay_) {
            relay_->recorded();
            relay_->logged();
        }
        std::string alive = living_objects(surroundings_.kernel);
        for (int looks = 0; looks < 10 && alive != alive_before_; ++looks) {
            waits(5 * ticks_per_second); // a phone may just be registering again
            alive = living_objects(surroundings_.kernel);
        }
        if (alive != alive_before_)
            wrong("objects are left", alive_before_ + " => " + alive);
    }

private:
    // Between the PBXs and H.323 phones of another maker, each message names another maker than
    // ours. So both sides ignore what only devices of one maker understand.
    void pass(memory_datagram& sent) const {
        constexpr std::string_view ours("\xfe\0\x27\x0f", 4), other("\xb5\0\x12\x34", 4);
        read(sent);
        if (sent.from.addr != other_phones_.addr() && sent.to.addr != other_phones_.addr())
            return;
        std::string text = sent.data.str();
        for (size_t at = 0; (at = text.find(ours, at)) != text.npos;)
            text.replace(at, ours.size(), other);
        sent.data = packet(text);
    }
    // No SIP message to another phone, or on a line between the offices, may name the person whose
    // number is always withheld. H.323 phones and lines receive such a number with its restriction.
    void read(const memory_datagram& sent) const {
        const std::string text = sent.data.str();
        if (!str::contains(text, "SIP/2.0"))
            return;
        if (is_shown_)
            tell(lib_string("%a > %a %s", sent.from.addr, sent.to.addr, text));
        const bool is_to_others =
            sent.to.addr != secret_phone_.addr() && sent.from.addr != secret_phone_.addr();
        if (is_to_others && (str::contains(text, "zzxaver") || str::contains(text, "7391739")))
            wrong("a phone or line receives a withheld number or name", text);
    }
    static std::vector<phone_user> make_people() {
        std::vector<phone_user> people;
        people.push_back({"anna", "10"});
        people.push_back({"bob", "20"});
        people.push_back({.name = "zzxaver", .number = "7391739", .is_secret = true});
        people.push_back(
            {.name = "_MOH_", .number = "", .password = "master", .plays_music = true});
        people.push_back({"carol", "30"});
        people.push_back({"dora", "40"});
        people.push_back(
            {.name = "_MOH_", .number = "", .password = "master", .plays_music = true});
        people.push_back({.name = "mcu", .number = "512", .password = "own", .is_room = true});
        return people;
    }
    // After a client program has put the call on hold, the phone may still receive the audio of a
    // conference or, if there is no music on hold, of an H.323 phone.
    bool may_hear_on_hold(const a_talk::side& side, const a_talk::side& other,
                          const std::string& audio) const override {
        return people_with_phones::may_hear_on_hold(side, other, audio) ||
               (held_by_clients_.contains(side.call) && (other.who->is_room || !has_music_));
    }
    void waits(uint32_t ticks) override {
        for (; ticks; --ticks) {
            run_for(1);
            for (phone_user& each : people_) {
                while (each.plays_music && each.phone && each.phone->offers())
                    has_music_ || is_announcer(each) ? each.phone->pick_up(each.phone->ring())
                                                     : each.phone->refuse();
                if (is_announcer(each) && each.phone)
                    announces(*each.phone);
            }
        }
    }

    // ---- The conference

    // The source of announcements has a number, unlike the sources of music on hold.
    static bool is_announcer(const phone_user& who) { return who.plays_music && *who.number; }
    // Each announcement takes 8 s. The source reports its end, and all keys that the caller
    // presses.
    void announces(desk_phone& source) {
        const auto reports = [](conversation& call, const std::string& what) {
            call.handle.send(sig_event_user_info{ie_from_text(what.c_str(), 3, 256)});
            serial_queue_run();
        };
        const uint32_t now = the_kernel().ticks();
        for (conversation* call : source.open_calls()) {
            for (const event& each : std::exchange(call->events, {}))
                if (each.is<sig_event_user_info>())
                    announced_until_[call] = now + 8 * ticks_per_second;
            if (const auto until = announced_until_.find(call);
                until != announced_until_.end() && until->second == now)
                reports(*call, "EOF");
            for (const char key : std::exchange(call->keys, {}))
                reports(*call, std::string("DTMF ") + key);
        }
    }
    void enters_pin(phone_user& caller, conversation& out, const phone_user& called) override {
        if (called.is_room && has_pin_)
            types(caller, out, "4711");
    }
    // Types the keys while an announcement is playing, or after its end.
    void types(phone_user& caller, conversation& out, std::string_view keys) {
        waits(pick({150, 520}));
        if (received_audio()[&out] != std::string(1, music))
            wrong("doesn't hear an announcement", caller.name);
        tell(lib_string("%s types %s", caller.name, keys));
        for (const char key : keys) {
            caller.phone->press(out, key);
            waits(20);
        }
    }
    // Calls the number that all rooms share, and enters that of the room and its PIN.
    void visits_conference(phone_user& who) {
        if (!has_pin_ || !talks_.of(who).empty())
            return;
        phone_user& room = people_[7];
        std::string number = number_at(who, room);
        number.resize(number.size() - 2); // without that of the room
        const bool knows_pin = !one_in(3);
        tell(lib_string("%s calls the conference", who.name));
        conversation& out = dials_any_number(who, number);
        if (dials_slowly_)
            waits(200);
        types(who, out, "12");
        types(who, out, knows_pin ? "4711" : "1234");
        if (knows_pin) {
            talks_.push_back({{&who, &out}, {&room, &rings_at(room)}});
            return answers(talks_.back());
        }
        waits(500);
        if (!out.over || room.phone->offers())
            wrong("a caller with a wrong PIN isn't sent away", who.name);
    }

    // ---- Numbers

    bool is_north(const phone_user& who) const { return &who < &people_[4]; }
    std::string number_at(const phone_user& who, const phone_user& other) const override {
        const char* prefix = "";
        if (has_trunks_ && is_north(who) != is_north(other))
            prefix = "0";
        else if (!has_trunks_ && is_in_node(who) != is_in_node(other))
            prefix = is_in_node(who) ? "0" : "7";
        return prefix + std::string(other.number);
    }
    // Through the trunks, a call may go to the other office and back.
    bool leads_to(std::string_view number, const phone_user& who,
                  const phone_user& other) const override {
        while (has_trunks_ && number.starts_with("00"))
            number.remove_prefix(2);
        return people_with_phones::leads_to(number, who, other);
    }
    // The conference itself has the number 5.
    bool is_group(std::string_view number) const override {
        return number.ends_with("80") || number.ends_with("5");
    }
    phone_user& reached(phone_user& other) override {
        const auto forwarded = forwards_.find(&other);
        return forwarded == forwards_.end() ? other : *forwarded->second;
    }
    // In a head office with a branch, a node of the number plan has people at both.
    static bool is_in_node(const phone_user& who) {
        return std::string_view(who.name) == "bob" || std::string_view(who.name) == "dora";
    }

    std::string announcer(const char* place = "") const {
        return lib_string("cn='Voice' h323='voice' e164='600'%s>", place);
    }
    void give_users(const started_pbx& to, std::initializer_list<std::string> users) {
        pbx_admin_client admin(to);
        admin.command("<add><admin pwd='master'/></add>");
        for (const std::string& each : users)
            admin.command("<add><user " + each +
                          "<grp name='t' mode='active'/><allow name='t' "
                          "grp='true' dialog='true' ids='true'/></user></add>");
    }
    std::string conference(const char* place = "") const {
        const char *url = has_pin_ ? " announcement-url='http://a.example/$type'" : "",
                   *source = has_pin_ ? "<ext-announce e164='600'/>" : "",
                   *pin = has_pin_ ? " pin='4711'" : "";
        return lib_string("cn='Rooms' h323='rooms' e164='5' pwd='own'%s><device hw='mcu'/><pseudo "
                          "type='conference' room-number-length='2'%s>%s<mcu-device hw='mcu' "
                          "media='a' number-of-channels='9' numbers='70'/><static-room "
                          "room-number='12' media='a'%s/></pseudo>",
                          place, url, source, pin);
    }
    void open_interfaces() {
        for (const auto& [pbx, device] :
             {std::pair(&*north_pbx_, &north_), {&*south_pbx_, &south_}})
            for (const char* stack : {"SIP", "TSIP"})
                pbx->pbx().interfaces().add(device->stack(stack));
        waits(10 * ticks_per_second);
    }
    // Each office has a trunk. `registration` is that of the northern one at the southern PBX.
    void open_offices(const std::string& registration = {}) {
        north_pbx_.emplace("PBX0", "/mode master /gk-id pbx.example", "", north_.name("H323-"));
        south_pbx_.emplace("PBX1", "/mode master /gk-id pbx.example", "", south_.name("H323-"));
        open_interfaces();
        const std::string trunk = "cn='Line' h323='line' e164='0'><pseudo type='trunk'/>",
                          zzxaver = "cn='zzxaver' h323='zzxaver' e164='7391739'>";
        give_users(*south_pbx_,
                   {"cn='Carol' h323='carol' e164='30'>", "cn='Dora' h323='dora' e164='40'>", trunk,
                    conference(), announcer()});
        give_users(*north_pbx_,
                   {"cn='Anna' h323='anna' e164='10'>", "cn='Bob' h323='bob' e164='20'>", zzxaver,
                    trunk + registration,
                    "cn='Team' h323='team' e164='80'><fork e164='10'/><fork e164='20'/>"
                    "<fork e164='030'/>"});
    }
    void joins_by_own_line() {
        const char* protocol = pick({"SIP", "TSIP", "H323-"});
        tell(lib_string("a line of the northern PBX joins the offices by %s", protocol));
        open_offices(lib_string(
            "<device hw='line'><reg voip='%s' prim='192.0.2.2' gk-id='pbx.example'/></device>",
            north_.name(protocol)));
        // The new line registers again when the directory has stored it. Over H.323, its first
        // registration then remains for some minutes.
        waits(200 * ticks_per_second);
    }
    void joins_by_relay() {
        const auto some_line = [this] {
            return pick({"SIP", "TSIP", "H323"}) +
                   habits_.pick<std::string>({"", " /coder G711A,20", " /coder G711A,20,e"});
        };
        const std::string at_north = some_line(), at_south = some_line();
        tell(lib_string("a relay joins the offices by %s and %s", at_north, at_south));
        open_offices();
        const auto gateway = [](const char* name, const std::string& protocol,
                                const office_device& at) {
            return lib_string(
                "gateway %s - /prot %s /type gk-gw /addr %a /gk-id pbx.example /alias :line "
                "/from-uri-option 2",
                name, protocol, at.addr());
        };
        relay_lines_ = {"relay_voip V1 TSIP3",
                        "relay_voip V2 H323-3",
                        gateway("NORTH", at_north, north_),
                        gateway("SOUTH", at_south, south_),
                        "route RT0 /from NORTH /to SOUTH ->,,,,SOUTH,i",
                        "route RT1 /from SOUTH /to NORTH ->,,,,NORTH,i"};
        relay_.emplace(relay_lines_, started_relay::start{.voip = "SIP3"});
    }
    // The relay has no power for a minute, so all calls over it end.
    void relay_restarts() {
        const bool all_wait = one_in(2);
        tell(lib_string("the relay restarts; all %s", all_wait ? "wait" : "hang up"));
        network_.unplug(between_.addr());
        relay_.reset();
        if (!all_wait)
            for (const a_talk& each : talks_)
                for (const a_talk::side& side : {each.caller, each.called})
                    side.who->phone->hang_up(*side.call);
        waits(60 * ticks_per_second);
        network_.plug_in(between_.addr());
        relay_.emplace(relay_lines_, started_relay::start{.voip = "SIP3"});
        waits(300 * ticks_per_second);
        outage_ends(
            [&](const a_talk& each) { // two people at one office may talk over the relay, too
                return each.loops || is_north(*each.caller.who) != is_north(*each.called.who) ||
                       (each.caller.call->over && each.called.call->over);
            },
            [](const phone_user&) { return false; });
    }
    void joins_as_branch() {
        tell("a head office and its branch");
        // The directories of both PBXs share the variables of this process, so the master's has
        // another name.
        north_pbx_.emplace("PBX0-m", "/mode master /gk-id pbx.example /loc north", "IP1",
                           north_.name("H323-"));
        give_users(*north_pbx_,
                   {"cn='South' h323='south' loc='north'><pseudo type='loc'/>",
                    "cn='Branch' h323='branch' e164='7' node='root' loc='north'>"
                    "<pseudo type='loc' esc='0'/>",
                    "cn='Anna' h323='anna' e164='10' node='root' loc='north'>",
                    "cn='Bob' h323='bob' e164='20' node='branch' loc='north'>",
                    "cn='zzxaver' h323='zzxaver' e164='7391739' node='root' "
                    "loc='north'>",
                    "cn='Carol' h323='carol' e164='30' node='root' loc='south'>",
                    "cn='Dora' h323='dora' e164='40' node='branch' loc='south'>",
                    conference(" node='root' loc='south'"), announcer(" node='root' loc='south'")});
        south_pbx_.emplace("PBX0",
                           "/mode slave /gk-id pbx.example /loc south /slave 192.0.2.1 /rep-slave "
                           "on /rep-slave-id m",
                           "IP2", south_.name("H323-"));
        give_users(*south_pbx_, {});
        open_interfaces();
    }
    void gives_phone(phone_user& who) {
        who.has_sip = one_in(2) && !is_announcer(who);
        const h323_phone_kind& kind =
            who.has_sip || is_announcer(who) ? h323_phone_kinds[0] : one_of(h323_phone_kinds);
        who.holds_by_notice = one_in(3);
        who.names_media_first = habits_.one_in(4);
        who.is_of_other_maker =
            !who.has_sip && who.is_person() && !who.is_secret && habits_.one_in(2);
        tell(lib_string("%s has %s%s%s%s", who.name,
                        who.has_sip ? "SIP" : lib_string("H.323 with %s", kind.name),
                        who.is_of_other_maker ? ", of another maker" : "",
                        who.names_media_first ? ", names its media before it rings" : "",
                        who.holds_by_notice ? ", and holds by notice" : ""));
        const office_device& pbx = is_north(who) ? north_ : south_;
        const office_device& phones = who.is_secret           ? secret_phone_
                                      : who.is_of_other_maker ? other_phones_
                                      : is_north(who)         ? north_phones_
                                                              : south_phones_;
        voip_provider& stack = phones.stack(who.has_sip ? "SIP" : "H323-");
        who.phone.reset(
            new desk_phone(stack,
                           {.addr = pbx.addr(),
                            .voip_type = voip_type::reg_endpoint,
                            .gk_id = "pbx.example",
                            .alias = h323_aliases(who.name),
                            .key = *who.password ? stack.protect_password(who.password) : octets(),
                            .options = voip_option::send_facilities},
                           srtp_keying::no_srtp, kind.call_options));
        const bool has_efc = &kind == &h323_phone_kinds[0];
        who.phone->codecs = has_efc && !who.plays_music ? codecs_.next() : phone_codecs::all;
    }
    pbx_user& user_of(const phone_user& who) const {
        const started_pbx& pbx = is_north(who) ? *north_pbx_ : *south_pbx_;
        return *pbx.pbx().users().find_user_by_h323(who.name);
    }
    pbx_connector_api& leg_of(const phone_user& who) const {
        return *user_of(who).calls().legs().back();
    }
    void client_holds(phone_user& who) { // only if the person has a single call
        const std::vector<a_talk*> talks = talks_.of(who);
        if (talks.size() != 1 || !talks[0]->answered || talks[0]->is_held() ||
            (has_trunks_ && talks[0]->peer_of(who).who->is_room)) // the room would hear the music
            return;
        tell(lib_string("the client of %s holds %s", who.name, talks[0]->peer_of(who).who->name));
        talks[0]->of(who).holds = true;
        held_by_clients_[talks[0]->of(who).call] = leg_of(who).id();
        leg_of(who).hold_request();
        waits(100);
    }
    void retrieves(phone_user& who, a_talk& held) override {
        const auto by_client = held_by_clients_.extract(held.of(who).call);
        if (!by_client)
            return people_with_phones::retrieves(who, held);
        tell(lib_string("the client of %s retrieves %s", who.name, held.peer_of(who).who->name));
        held.of(who).holds = false;
        const started_pbx& pbx = is_north(who) ? *north_pbx_ : *south_pbx_;
        pbx.pbx().legs().find(by_client.mapped())->retrieve_request();
        waits(100);
    }
    // Dials a number that may be that of a group or the conference, or a wrong one.
    conversation& dials_any_number(phone_user& who, const std::string& number) {
        conversation& out = dials(who, number, who.is_secret ? "R" : "");
        lamps_show_any_number_ = true;
        if (who.is_secret)
            secret_.insert(&out);
        return out;
    }
    // Calls a group of Anna, Bob and, over the line, Carol.
    void calls_team(phone_user& who) {
        const std::array members{&people_[0], &people_[1], &people_[4]};
        if (!talks_.of(who).empty() || std::ranges::any_of(members, [&](phone_user* each) {
                return each == &who || !talks_.of(*each).empty() || forwards_.contains(each);
            }))
            return;
        tell(lib_string("%s calls the team", who.name));
        conversation& out = dials_any_number(who, is_north(who) ? "80" : "080");
        std::map<phone_user*, conversation*> ringing;
        for (phone_user* each : members)
            ringing[each] = &rings_at(*each);
        waits(pick({10, 500, 3000}));
        phone_user& first = *one_of(members);
        talks_.push_back({{&who, &out}, {&first, ringing[&first]}});
        answers(talks_.back());
        for (const auto& [member, call] : ringing)
            if (call->over == (member == &first))
                wrong("the wrong phone of a team rings", member->name);
    }
    // Dials a number that nobody has, or only the beginning of one.
    void misdials(phone_user& who) {
        if (!talks_.of(who).empty())
            return;
        const char* number = pick({"99", "099", "0", "5", "05", "519", "0519", "1", "01", "7"});
        const uint32_t seconds = pick({0, 2, 60});
        tell(lib_string("%s dials %s, and listens for %u s", who.name, number, seconds));
        conversation& out = dials_any_number(who, number);
        waits(seconds * ticks_per_second);
        if (seconds == 60 && !dials_slowly_ && !out.over)
            wrong("a call to nobody doesn't end", who.name);
        if (!out.over)
            who.phone->hang_up(out);
        waits(100);
        for (phone_user& each : people_)
            if (!out.over || each.phone->offers())
                wrong("a wrong number leaves a call", each.name);
    }
    // `who` forwards all calls to `to`, or ends the forwarding if both are the same person.
    void forwards(phone_user& who, phone_user& to) {
        const auto takes_part = [&](const auto& each) {
            return each.first == &to || each.second == &who;
        };
        if (&who != &to && (who.is_secret || !to.is_dialled() || to.is_room ||
                            std::ranges::any_of(forwards_, takes_part)))
            return;
        tell(lib_string("%s forwards to %s", who.name, to.name));
        forwards_.erase(&who);
        clear_forward(user_of(who), diversion_kind::cfu);
        waits(10);
        if (&who == &to)
            return;
        forwards_[&who] = &to;
        set_forward(user_of(who), diversion_kind::cfu, sig_party::from_text(number_at(who, to)));
        waits(10);
    }
    void client_picks_up(phone_user& who) {
        for (a_talk& each : talks_) {
            phone_user& from = *each.called.who;
            if (each.answered || !talks_.of(who).empty() || who.is_secret || !from.is_person() ||
                is_north(who) != is_north(from))
                continue;
            const a_talk former = talks_.take(each);
            tell(lib_string("the client of %s picks up %s from %s", who.name,
                            former.caller.who->name, from.name));
            if (!pick_up(user_of(who), {.at = sig_party::from_text(number_at(who, from))}))
                wrong("the call isn't picked up", who.name);
            talks_.push_back({former.caller, {&who, &rings_at(who)}});
            if (const auto sender = senders_.find(former.caller.call);
                sender != senders_.end() && sender->second.who == &who &&
                secret_.contains(sender->second.call)) // still withholds the number
                secret_.insert(talks_.back().called.call);
            waits(50);
            return answers(talks_.back());
        }
    }
    // Each phone has lamps for the calls of the others at its PBX.
    void watches_others(phone_user& who) {
        if (who.is_of_other_maker)
            return;
        for (const phone_user& other : people_)
            if (&other != &who && other.is_person() && other.is_dialled() &&
                is_north(who) == is_north(other))
                lamps_.emplace_back(&who, &who.phone->watch(number_at(who, other).c_str()));
    }
    void client_parks(phone_user& who) { // only if the person has a single call
        phone_user& taker = somebody();
        const std::vector<a_talk*> talks = talks_.of(who);
        if (talks.size() != 1 || !talks[0]->answered || !talks[0]->peer_of(who).who->is_person() ||
            is_north(who) != is_north(taker) || taker.is_secret ||
            (&taker != &who && !talks_.of(taker).empty()))
            return;
        a_talk former = talks_.take(*talks[0]);
        tell(lib_string("the client of %s parks %s at %s, who takes the call", who.name,
                        former.peer_of(who).who->name, taker.name));
        park(leg_of(who), user_of(taker));
        waits(pick({1, 50, 500}));
        pick_up(user_of(taker), {});
        talks_.push_back({former.peer_of(who), {&taker, &rings_at(taker)}});
        if (&taker == &who && secret_.contains(former.of(who).call)) // still withholds the number
            secret_.insert(talks_.back().called.call);
        waits(50);
        if (!former.of(who).call->over)
            wrong("who parked the other isn't released", who.name);
        answers(talks_.back());
    }

    phone_codecs codecs_;
    chance habits_; // draws the habits of phones, on which no other choice depends
    pbx_surroundings surroundings_;
    memory_network network_;
    office_device north_{network_, 1}, south_{network_, 2}, between_{network_, 3},
        north_phones_{network_, 4}, south_phones_{network_, 5}, secret_phone_{network_, 6},
        other_phones_{network_, 7};
    const bool is_shown_ = getenv("WIRE");
    bool has_trunks_ = true;                 // otherwise head office and branch
    bool has_music_ = true;                  // otherwise the sources of music are busy
    const bool has_pin_ = habits_.one_in(2); // the conference announces that it needs a PIN
    std::map<conversation*, uint32_t> announced_until_; // when each caller's announcement ends
    const std::unique_ptr<module_entity> media_ =
        start_module<module_entity>("media", "MEDIA", "0 IP1 - - - -");
    std::optional<started_pbx> north_pbx_, south_pbx_;
    std::vector<std::string> relay_lines_;
    std::optional<started_relay> relay_;
    std::map<phone_user*, phone_user*> forwards_;
    std::vector<std::pair<phone_user*, conversation*>> lamps_;
    std::map<conversation*, uint32_t> held_by_clients_; // ids of the held legs in the PBX
    std::string alive_before_;
};

const plays<trunks> known("trunks", {.stories = 200, .steps = 50});

} // namespace

} // namespace tarv_os
