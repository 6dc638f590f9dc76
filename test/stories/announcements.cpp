// People call outside: from a SIP phone and an H.323 phone at a PBX, and from an analogue phone at
// the relay behind it. The line is an ISDN line or a SIP provider. It rings, sends its own tones
// and announcements, forwards, refuses and answers in any order. Until somebody answers, each
// caller must hear the line if it sends any sound, and otherwise the ringing tone. If the line
// leads to a colleague's mobile, and the desk phone rings, too, only the ringing tone is right.
#include "common/pbx/registrar/voip_interfaces.h"
#include "test/stories/sip_phone.h"
#include "test/unit/relay/services_rig.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/pbx_admin_client.h"

namespace tarv_os {

namespace {

enum class sound : uint8_t { silence, ringing_tone, line, busy_tone };
constexpr const char* names_of_sounds[] = {"silence", "the ringing tone", "the line",
                                           "the busy tone"};

// Returns the sound that a phone plays after these events.
sound heard_after(const std::vector<event>& events) {
    sound heard = sound::silence;
    for (const event& e : events) {
        const auto* alert = e.as<sig_event_alert>();
        const auto* progress = e.as<sig_event_progress>();
        const auto* disc = e.as<sig_event_disc>();
        if ((alert && alert->in_band_info) || (progress && progress->in_band_info) ||
            (disc && disc->in_band_info))
            heard = sound::line;
        else if (alert && heard == sound::silence)
            heard = sound::ringing_tone;
        else if (disc || e.is<sig_event_rel>())
            heard = sound::busy_tone;
    }
    return heard;
}

// The outside line, which has one call at a time.
struct called_line {
    virtual ~called_line() = default;
    virtual bool is_called() = 0;
    virtual void rings(bool with_sound) = 0;
    virtual void announces() = 0;
    virtual void forwards() {}
    virtual void answers() = 0;
    virtual void refuses() = 0;
    // Says why nobody answers, and refuses the call later. Returns false if the line can't do that.
    virtual bool explains() { return false; }
};

class provider_line final : public called_line {
public:
    explicit provider_line(memory_network& net)
        : socket_(net.add_host("PROVIDER", ip_addr::v4(192, 0, 2, 4))) {
        socket_.bind_datagrams(5060);
    }
    bool is_called() override {
        for (const memory_datagram& each : socket_.take_datagrams()) {
            const sip_sent message{each.data.str()};
            if (message.kind() == "INVITE") {
                invite_ = message;
                relay_ = each.from;
                respond(100);
            } else if (!message.data.starts_with("SIP/") && message.kind() != "ACK") {
                socket_.send_to(relay_, peer_.response(message, 200));
                if (message.kind() == "CANCEL")
                    respond(487);
            }
        }
        return !invite_.data.empty();
    }
    void rings(bool with_sound) override { respond(180, with_sound); }
    void announces() override { respond(183, true); }
    void forwards() override { respond(181); }
    void answers() override { respond(200, true); }
    void refuses() override { respond(486); }

private:
    void respond(unsigned code, bool with_sdp = false) {
        socket_.send_to(relay_,
                        peer_.response(invite_, code, {.body = with_sdp ? sdp_of_peer() : ""}));
        if (code >= 200)
            invite_ = {};
    }

    memory_peer socket_;
    memory_endpoint relay_;
    sip_peer peer_{.contact = "<sip:123@192.0.2.4>"};
    sip_sent invite_;
};

class isdn_line final : public called_line {
public:
    explicit isdn_line(fake_signaling& port) : port_(port) {}
    bool is_called() override {
        if (const fake_call_ptr next = port_.take_call()) {
            call_ = next;
            call_->send(sig_event_call_proc{.media = app_media(channels_command::select)});
        }
        return call_ && !call_->is_over();
    }
    void rings(bool with_sound) override {
        call_->send(sig_event_alert{.in_band_info = with_sound});
    }
    void announces() override { call_->send(sig_event_progress{.in_band_info = true}); }
    void answers() override { call_->answer(); }
    void refuses() override { call_->hang_up(cause_user_busy); }
    bool explains() override {
        call_->send(sig_event_disc{.cause = cause_ie::of(cause_no_answer), .in_band_info = true});
        return true;
    }

private:
    fake_signaling& port_;
    fake_call_ptr call_;
};

class announcements : public story {
public:
    explicit announcements(unsigned seed) : story(seed) {
        rig_.kernel.unique_id_step = 1;
        for (fake_signaling* port : {analogue_.get(), static_cast<fake_signaling*>(isdn_.get())}) {
            port->has_media = true;
            port->coders = {coder::g711a};
        }
        analogue_->is_analogue = true;
        box_.pbx().interfaces().add(provider_in(*pbx_sip_));
        box_.pbx().interfaces().add(box_.stack());
        pbx_admin_client admin(box_);
        admin.command("<add><admin pwd='master'/></add>");
        admin.command(
            "<add><user cn='Line' h323='line' e164='0'><pseudo type='trunk'/></user></add>");
        box_.put_user("anna", "10");
        box_.put_user("bert", "20");
        desk_phone_ = box_.add_phone("carl", "30", {"<fork e164='0123'/>"});
        const bool has_isdn = one_in(2);
        const char* const trunk = pick({"SIP", "H323"});
        tell(lib_string("%s outside, %s between PBX and relay", has_isdn ? "ISDN" : "SIP", trunk));
        relay_.emplace(
            std::vector<std::string>{
                "relay_voip VOIP R", "interface TEL1 - . -", "interface BRI1 - . -",
                "gateway GW1 - /prot SIP /addr 192.0.2.4",
                lib_string("gateway GW2 - /prot %s /type gk-gw /addr 192.0.2.2 /gk-id pbx.example "
                           "/alias :line",
                           trunk),
                lib_string("route RT0 /from TEL1 GW2 /to %s ->", has_isdn ? "BRI1" : "GW1")},
            started_relay::start{.voip = "RSIP"});
        if (has_isdn)
            line_ = std::make_unique<isdn_line>(*isdn_);
        else
            line_ = std::make_unique<provider_line>(rig_.net);
        anna_.enroll();
        bert_ = &rig_.a.add_line(rig_.account(rig_.a.provider(), "bert", ""));
        follow(5 * ticks_per_second);
    }

    void step() override {
        if (!line_->is_called())
            return calls();
        line_acts();
        follow(pick({5, 50, 200}));
        check();
    }
    void end() override {
        if (line_->is_called()) {
            line_->refuses();
            ends();
        }
        if (!mem_client_count_is("relay_entity", 0))
            wrong("a call is left");
    }

private:
    void follow(int ticks) {
        for (; ticks > 0; --ticks) {
            run_for(1);
            anna_.take_messages();
            anna_.tick(1);
            line_->is_called();
        }
    }

    // ---- Callers

    void calls() {
        caller_ = pick({"anna", "bert", "tina"});
        const char* const number = is("tina") || one_in(2) ? "0123" : "30";
        tell(lib_string("%s calls %s", caller_, number));
        rings_ = sends_ = explains_ = false;
        if (is("anna"))
            annas_ = &anna_.dial(number);
        else if (is("bert"))
            berts_ = &bert_->dial({.cdpn = party_number::from_text(number),
                                   .sending_complete = true,
                                   .media = app_media(channels_command::proposal)});
        else
            tinas_ = analogue_->offer(started_relay::setup_to("123"));
        if ((at_desk_ = desk_phone_.call()))
            at_desk_->alert();
        follow(50);
        if (!line_->is_called())
            wrong("the line isn't called", caller_);
    }
    bool is(const char* name) const { return !strcmp(caller_, name); }
    sound hears() const {
        if (is("anna"))
            return annas_->at == sip_phone::stage::over ? sound::busy_tone
                   : annas_->has_early_media            ? sound::line
                   : annas_->rings_back                 ? sound::ringing_tone
                                                        : sound::silence;
        if (is("bert"))
            return heard_after(berts_->events);
        sound heard = heard_after(tinas_->events); // the relay plays the tones
        for (const event& e : tinas_->media().events)
            if (const auto* on = e.as<ph_event_tone_on>())
                heard = on->cadence == country_tone(0, tone::busy).cadence ? sound::busy_tone
                                                                           : sound::ringing_tone;
            else if (e.is<ph_event_tone_off>())
                heard = sends_ ? sound::line : sound::silence;
        return heard;
    }
    void check() {
        if (!line_->is_called())
            return;
        const sound heard = hears(), expected = sends_ && !at_desk_  ? sound::line
                                                : rings_ || at_desk_ ? sound::ringing_tone
                                                                     : sound::silence;
        // The relay's ringing tone covers the line's own.
        const bool covers = is("tina") && rings_ && !explains_ && heard == sound::ringing_tone;
        if (heard != expected && !covers)
            wrong(lib_string("hears %s, not %s", names_of_sounds[static_cast<size_t>(heard)],
                             names_of_sounds[static_cast<size_t>(expected)]),
                  caller_);
    }

    // ---- The line

    void line_acts() {
        if (explains_ || one_in(8)) {
            tell("the line refuses");
            line_->refuses();
            return ends();
        }
        if (one_in(8)) {
            tell("somebody answers");
            line_->answers();
            follow(50);
            return hangs_up();
        }
        if (!rings_ && one_in(2)) {
            const bool with_sound = one_in(3);
            tell(lib_string("the line rings%s", with_sound ? " with its own tone" : ""));
            line_->rings(with_sound);
            rings_ = true;
            sends_ |= with_sound;
        } else if (one_in(3)) {
            tell("the line plays an announcement");
            line_->announces();
            sends_ = true;
        } else if (one_in(3) && !at_desk_ && line_->explains()) {
            tell("the line says why nobody answers");
            sends_ = explains_ = true;
        } else if (at_desk_ && !sends_ && one_in(2)) {
            tell("the desk phone declines"); // the ringing tone stays until the line sends a sound
            at_desk_->hang_up(cause_call_rejected);
            at_desk_ = {};
            rings_ = true;
        } else {
            tell("the line forwards the call");
            line_->forwards();
        }
    }
    void ends() {
        if (at_desk_)
            at_desk_->hang_up(cause_call_rejected);
        follow(50);
        if (is("bert") && str::contains(berts_->channel.received(), "PH-DEACTIVATE"))
            berts_->close_channel();
        // After an announcement at the end, the analogue phone itself plays what follows.
        if (hears() != sound::busy_tone && !(is("tina") && explains_))
            wrong("doesn't hear that the call has ended", caller_);
        hangs_up();
    }
    void hangs_up() {
        if (is("anna"))
            anna_.hang_up(*annas_);
        else if (is("bert"))
            berts_->send(sig_event_rel{});
        else
            tinas_->hang_up();
        follow(50);
        if (is("bert"))
            std::ignore = berts_->received_until_release();
        follow(50);
    }

    h323_rig rig_;
    memory_vars vars_;
    fake_forwarder forwarder_;
    h323_device relay_device_{rig_.net, "R", ip_addr::v4(192, 0, 2, 5)};
    const std::unique_ptr<module_entity> pbx_sip_ =
        start_module<module_entity>("sip", "PSIP", "0 B_TCP");
    const std::unique_ptr<module_entity> relay_sip_ =
        start_module<module_entity>("sip", "RSIP", "0 R_TCP");
    const std::unique_ptr<fake_signaling> analogue_ =
        start_module<fake_signaling>("test_fake_signaling", "TEL1");
    const std::unique_ptr<isdn_port> isdn_ = start_module<isdn_port>("test_isdn_port", "BRI1");
    started_pbx box_{"PBX0", "/mode master /gk-id pbx.example", "", "B"};
    std::optional<started_relay> relay_;
    std::unique_ptr<called_line> line_;
    sip_phone anna_{rig_.net, "anna", 60, rig_.b.addr, {{{"audio", "RTP/AVP 8", 1}}}};
    app_line* bert_ = nullptr;

    const char* caller_ = "";
    sip_phone::call* annas_ = nullptr;
    app_call* berts_ = nullptr;
    fake_call_ptr tinas_;
    pbx_phone desk_phone_;
    fake_call_ptr at_desk_; // rings there until the line answers or refuses
    bool rings_ = false, sends_ = false, explains_ = false; // what the line does
};

const plays<announcements> known("announcements", {.stories = 400, .steps = 40});

} // namespace

} // namespace tarv_os
