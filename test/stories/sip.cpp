// SIP phones with streams of all kinds, at a PBX. They hold, change ports, refresh sessions, send
// offerless re-INVITEs and answer late. In some stories messages are lost, in others the users also
// steer their calls with client programs and applications. Each phone in a call must send to the
// port where the other one listens.
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "test/stories/call_programs.h"
#include "test/stories/phone_codecs.h"
#include "test/stories/sip_phone.h"
#include "test/stories/slow_network.h"
#include "test/stories/talks.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/pbx_rig.h"

namespace tarv_os {

namespace {

struct sip_user {
    const char *name, *number;
    std::unique_ptr<sip_phone> phone = {};
    std::unique_ptr<call_programs> programs = {};
    bool obeys_talk = false; // a program can answer and retrieve calls on this phone
};

class sip : public story {
public:
    using a_talk = talk<sip_user, sip_phone::call*>;

    explicit sip(unsigned seed) : story(seed), habits_(seed + 1), codecs_(seed) {
        rig_.kernel.unique_id_step = rig_.kernel.random_step = 1;
        box_.pbx().interfaces().add(provider_in(*module_));
        box_.pbx().interfaces().add(provider_in(*tcp_module_));
        box_.pbx().secrets().create("master");
        modman::cmd_cmdline("PBX0 pbx_client CLIENT PBX0-DIR PBX0-DIR ");
        follow(2 * ticks_per_second);
        for (sip_user& each : people_) {
            std::vector<std::string> elements = in_team;
            const auto password = box_.pbx().secrets().encipher(password_of(each.name));
            elements.push_back(lib_string("<user pwd='%s'/>", hex_of_bytes(*password)));
            box_.put_user(each.name, each.number, elements);
            give_phone(each);
            if (has_programs_)
                each.programs = std::make_unique<call_programs>(box_, each.name);
        }
        if (has_programs_)
            add_music();
        follow(2 * ticks_per_second);
        if (!has_programs_ && one_in(3))
            loses_messages();
        if (habits_.one_in(2))
            makes_slow(rig_.net, habits_, {rig_.b.addr, ip_addr::v4(192, 0, 2, 60)});
    }

    void step() override {
        for (a_talk& each : talks_)
            if (each.rings_too_long())
                return hangs_up(*each.caller.who, each);
        acts(one_of(people_));
        follow(pick({0, 5, 20, 100, 400}));
        if (all_are_settled())
            check();
    }

    void end() override {
        rig_.net.fate = {};
        check();
        for (a_talk& each : talks_)
            for (a_talk::side* at : {&each.caller, &each.called})
                if (at->holds) {
                    settle();
                    retrieves(*at->who, each);
                    check();
                }
        while (!talks_.empty())
            hangs_up(*talks_.front().caller.who, talks_.front());
        follow(40 * ticks_per_second);
        if (box_.pbx().legs().count())
            wrong("legs are left");
        for (sip_user& each : people_)
            if (each.programs && !each.programs->show_no_call())
                wrong("a program still shows a call", each.name);
        for (size_t caller = 0; caller < people_.size(); ++caller) {
            calls(people_[caller], people_[(caller + 1) % people_.size()]);
            answers(talks_.front());
            settle();
            check();
            hangs_up(people_[caller], talks_.front());
        }
    }

private:
    static std::string password_of(const std::string& user) { return "secret-" + user; }
    void give_phone(sip_user& who) {
        const sdp_stream audio{"audio", "RTP/AVP", 1}, text{"text", "RTP/AVP 98", 1},
            video{"video", "RTP/AVP 99", 1}, no_video{"video", "RTP/AVP 31", 0};
        std::vector<sdp_stream> streams = pick(
            {std::vector{audio}, {text, audio}, {audio, video}, {audio, no_video}, {video, audio}});
        if (const char* sounds = one_of(sounds_); *sounds) {
            const auto plain = std::ranges::find_if(streams, &sdp_stream::is_audio);
            const auto secure = streams.insert(plain, {"audio", "RTP/SAVP", 1});
            if (strcmp(sounds, "SRTP") == 0)
                streams.erase(secure + 1);
            else if (one_in(2))
                std::swap(secure[0], secure[1]);
        }
        if (video_)
            streams = {{"audio", "RTP/SAVP", 1}};
        if (video_ && !habits_.one_in(3))
            streams.push_back({"video", video_, 1});
        const int slowness = !has_programs_ && one_in(3) ? pick({20, 45}) : 0;
        std::string kinds;
        for (const sdp_stream& each : streams)
            kinds += (each.port ? each.is_secure() ? " secure " : " " : " no ") + each.kind;
        const bool new_keys = one_in(2);
        tell(lib_string("%s's phone has%s%s, and answers new media after %i ticks", who.name, kinds,
                        new_keys ? " with new keys each time" : "", slowness));
        for (const uint16_t codec : codecs_.next())
            for (sdp_stream& each : streams)
                if (each.is_audio())
                    each.formats += lib_string(" %u", coder_static_payload_type(codec, 8000));
        const bool offers_one_codec = habits_.one_in(3);
        if (offers_one_codec)
            tell("  in a call, it offers only the running codec");
        using enum phone_abilities::when_held;
        const auto held = habits_.pick({listens, listens, is_silent, takes_no_notice});
        const bool offers_less = habits_.one_in(3);
        tell(lib_string("  when held, it %s%s",
                        held == listens     ? "listens"
                        : held == is_silent ? "is silent"
                                            : "takes no notice",
                        offers_less ? ", and doesn't offer to send" : ""));
        const bool uses_tcp = habits_.one_in(4);
        who.obeys_talk = habits_.one_in(2);
        tell(lib_string("  it uses %s%s", uses_tcp ? "TCP" : "UDP",
                        who.obeys_talk ? ", and obeys programs" : ""));
        const auto host = static_cast<uint8_t>(60 + (&who - people_.data()));
        who.phone = std::make_unique<sip_phone>(
            rig_.net, who.name, host, rig_.b.addr,
            phone_abilities{streams, new_keys, held, offers_less, video_ != nullptr,
                            offers_one_codec},
            sip_phone_kind{slowness, uses_tcp, password_of(who.name), who.obeys_talk});
        who.phone->enroll();
    }
    void add_music() {
        const phone_abilities any_audio{
            {{"audio", "RTP/SAVP 8 0 9 18", 1}, {"audio", "RTP/AVP 8 0 9 18", 1}}};
        music_.emplace(rig_.net, "_MOH_", 70, rig_.b.addr, any_audio,
                       sip_phone_kind{.password = "master"});
        music_->enroll();
    }
    void loses_messages() {
        tell("one message in 15 is lost or comes twice");
        rig_.net.fate = [this](const memory_datagram& sent) {
            return sent.to.port != 5060 || !network_.one_in(15) ? datagram_fate::arrives
                   : network_.one_in(3)                         ? datagram_fate::duplicated
                                                                : datagram_fate::lost;
        };
    }

    void follow(int ticks) {
        constexpr int at_once = 5;
        for (int passed = 0; passed <= ticks; passed += at_once) {
            for (int round = 0; round < 4; ++round)
                for (sip_user& each : people_)
                    if (each.phone)
                        each.phone->take_messages();
            run_for(at_once);
            for (sip_user& each : people_) {
                if (each.phone)
                    each.phone->tick(at_once);
                if (each.programs)
                    each.programs->read();
            }
            if (music_)
                plays_music(at_once);
        }
    }
    void plays_music(int ticks) {
        music_->take_messages();
        while (sip_phone::call* ringing = music_->ringing())
            music_->pick_up(*ringing);
        music_->tick(ticks);
    }
    bool all_are_settled() const {
        return std::ranges::all_of(talks_, [](const a_talk& each) {
            return !each.answered ||
                   (each.caller.call->is_settled() && each.called.call->is_settled());
        });
    }
    // Lets time pass until no request waits for an answer, on either side of the PBX.
    void settle() {
        for (int quiet = 0, passed = 0; quiet < 40; passed += 10) {
            follow(10);
            quiet = all_are_settled() ? quiet + 1 : 0;
            if (passed > 120 * static_cast<int>(ticks_per_second))
                wrong("SIP: questions without end");
        }
    }

    void check() {
        for (const a_talk& each : talks_) {
            const sip_phone::call &caller = *each.caller.call, &called = *each.called.call;
            if (caller.at == sip_phone::stage::over || called.at == sip_phone::stage::over)
                wrong("a call has ended", each.names());
        }
        settle();
        for (const a_talk& each : talks_)
            for (const auto& [side, other] :
                 {std::pair(each.caller, each.called), std::pair(each.called, each.caller)}) {
                if (!each.answered)
                    continue;
                if (has_programs_)
                    check_programs(side, other);
                each.is_held() ? check_hold(side, other) : check_media(side, other);
            }
    }
    static void check_programs(const a_talk::side& side, const a_talk::side& other) {
        const std::string shown = side.who->programs->state_of(other.who->number);
        if (shown != (side.holds ? "held" : "talks") && !side.call->hides_hold())
            wrong("programs show another call",
                  lib_string("%s with %s: '%s'", side.who->name, other.who->name, shown));
    }
    static void check_media(const a_talk::side& side, const a_talk::side& other) {
        const std::string names = lib_string("%s to %s: ", side.who->name, other.who->name);
        const auto agree = [&](const char* fault, const std::string& one,
                               const std::string& there) {
            if (one != there)
                wrong(fault, lib_string("%s'%s', not '%s'", names, one, there));
        };
        if (side.call->sends_to().empty())
            wrong("sends nothing", names);
        agree("doesn't send to where the other listens", side.call->sends_to(),
              other.call->listens_at());
        if (!other.call->has_codec(side.call->sent_codec()))
            wrong("sends a codec that the other doesn't have", names + side.call->sent_codec());
        agree("speaks with a key that the other doesn't know", side.call->own_key(),
              other.call->peer_key());
        agree("knows other video than the other has", side.call->peer_video(),
              other.call->own_video());
    }
    // A phone that holds the other one may play music of its own.
    void check_hold(const a_talk::side& side, const a_talk::side& other) const {
        const std::string to = side.call->sends_to();
        const bool by_program = side.holds && side.call->wants == media_direction{};
        if (by_program && !other.holds && !music_->plays_to(other.call->listens_at()))
            wrong("hears no music", lib_string("%s held by %s", other.who->name, side.who->name));
        if (!to.empty() && to == other.call->listens_at() && side.call->wants == media_direction{})
            wrong("is heard on hold", lib_string("%s by %s", side.who->name, other.who->name));
    }

    // ---- Actions

    void acts(sip_user& who) {
        a_talk *active = talks_.active(who), *held = talks_.held_by(who),
               *ringing = talks_.ringing_at(who);
        sip_user& other = one_of(people_);
        const bool is_other_free = &other != &who && talks_.of(other).empty();
        if (ringing && !active) {
            if (!one_in(3))
                answers(*ringing);
            return;
        }
        if (!active && one_in(2) && is_other_free)
            return calls(who, other);
        if (held && !active)
            return retrieves(who, *held);
        if (!active || !active->answered || !active->of(who).call->is_settled())
            return;
        if (held) {
            if (one_in(2))
                joins(who, *held, *active);
            return;
        }
        switch (below(10)) {
        case 0:
            return hangs_up(who, *active);
        case 1:
        case 2:
            return holds(who, *active);
        case 3:
            if (is_other_free)
                transfers_to(who, *active, other);
            return;
        case 4:
            tell(lib_string("%s asks for an offer", who.name));
            return who.phone->ask_for_offer(*active->of(who).call);
        case 5:
        case 6:
            tell(lib_string("%s moves his audio to another port", who.name));
            return who.phone->moves(*active->of(who).call);
        case 7:
            if (!active->is_held())
                both_hold(active->of(who), active->peer_of(who));
            return;
        default:
            tell(lib_string("%s offers the same again", who.name));
            return who.phone->offer(*active->of(who).call);
        }
    }
    sip_phone::call& rings_at(sip_user& called) {
        for (int ticks = 0; ticks < 10 * static_cast<int>(ticks_per_second); ticks += 5) {
            follow(5);
            if (sip_phone::call* ringing = called.phone->ringing())
                return *ringing;
        }
        wrong("isn't called", called.name);
    }
    void calls(sip_user& who, sip_user& other) {
        tell(lib_string("%s calls %s", who.name, other.name));
        sip_phone::call& out = who.phone->dial(other.number);
        talks_.push_back({{&who, &out}, {&other, &rings_at(other)}});
    }
    void answers(a_talk& ringing) {
        sip_user& who = *ringing.called.who;
        const std::string caller = ringing.caller.who->number;
        const std::optional<program> with = who.obeys_talk ? some_program() : std::nullopt;
        tell(lib_string("%s answers %s%s", who.name, ringing.caller.who->name, named(with)));
        if (with)
            who.programs->answer(*with, caller);
        else
            who.phone->pick_up(*ringing.called.call);
        ringing.answered = true;
        settle();
    }
    // The program with which a user does the next thing, or none: the phone.
    std::optional<program> some_program() {
        if (!has_programs_ || one_in(2))
            return {};
        return pick({program::client, program::application});
    }
    static const char* named(std::optional<program> with) {
        return !with                      ? ""
               : *with == program::client ? ", with the client"
                                          : ", with an application";
    }
    void holds(sip_user& who, a_talk& active) {
        a_talk::side& at = active.of(who);
        const sip_user& other = *active.peer_of(who).who;
        at.holds = true;
        if (const std::optional<program> with = some_program()) {
            tell(lib_string("%s holds %s%s", who.name, other.name, named(with)));
            return who.programs->hold(*with, other.number);
        }
        if (has_programs_)
            settle(); // a program's retrieval may still be on its way to the phone
        at.call->wants = pick({media_direction{true, false}, {false, false}});
        at.call->holds_by_address = habits_.one_in(4);
        tell(lib_string("%s holds %s (%s)", who.name, other.name, at.call->wants.text()));
        who.phone->offer(*at.call);
    }
    void retrieves(sip_user& who, a_talk& held) {
        a_talk::side& at = held.of(who);
        if (!at.call->is_settled())
            return;
        const sip_user& other = *held.peer_of(who).who;
        const bool phone_holds = at.call->wants != media_direction{};
        // A program can retrieve only a call that it shows as held.
        const bool can_use_program = has_programs_ && (!phone_holds || who.obeys_talk) &&
                                     who.programs->state_of(other.number) == "held";
        const std::optional<program> with = can_use_program ? some_program() : std::nullopt;
        at.holds = false;
        tell(lib_string("%s retrieves %s%s", who.name, other.name, named(with)));
        if (with && phone_holds && *with == program::application)
            return who.programs->answer(*with, other.number);
        if (with)
            return who.programs->retrieve(*with, other.number);
        if (!phone_holds) { // the key of a phone retrieves only what it has held
            at.call->wants = {true, false};
            if (at.call->hides_hold()) { // then only a program can retrieve the call
                at.call->wants = {};
                return who.programs->retrieve(program::client, other.number);
            }
            who.phone->offer(*at.call);
            settle();
        }
        at.call->wants = {};
        if (habits_.one_in(4)) {
            tell(lib_string("  %s also moves his audio to another port", who.name));
            return who.phone->moves(*at.call);
        }
        who.phone->offer(*at.call);
    }
    // Both hold each other, and retrieve at nearly the same time.
    void both_hold(const a_talk::side& first, const a_talk::side& second) {
        tell(lib_string("%s and %s hold each other for a moment", first.who->name,
                        second.who->name));
        for (const a_talk::side& each : {first, second}) {
            settle();
            each.call->wants = pick({media_direction{true, false}, {false, false}});
            each.who->phone->offer(*each.call);
        }
        settle();
        for (const a_talk::side& each : {first, second}) {
            each.call->wants = {};
            each.who->phone->offer(*each.call);
            follow(pick({0, 5, 10, 20, 40}));
        }
    }
    // Begins to change a call just before it is transferred.
    void changes_media(const a_talk::side& one) {
        if (one_in(2))
            return;
        tell(lib_string("  %s changes its media just before", one.who->name));
        if (one_in(3))
            one.who->phone->ask_for_offer(*one.call);
        else if (one_in(2))
            one.who->phone->moves(*one.call);
        else
            one.who->phone->offer(*one.call);
        follow(pick({0, 5, 10, 30}));
    }
    void hangs_up(sip_user& who, a_talk& one) {
        settle();
        a_talk ended = talks_.take(one);
        tell(lib_string("%s hangs up on %s", who.name, ended.peer_of(who).who->name));
        who.phone->hang_up(*ended.of(who).call);
        settle();
        follow(5 * ticks_per_second);
        if (ended.peer_of(who).call->at != sip_phone::stage::over)
            wrong("a call doesn't end", ended.names());
    }
    void transfers_to(sip_user& who, a_talk& active, sip_user& target) {
        a_talk former = talks_.take(active);
        const a_talk::side sent = former.peer_of(who);
        const std::optional<program> with = some_program();
        tell(lib_string("%s sends %s to %s%s", who.name, sent.who->name, target.name, named(with)));
        if (with)
            who.programs->send(*with, sent.who->number, target.number);
        else
            who.phone->refer(*former.of(who).call, lib_string("sip:%s@pbx.example", target.number));
        talks_.push_back({sent, {&target, &rings_at(target)}});
        answers(talks_.back());
        leaves(who, *former.of(who).call);
    }
    void joins(sip_user& who, a_talk& held, a_talk& active) {
        settle();
        a_talk first = talks_.take(held), second = talks_.take(active);
        sip_phone::call &mine = *first.of(who).call, &mine_too = *second.of(who).call;
        const a_talk::side one = first.peer_of(who), other = second.peer_of(who);
        const std::optional<program> with = some_program();
        tell(lib_string("%s joins %s and %s%s", who.name, one.who->name, other.who->name,
                        named(with)));
        changes_media(one);
        changes_media(other);
        if (with)
            who.programs->join(*with, one.who->number, other.who->number);
        else
            who.phone->refer(mine, sip_phone::place_of(mine_too));
        talks_.push_back({one, other, true});
        settle();
        leaves(who, mine);
        leaves(who, mine_too);
    }
    // Hangs up after a transfer. The phone must have been notified of the result.
    void leaves(sip_user& who, sip_phone::call& left) {
        settle();
        if (left.transfer_result && left.transfer_result != 200)
            wrong("a transfer fails", lib_string("%s: %i", who.name, left.transfer_result));
        who.phone->hang_up(left);
        settle();
    }

    chance habits_; // draws what phones don't show at first sight
    phone_codecs codecs_;
    // Whether the phones in a story support plain RTP, SRTP or both. Any two of them have one kind
    // in common.
    const std::vector<const char*> sounds_ =
        pick({std::vector{""}, {"", "both"}, {"SRTP", "both"}});
    // In some stories all phones have SRTP, and most have video, which has a key of its own or
    // none.
    const char* const video_ =
        pick<const char*>({nullptr, nullptr, nullptr, nullptr, "RTP/SAVP 99", "RTP/AVP 99"});
    const bool has_programs_ = habits_.one_in(3);
    h323_rig rig_;
    memory_vars vars_;
    const std::unique_ptr<module_entity> module_ = start_module<module_entity>(
        "sip", "SIP0", one_in(3) ? "0 B_TCP /session-expires 90" : "0 B_TCP");
    const std::unique_ptr<module_entity> tcp_module_ =
        start_module<module_entity>("sip", "TSIP0", "0 B_TCP - - - 1000000 TCP");
    started_pbx box_{"PBX0", "/mode master /gk-id pbx.example /client-enabled", "", "B"};
    std::array<sip_user, 3> people_{{{"anna", "10"}, {"bob", "20"}, {"carl", "30"}}};
    std::optional<sip_phone> music_;
    talks<sip_user, sip_phone::call*> talks_;
    chance network_{1};
};

const plays<sip> known("sip", {.stories = 400, .steps = 40});

} // namespace

} // namespace tarv_os
