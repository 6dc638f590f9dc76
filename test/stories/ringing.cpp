// Callers must hear a tone until somebody answers. A caller's phone plays the ringing tone itself,
// unless it is told that the called side sends a tone. Then it plays what arrives.
#include "common/pbx/registrar/voip_interfaces.h"
#include "test/stories/colleagues.h"
#include "test/stories/phone_codecs.h"
#include "test/stories/slow_network.h"
#include "test/stories/story.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/relay_rig.h"
#include "test/unit/system/desk_phone.h"

namespace tarv_os {

namespace {

using conversation = desk_phone::conversation;

enum class ringing : uint8_t {
    silent,
    names_media, // but sends no tone: a DECT handset
    tone,        // sends a tone of its own after a while: a mobile's network
    answers,     // at once: a mailbox
};

struct telephone {
    const char *user, *name;
    ringing how;
    std::unique_ptr<desk_phone> phone;
};

struct called_phone {
    telephone* at;
    conversation* call;
    int tone_in = 0; // ticks until the tone begins
    bool sends_tone = false;
    bool deflects = false;

    bool is_there() const { return !call->over; }
};

class ringing_phones : public story {
public:
    explicit ringing_phones(unsigned seed) : story(seed), codecs_(seed) {
        rig_.kernel.unique_id_step = 1; // joined H.323 channels compare these numbers
        const char* const ice = one_in(2) ? "" : "/ice-disabled";
        tell(lib_string("phones %s ICE", *ice ? "without" : "with"));
        for (const auto& [host, addr] : {std::pair("RINGING_PBX", pbx_addr),
                                         {"RINGING_PHONES", phones_addr},
                                         {"RINGING_RELAY", relay_addr}}) {
            net_.add_host(host, addr);
            for (const char* kind : {"sip", "h323"})
                stacks_.push_back(
                    start_module<module_entity>(kind, lib_string("RINGING%u", stacks_.size()),
                                                lib_string("0 %s - - - - - %s", host, ice)));
        }
        for (size_t kind = 0; kind < 2; ++kind)
            rig_.pbx().interfaces().add(provider_in(*stacks_[kind]));
        stacks_.push_back(
            start_module<module_entity>("media", "RINGING-MEDIA", "0 RINGING_PHONES - - - -"));
        rig_.tones().coders = {coder::g711a};
        rig_.tones().has_media = true;
        run_for(ticks_per_second);
        furnishes();
        run_for(3 * ticks_per_second);
        if (one_in(2))
            makes_slow(net_, *this, {pbx_addr, phones_addr, relay_addr});
    }

    void step() override {
        caller_ ? something_happens() : somebody_calls();
        waits(25);
        check();
    }
    void end() override {
        if (caller_)
            hangs_up();
    }

private:
    static inline const ip_addr pbx_addr = ip_addr::v4(192, 0, 2, 1),
                                phones_addr = ip_addr::v4(192, 0, 2, 30),
                                relay_addr = ip_addr::v4(192, 0, 2, 5);

    // ---- The office

    void furnishes() {
        rig_.put_user("mob", "8", {"<pseudo type='mobility'><mobility/></pseudo>"});
        rig_.put_user("closed", "60", {"<pseudo type='bool'/>"}); // an announcement
        const pbx_phone line = rig_.add_account("line", "0", "", {"<pseudo type='trunk'/>"});
        rig_.stack().unregister(line.reference);
        add_user("anna", "10");
        add_user("ben", "20", bens_forks());
        add_user("carol", "30");
        add_user("dora", "40");
        add_user("mailbox", "50");
        const ringing how = one_in(3) ? ringing::silent : ringing::tone;
        one_in(2) ? add_provider(how) : add_phone("line", "the line", how);
        add_phone("anna", "anna's phone");
        add_phone("ben", "ben's phone");
        if (one_in(2))
            add_phone("ben", "ben's handset", ringing::names_media);
        one_in(2) ? add_phone("carol", "carol's phone")
                  : add_phone("carol", "carol's handset", ringing::names_media);
        add_phone("dora", "dora's phone");
        add_phone("mailbox", "the mailbox", ringing::answers);
    }
    std::vector<std::string> bens_forks() {
        const std::string fork =
            pick<const char*>({"", "e164='30'", "e164='30' delay='4'", "e164='0171'",
                               "e164='0171' delay='4'", "e164='0171' mobility='mob' hw='cell'"});
        if (fork.empty())
            return {};
        tell("ben also has " + fork);
        return {"<fork " + fork + "/>"};
    }
    void add_user(const char* name, const char* number, std::vector<std::string> elements = {}) {
        if (std::string_view(name) == "ben" || std::string_view(name) == "carol")
            for (const char* kind : {"cfnr", "cfb"})
                if (one_in(2)) {
                    const char* to = pick({"40", "50", "60", "0172"});
                    tell(lib_string("%s has %s to %s", name, kind, to));
                    elements.push_back(lib_string("<cd type='%s'><ep e164='%s'/></cd>", kind, to));
                }
        elements.insert(elements.end(), in_team.begin(), in_team.end());
        const char* const no_reply = pick({"cfnr='8'", "cfnr='70'"});
        const pbx_phone simulated = rig_.add_account(name, number, no_reply, elements);
        rig_.stack().unregister(simulated.reference);
    }
    void add_phone(const char* user, const char* name, ringing how = ringing::silent) {
        const bool has_sip = how != ringing::names_media && one_in(2);
        tell(lib_string("%s: %s%s", name, has_sip ? "SIP" : "H.323",
                        how == ringing::tone ? ", sends a tone" : ""));
        voip_provider& stack = provider_in(*stacks_[has_sip ? 2 : 3]);
        const std::string password = lib_string("secret-%s", user);
        phones_.push_back(
            {user, name, how,
             std::make_unique<desk_phone>(
                 stack, signaling_config{.addr = pbx_addr,
                                         .voip_type = voip_type::reg_endpoint,
                                         .gk_id = "pbx.example",
                                         .alias = h323_aliases(user),
                                         .key = stack.protect_password(password.c_str()),
                                         .options = voip_option::send_facilities})});
        phones_.back().phone->codecs = codecs_.next();
    }
    // The line belongs to a SIP provider, and a relay connects it with the PBX.
    void add_provider(ringing how) {
        const char* const trunk = pick({"SIP", "H323"});
        tell(lib_string("the line: a provider and a relay with %s%s", trunk,
                        how == ringing::tone ? ", sends a tone" : ""));
        relay_.emplace(
            std::vector<std::string>{
                "relay_voip VOIP RINGING5",
                lib_string("gateway GW1 - /prot SIP /addr %a /proxy %a:5070", phones_addr,
                           phones_addr),
                lib_string("gateway GW2 - /prot %s /type gk-gw /addr %a /gk-id pbx.example "
                           "/alias :line",
                           trunk, pbx_addr),
                "route RT0 /from GW1 /to GW2 ->", "route RT1 /from GW2 /to GW1 ->"},
            started_relay::start{.voip = "RINGING4"});
        phones_.push_back(
            {"line", "the line", how,
             std::make_unique<desk_phone>(
                 provider_in(*stacks_[2]),
                 signaling_config{
                     .addr = relay_addr, .port = 5070, .options = voip_option::send_facilities})});
        phones_.back().phone->codecs = codecs_.next();
    }

    // ---- Called phones

    void waits(uint32_t ticks) {
        for (; ticks; --ticks) {
            run_for(1);
            rig_.play_tones();
            for (called_phone& each : called_)
                if (each.tone_in && !--each.tone_in && each.is_there() && !out_->connected)
                    begins_tone(each);
            for (telephone& each : phones_)
                while (each.phone->offers())
                    rings(each);
        }
    }
    void rings(telephone& at) {
        if (&at == caller_ && !relay_)
            return at.phone->refuse();
        tell(lib_string("  %s rings", at.name));
        event how = sig_event_alert{};
        if (at.how == ringing::names_media)
            how = sig_event_alert{.media = at.phone->own_media(channels_command::select)};
        if (at.how == ringing::tone)
            how = sig_event_call_proc{};
        called_.push_back({&at, &at.phone->ring(std::move(how))});
        ++changes_;
        if (at.how == ringing::tone)
            called_.back().tone_in = pick({1, 50, 150});
        if (at.how == ringing::answers)
            at.phone->pick_up(*called_.back().call);
    }
    void begins_tone(called_phone& which) {
        tell(lib_string("  %s sends a tone", which.at->name));
        which.sends_tone = true;
        ++changes_;
        const auto media = [&] { return which.at->phone->own_media(channels_command::select); };
        which.call->handle.send(
            one_in(2) ? event(sig_event_alert{.media = media(), .in_band_info = true})
                      : event(sig_event_progress{.media = media(), .in_band_info = true}));
        serial_queue_run();
    }

    // ---- Actions

    void somebody_calls() {
        caller_ = &*std::next(phones_.begin(), below(phones_.size()));
        const std::string_view user = caller_->user;
        const char* number = pick({"20", "20", "30", "0173"});
        if (user == "mailbox" || user == "ben" || (user == "carol" && *number == '3') ||
            (user == "line" && *number == '0')) {
            caller_ = nullptr;
            return;
        }
        tell(lib_string("%s calls %s", caller_->name, number));
        out_ = &caller_->phone->dial(number, user == "line" ? "0711" : "");
    }
    void something_happens() {
        called_phone& which =
            *std::next(called_.begin(), below(std::max<size_t>(called_.size(), 1)));
        const bool rings = !called_.empty() && which.is_there() && !out_->connected;
        const bool is_user = rings && which.at->how != ringing::tone;
        const unsigned choice = below(7);
        if (out_->over || choice == 0 || (out_->connected && one_in(2))) {
            hangs_up();
        } else if (rings && choice == 1) {
            tell(lib_string("%s answers", which.at->name));
            which.at->phone->pick_up(*which.call);
            for (called_phone& other : called_)
                if (&other != &which && other.is_there() && one_in(2)) {
                    tell(lib_string("  and %s at the same moment", other.at->name));
                    other.at->phone->pick_up(*other.call);
                }
        } else if (rings && choice == 2) {
            tell(lib_string("%s declines", which.at->name));
            which.call->handle.send(sig_event_rel{.cause = cause_ie::of(cause_call_rejected)});
        } else if (is_user && choice == 3) {
            const char* to = pick({"40", "50", "60", "0174"});
            tell(lib_string("%s deflects to %s", which.at->name, to));
            which.deflects = true;
            desk_phone::ask(*which.call, fty_event_diversion_callreroute{
                                             .called = {party_number::from_text(to)}});
        } else if (is_user && choice == 4 && std::string_view(caller_->user) != "dora") {
            tell(lib_string("dora picks up from %s", which.at->user));
            user_application dora(rig_, "dora");
            dora.call("UserPickup",
                      dora.user + lib_string("<cn>%s</cn><position>-1</position>", which.at->user));
        } else {
            const uint32_t seconds = pick({2, 5, 10, 60});
            tell(lib_string("%u s", seconds));
            waits(seconds * ticks_per_second);
        }
    }
    void hangs_up() {
        if (!out_->over) {
            tell(lib_string("%s hangs up", caller_->name));
            caller_->phone->hang_up(*out_);
        }
        waits(2 * ticks_per_second);
        for (telephone& each : phones_)
            if (!each.phone->open_calls().empty())
                wrong("a call doesn't end", each.name);
        caller_ = nullptr;
        called_.clear();
    }

    // ---- Sounds at the caller's phone

    // A handset plays the ringing tone with each alert. Other phones don't return to it after they
    // have been told of another tone.
    bool plays_ringing_tone() const {
        bool plays = false, knows_tone = false;
        for (const event& e : out_->events) {
            const auto* alert = e.as<sig_event_alert>();
            const auto* progress = e.as<sig_event_progress>();
            knows_tone |= (alert && alert->in_band_info) || (progress && progress->in_band_info);
            if (alert)
                plays = !knows_tone || caller_->how == ringing::names_media;
            else if (progress && progress->in_band_info)
                plays = false;
        }
        return plays && !out_->connected;
    }
    bool hears_tone_source() const { // of the PBX, which is simulated
        constexpr uint16_t its_port = 4000;
        uint16_t port = 0;
        for (const event& e : out_->events)
            if (const auto* info = e.as<sig_event_media_info>())
                port = info->remote_port;
        return port == its_port;
    }
    size_t count_heard() { // the called phones whose audio arrives
        constexpr int frames = 100, enough = 50;
        std::string letters;
        out_->ear.played.clear();
        for (called_phone& each : called_)
            if (each.is_there() && (each.sends_tone || each.call->connected)) {
                letters += static_cast<char>('a' + letters.size());
                each.call->ear.to_send = std::string(frames, letters.back());
            }
        for (int frame = 0; frame < frames; ++frame) {
            for (called_phone& each : called_)
                each.call->ear.tick();
            out_->ear.tick();
            waits(1);
        }
        return std::ranges::count_if(letters, [&](char letter) {
            return std::ranges::count(out_->ear.played, letter) > enough;
        });
    }
    void check() {
        if (!caller_)
            return;
        size_t heard = 0;
        const auto changes = [this] { return changes_ + out_->connected; };
        for (size_t before = changes() + 1; before != changes() && !out_->over;) {
            before = changes(); // listens again if a phone has rung or something answered meanwhile
            heard = count_heard();
        }
        if (out_->over)
            return;
        const auto any_called = [&](auto is_it) { return std::ranges::any_of(called_, is_it); };
        const bool plays = plays_ringing_tone();
        const size_t sources = heard + plays + hears_tone_source();
        tell(lib_string("    %s hears %s", caller_->name,
                        plays     ? "the ringing tone"
                        : sources ? "somebody"
                                  : "nothing"));
        if (!out_->connected && !any_called(&called_phone::is_there))
            return must_be_released();
        // Known: when a tone ends, silence follows, though others still ring.
        const bool has_lost_tone = any_called(
            [](const called_phone& each) { return each.sends_tone && !each.is_there(); });
        const bool tone_is_due = any_called([](const called_phone& each) { return each.tone_in; });
        if (!sources && (out_->connected || !(has_lost_tone || tone_is_due)))
            wrong(out_->connected ? "silence after the answer" : "silence while phones ring");
        // Known: an H.323 phone without ICE keeps the media of a handset that has deflected the
        // call, and also hears the next line.
        const bool keeps_media = any_called([](const called_phone& each) {
            return each.deflects && each.at->how == ringing::names_media;
        });
        if (sources > 1 && caller_->how != ringing::names_media && !keeps_media)
            wrong("hears two at once");
    }
    void must_be_released() {
        waits(5 * ticks_per_second);
        if (!out_->over && !out_->connected &&
            std::ranges::none_of(called_, &called_phone::is_there))
            wrong("waits for nobody", caller_->name);
    }

    phone_codecs codecs_;
    client_rig rig_;
    memory_network net_;
    // SIP and H.323 of the PBX, then those of the phones and of the relay, and the phones' media.
    std::vector<std::unique_ptr<module_entity>> stacks_;
    std::optional<started_relay> relay_;
    std::list<telephone> phones_;
    telephone* caller_ = nullptr; // only one at a time
    conversation* out_ = nullptr;
    std::list<called_phone> called_; // all that have rung for this caller
    size_t changes_ = 0;
};

const plays<ringing_phones> known("ringing", {.stories = 300, .steps = 60});

} // namespace

} // namespace tarv_os
