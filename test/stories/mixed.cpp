// An H.323 phone with real media and a SIP phone are in a call through the PBX. Both hold and
// retrieve. The SIP phone also changes its port, refreshes the session and sends offerless
// re-INVITEs, sometimes before the last step is complete. In the end each phone must send to the
// port where the other one listens.
#include "common/lib/codec/base64.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/protocol/h323/h450/h450_entity.h"
#include "test/stories/sip_phone.h"
#include "test/unit/protocol/h323/channel/channel_rig.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/pbx_admin_client.h"
#include "test/unit/rig/pbx_rig.h"

namespace tarv_os {

namespace {

class mixed : public story {
public:
    explicit mixed(unsigned seed) : story(seed) {
        rig_.kernel.unique_id_step = 1;
        box_.pbx().interfaces().add(provider_in(*sip_));
        pbx_admin_client(box_).command("<add><admin pwd='master'/></add>");
        run_for(2 * ticks_per_second);
        box_.put_user("anna", "10");
        box_.put_user("carl", "30");
        anna_ = &rig_.a.add_line(rig_.account(rig_.a.provider(), "anna", ""));
        gives_phones();
        follow(2 * ticks_per_second);
        one_in(2) ? anna_calls() : carl_calls();
        settle();
        check();
    }

    void step() override {
        if (one_in(3))
            anna_acts();
        else if (at_carls_->is_settled())
            carl_acts();
        follow(pick({0, 2, 20, 60}));
    }

    void end() override {
        settle();
        if (anna_holds_)
            anna_retrieves();
        settle();
        if (at_carls_->wants != media_direction{})
            carl_wants({});
        settle();
        check();
        carl_->hang_up(*at_carls_);
        settle();
        at_annas_->close_channel(); // Anna's call can't end before its channel is closed
        follow(50);
        if (!str::contains(at_annas_->received(), "SIG_REL"))
            wrong("a call doesn't end");
        rig_.close_all();
    }

private:
    void gives_phones() {
        const h323_phone_kind& annas = one_of(h323_phone_kinds);
        // SRTP only with fast start in a tunnel: H.245 carries no SRTP keys, so other modes would
        // send unencrypted media after the first hold.
        const bool has_srtp = &annas == &h323_phone_kinds[0] && one_in(2);
        tell(lib_string("anna's H.323 phone uses %s%s", annas.name, has_srtp ? ", and SRTP" : ""));
        anna_->call_options = annas.call_options;
        if (has_srtp) {
            annas_audio_.srtp = srtp_suite::aes128_80;
            annas_audio_.keying = srtp_keying::sdes;
        }

        const sdp_stream plain{"audio", "RTP/AVP 8", 1}, secure{"audio", "RTP/SAVP 8", 1};
        struct offer {
            const char* name;
            std::vector<sdp_stream> streams;
        };
        std::vector<offer> offers{{"plain RTP", {plain}},
                                  {"SRTP or plain RTP", {secure, plain}},
                                  {"plain RTP or SRTP", {plain, secure}}};
        if (has_srtp)
            offers.push_back({"SRTP", {secure}});
        const offer& carls = offers[below(offers.size())];
        const bool always_new = one_in(2);
        tell(lib_string("carl's SIP phone speaks %s%s", carls.name,
                        always_new ? ", always with a new key" : ""));
        carl_.emplace(rig_.net, "carl", 60, rig_.b.addr,
                      phone_abilities{carls.streams, always_new});
        carl_->enroll();
    }
    void anna_calls() {
        tell("anna calls carl");
        at_annas_ = &anna_->new_call(with_channel::yes);
        at_annas_->channel.send(channel_event_init{annas_audio_});
        at_annas_->send(sig_event_setup{
            .cdpn = party_number::from_text("30"),
            .sending_complete = true,
            .media = {channel_rig::own_media(), channels_command::proposal, any_channel}});
        follow(20);
        at_carls_ = carl_->ringing();
        if (!at_carls_)
            wrong("isn't called", "carl");
        carl_->pick_up(*at_carls_);
    }
    void carl_calls() {
        // The H.323 phone would offer only SRTP, which not every SIP phone has.
        const bool offers = annas_audio_.srtp || !one_in(3);
        tell(lib_string("carl calls anna%s", offers ? "" : ", without an offer"));
        at_carls_ = &carl_->dial("10", offers);
        follow(5);
        at_annas_ = &anna_->accept();
        at_annas_->channel.send(channel_event_init{annas_audio_});
        at_annas_->send(sig_event_conn{
            .media = {channel_rig::own_media(), channels_command::select, any_channel}});
    }

    void follow(int ticks) {
        for (; ticks >= 0; --ticks) {
            carl_->take_messages();
            run_for(1);
            carl_->tick(1);
        }
    }
    void settle() {
        follow(3 * ticks_per_second);
        for (int ticks = 0; !at_carls_->is_settled(); ++ticks) {
            if (ticks > 30 * static_cast<int>(ticks_per_second))
                wrong("SIP: questions without end");
            follow(0);
        }
        follow(3 * ticks_per_second);
    }
    static std::string text_of(const srtp_key& key) {
        constexpr size_t length = 30; // length of an SRTP key with its salt
        return key.suite ? "inline:" + base64_encode(byte_view(key.material).first(length)) : "";
    }
    void check() {
        if (at_carls_->at != sip_phone::stage::talks)
            wrong("a call has ended");
        const remembering_rtp* audio = nullptr;
        for (const auto& each : remembering_rtp::all)
            if (each->owner == at_annas_->channel.partner.get() && !each->closed)
                audio = each.get();
        if (!audio)
            wrong("the H.323 phone has no audio");
        const std::string annas = lib_string("%a:%u", audio->own.addr, audio->own.rtp_port),
                          annas_target =
                              lib_string("%a:%u", audio->remote.addr, audio->remote.rtp_port);
        if (annas_target != at_carls_->listens_at())
            wrong("the H.323 phone sends elsewhere",
                  annas_target + ", not " + at_carls_->listens_at());
        if (at_carls_->sends_to() != annas)
            wrong("the SIP phone sends elsewhere", "'" + at_carls_->sends_to() + "', not " + annas);
    }

    // ---- Actions

    void anna_acts() {
        if (anna_holds_)
            return anna_retrieves();
        tell("anna holds");
        anna_holds_ = true;
        notify_pbx(fty_event_remote_hold{});
        at_annas_->channel.send(channel_event_media_reject{});
        at_annas_->channel.send(channel_event_pause{});
    }
    void anna_retrieves() {
        tell("anna retrieves");
        anna_holds_ = false;
        at_annas_->channel.send(channel_event_unpause_done{.channels = channel_rig::own_media()});
        notify_pbx(fty_event_remote_retrieve{});
    }
    void notify_pbx(event facility) {
        if (!notifies_)
            return;
        h450_entity services(*at_annas_, 0, 0, "H450", false);
        at_annas_->send(sig_event_facility{.facilities = {{services.encode(facility)}}});
    }
    void carl_acts() {
        switch (below(5)) {
        case 0:
            tell("carl moves his audio to another port");
            return carl_->moves(*at_carls_);
        case 1:
            tell("carl asks for an offer");
            return carl_->ask_for_offer(*at_carls_);
        case 2:
            tell("carl offers the same again");
            return carl_->offer(*at_carls_);
        default:
            return carl_wants(at_carls_->wants == media_direction{}
                                  ? pick({media_direction{true, false}, {false, false}})
                                  : media_direction{});
        }
    }
    void carl_wants(media_direction direction) {
        tell(lib_string("carl wants %s", direction.text()));
        at_carls_->wants = direction;
        carl_->offer(*at_carls_);
    }

    h323_rig rig_;
    memory_vars vars_;
    const std::unique_ptr<module_entity> sip_ =
        start_module<module_entity>("sip", "SIP0", "0 B_TCP");
    const std::unique_ptr<module_entity> media_ = start_module<module_entity>("media", "MEDIA");
    const remembering_rtp::in_use rtp_;
    started_pbx box_{"PBX0", "/mode master /gk-id pbx.example", "", "B"};
    std::optional<sip_phone> carl_;
    app_line* anna_ = nullptr;
    app_call* at_annas_ = nullptr;
    sip_phone::call* at_carls_ = nullptr;
    coder_config annas_audio_{.coder = coder::g711a, .frame = 20, .keying = srtp_keying::no_srtp};
    bool anna_holds_ = false;
    const bool notifies_ = one_in(2); // whether Anna's phone notifies the PBX of a hold
};

const plays<mixed> known("mixed", {.stories = 600, .steps = 8});

} // namespace

} // namespace tarv_os
