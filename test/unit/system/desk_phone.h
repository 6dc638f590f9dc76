// A phone with a real protocol stack and real media, whose user the test plays.
//
//     desk_phone anna(stack, account), bob(other_stack, other_account);
//     desk_phone::conversation& out = anna.dial("20"), &in = bob.answer();
//     run_for(ticks_per_second);
//     EXPECT_TRUE(desk_phone::talk(out, in));
#pragma once

#include "common/voip/call_handle.h"
#include "common/voip/ras_event.h"
#include "common/voip/voip_options.h"
#include "test/unit/rig/media_rig.h"

namespace tarv_os {

class desk_phone final : public serial {
public:
    // One call of the phone. The object remains after the call has ended.
    struct conversation {
        conversation(desk_phone& phone, context_t number) : handle(phone, number) {
            ear.descriptor = phone.own_channels();
            ear.bind(phone, number);
        }

        call_handle handle;
        speaking_endpoint ear;
        std::vector<event> events; // all events of the call, with decoded facilities
        uint32_t identity = 0;     // identifies this call in a transfer
        bool rings = false;
        bool connected = false;
        bool holds = false;         // the other party is on hold
        bool notifies_only = false; // the hold was only notified, not requested
        bool retrieves = false;     // ends the hold when new media was negotiated
        bool is_held = false;       // the other party holds us
        bool over = false;
        std::string keys;     // pressed by the other party
        bool is_lamp = false; // a subscription to the calls of a user
    };

    static constexpr uint32_t default_call_options =
        call_option::faststart | call_option::h245_tunneling;

    // The phone supports encryption, unless `keying` is `no_srtp`.
    desk_phone(voip_provider& stack, signaling_config account,
               uint8_t keying = srtp_keying::no_srtp, uint32_t call_options = default_call_options)
        : serial("PHONE"), keying_(keying), call_options_(call_options), listener_(*this, 0) {
        account.user = this;
        account.name = "PHONE";
        line_ = shared_signaling(*this, stack, *stack.create_voip_signaling(account));
        listener_.create_call(line_, call_options_, "LISTEN");
        listener_.send(sig_event_listen{});
        serial_queue_run();
    }
    ~desk_phone() override {
        listener_.send(sig_event_listen_cancel{});
        listener_.close();
        line_ = {};
        serial_queue_run();
    }

    std::vector<uint16_t> codecs{coder::g711a}; // the preferred one first

    bool is_registered() const { return registered_; }
    std::vector<conversation*> open_calls() {
        std::vector<conversation*> all;
        for (conversation& each : calls_)
            if (!each.over && !each.is_lamp)
                all.push_back(&each);
        return all;
    }

    // If `own_number` begins with "R", the phone withholds its number.
    conversation& dial(std::string_view number, const char* own_number = "") {
        return dial(number, own_number, true);
    }
    // Begins a call without a number. type() dials each digit.
    conversation& lift_handset(const char* own_number = "") { return dial("", own_number, false); }
    void type(conversation& dialling, std::string_view digit) {
        dialling.handle.send(sig_event_info{.cdpn = party_number::from_text(digit)});
        serial_queue_run();
    }
    // Subscribes to the calls of that number, as a key with a lamp does.
    conversation& watch(const char* number) {
        conversation& made = begin();
        made.is_lamp = true;
        made.handle.send(sig_event_setup{
            .cdpn = party_number::from_text(number),
            .sending_complete = true,
            .facilities = made.handle.encode(event_list(fty_event_dialog_info_subscribe{})),
            .media = {}});
        serial_queue_run();
        return made;
    }
    conversation& answer() { // waits for a call, and answers after some ringing
        await("a call", [this] { return offers(); });
        conversation& made = ring();
        run_for(ticks_per_second);
        pick_up(made);
        return made;
    }

    // Names its media while it rings, as a DECT handset does, and is answered after 30 s.
    conversation& answer_late() {
        await("a call", [this] { return offers(); });
        conversation& made = ring(sig_event_alert{.media = own_media(channels_command::select)});
        run_for(30 * ticks_per_second);
        pick_up(made);
        return made;
    }

    // ---- The same in steps

    size_t offers() const { return offers_.size(); } // number of offered calls that don't ring yet
    // Takes the oldest offered call. Some phones name their media or send a tone while they ring.
    conversation& ring(event how = sig_event_alert{}) {
        conversation& made = begin();
        made.events.push_back(readable(made.handle, offers_.front()));
        offers_.pop_front();
        listener_.send(sig_event_accept{.taker = made.handle.get_call()});
        made.handle.send(std::move(how));
        made.rings = true;
        serial_queue_run();
        return made;
    }
    void name_media(conversation& ringing) {
        ringing.handle.send(sig_event_channels{own_media(channels_command::select)});
        serial_queue_run();
    }
    void refuse() {
        offers_.pop_front();
        listener_.send(sig_event_accept{.cause = cause_ie::of(cause_user_busy)});
        serial_queue_run();
    }
    void pick_up(conversation& ringing) {
        ringing.rings = false;
        ringing.handle.send(sig_event_conn{.media = own_media(channels_command::select)});
        serial_queue_run();
    }

    // ---- In a call

    // Some phones only notify the other party of a hold, and may play music.
    enum class hold_kind : bool { requested, notified };
    void hold(conversation& held, hold_kind how = hold_kind::requested) {
        held.holds = true;
        held.notifies_only = how == hold_kind::notified;
        ask(held,
            held.notifies_only ? event(fty_event_hold_notify{}) : event(fty_event_remote_hold{}));
        held.handle.send_to_channel(channel_event_pause{});
        send(held.ear, channel_event_pause{});
        serial_queue_run();
    }
    // Ends a hold: negotiates new media, and then notifies the other party.
    void retrieve(conversation& held) {
        held.holds = false;
        held.retrieves = true;
        held.handle.send_to_channel(channel_event_unpause{});
        send(held.ear, channel_event_unpause{});
        serial_queue_run();
    }
    // Connects the other parties of both calls.
    void transfer(conversation& held, conversation& consultation) {
        identify(consultation);
        await("an identity", [&] { return consultation.identity; });
        join(held, consultation);
    }
    void identify(conversation& consultation) {
        ask(consultation, fty_event_ct_identify{});
        serial_queue_run();
    }
    void join(conversation& held, const conversation& identified) {
        ask(held, fty_event_ct_initiate{.id = identified.identity});
        serial_queue_run();
    }
    void transfer(conversation& held, const char* number) {
        ask(held, fty_event_ct_initiate{.rerouting = party_number::from_text(number)});
        serial_queue_run();
    }
    void press(conversation& in, char key) {
        in.handle.send_to_channel(ph_event_dtmf{.digit = key});
        serial_queue_run();
    }
    void hang_up(conversation& call) {
        call.handle.send(sig_event_rel{.cause = cause_ie::of(cause_normal)});
        serial_queue_run();
    }

    // Both sides speak for a while. Returns true if they hear each other.
    static bool talk(conversation& one, conversation& other) {
        return audio_passes(one, other) == std::pair(true, true);
    }
    static bool is_silent(conversation& one, conversation& other) {
        return audio_passes(one, other) == std::pair(false, false);
    }

    call_media own_media(channels_command command) const { return {own_channels(), command, -1}; }
    // Asks the PBX for a service.
    static void ask(conversation& of, event facility) {
        of.handle.send(
            sig_event_facility{.facilities = of.handle.encode(event_list(std::move(facility)))});
    }

private:
    conversation& dial(std::string_view number, const char* own_number, bool is_complete) {
        conversation& made = begin();
        made.handle.send(sig_event_setup{.cgpn = party_number::from_text(own_number),
                                         .cdpn = party_number::from_text(number),
                                         .sending_complete = is_complete,
                                         .media = own_media(channels_command::proposal)});
        serial_queue_run();
        return made;
    }
    static void await(const char* what, auto has_come) {
        for (int ticks = 0; !has_come(); ++ticks) {
            if (ticks == 1500)
                fail(lib_string("%s doesn't come", what).c_str());
            run_for(1);
        }
    }
    packet own_channels() const {
        channels own{.type = channels_type::local};
        for (uint16_t each : codecs)
            own.add_coder({.coder = each, .rate = 8000, .pt = coder_payload_type(each, 8000)});
        own.add_coder({.coder = coder::dtmf, .rate = 8000, .pt = 101});
        return own.encode();
    }

    static std::pair<bool, bool> audio_passes(conversation& one, conversation& other) {
        constexpr int frames = 50, enough = 30;
        const auto heard_by = [](conversation& listener, char word) {
            return std::ranges::count(std::exchange(listener.ear.played, {}), word) > enough;
        };
        one.ear.to_send = std::string(frames, 'a');
        other.ear.to_send = std::string(frames, 'b');
        for (int frame = 0; frame < frames + 10; ++frame) {
            one.ear.tick();
            other.ear.tick();
            run_for(1);
        }
        return {heard_by(one, 'b'), heard_by(other, 'a')};
    }

    conversation& begin() {
        conversation& made = calls_.emplace_back(*this, calls_.size() + 1);
        made.handle.create_call(line_, call_options_, "CALL");
        made.handle.create_channel(channel_kind::audio, "CHANNEL");
        made.handle.create_facility_entity("FTY");
        made.handle.send_to_channel(channel_event_init{
            {.coder = codecs.front(),
             .frame = 20,
             .srtp = keying_ == srtp_keying::no_srtp ? srtp_suite::none : srtp_suite::aes128_80,
             .keying = keying_}});
        return made;
    }

    void serial_event(serial* sender, event& e) override {
        if (!e.context())
            return take_line_event(e);
        conversation& of = *std::next(calls_.begin(), e.context() - 1);
        if (sender == &of.ear)
            pass_to_channel(of, std::move(e));
        else if (e.is<ph_event_deactivate>())
            of.handle.close_channel();
        else if (sender == of.handle.channel())
            pass_to_ear(of, std::move(e));
        else
            take_call_event(of, e);
    }
    void take_line_event(event& e) {
        if (e.is<sig_event_setup>())
            offers_.push_back(std::move(e));
        if (e.is<ras_event_registration_up, ras_event_registration_down>())
            registered_ = e.is<ras_event_registration_up>();
    }
    void pass_to_channel(conversation& of, event e) {
        const bool ready = e.is<channel_event_unpause_done>();
        of.handle.send_to_channel(std::move(e));
        if (ready && std::exchange(of.retrieves, false))
            ask(of, of.notifies_only ? event(fty_event_retrieve_notify{})
                                     : event(fty_event_remote_retrieve{}));
    }
    void pass_to_ear(conversation& of, event e) {
        if (const auto* init = e.as<channel_event_init>(); init && init->config.coder)
            of.ear.configure_for(init->config.coder);
        if (const auto* key = e.as<ph_event_dtmf>())
            of.keys += key->digit;
        send(of.ear, std::move(e));
    }

    // Returns a copy of the event whose facilities can be read without the stack.
    static event readable(call_handle& of, const event& e) {
        event copy = e.clone();
        if (packet_list* facilities = sig_facilities_of(copy))
            *facilities = event_to_packet(of.decode(*facilities));
        return copy;
    }
    void take_call_event(conversation& of, event& e) {
        of.events.push_back(readable(of.handle, e));
        if (const auto* told = of.events.back().as<sig_event_facility>()) {
            for (const event& facility : fty_packets_to_events(told->facilities)) {
                if (const auto* result = facility.as<fty_event_ct_identify_result>())
                    of.identity = result->id;
                if (facility.is<fty_event_remote_hold, fty_event_hold_notify>())
                    of.is_held = true;
                if (facility.is<fty_event_remote_retrieve, fty_event_retrieve_notify,
                                fty_event_ct_complete>()) // the new party isn't on hold
                    of.is_held = false;
            }
        } else if (const auto* asked = e.as<sig_event_channels>()) {
            if (asked->media.command == channels_command::proposal)
                of.handle.send(sig_event_channels{own_media(channels_command::select)});
            else if (asked->media.command == channels_command::request)
                of.handle.send(sig_event_channels{own_media(channels_command::proposal)});
        } else if (e.is<sig_event_conn, sig_event_conn_ack>()) {
            of.connected = true;
        } else if (e.is<sig_event_disc>()) {
            of.handle.send(sig_event_rel{});
        } else if (e.is<sig_event_rel>()) {
            of.handle.close();
            of.ear.descriptor = {};
            of.over = true;
        }
    }

    const uint8_t keying_;
    const uint32_t call_options_;
    shared_signaling line_;
    call_handle listener_;
    std::list<conversation> calls_;
    bool registered_ = false;
    std::deque<event> offers_;
};

} // namespace tarv_os
