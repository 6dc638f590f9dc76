// Two phones whose calls are connected by a device that redirects their media.
#include "common/lib/enum_words.h"
#include "test/unit/protocol/h323/channel/channel_rig.h"

#include <random>

using namespace tarv_os;

namespace {

const struct {
    const char* name;
    h323_media_settings settings;
} phone_kinds[] = {{"efc", {.tunneling = true, .fast_start = true}},
                   {"fast", {.tunneling = true, .fast_start = true, .no_efc = true}},
                   {"slow", {.tunneling = true}},
                   {"tcp", {}}};

enum class move : uint8_t { transit, relay, local, remote, remote_late };
constexpr enum_words<move> move_names{"transit", "relay", "local", "remote", "remote_late"};

class two_calls {
public:
    two_calls(h323_media_settings caller, h323_media_settings called) {
        anna.settings = caller;
        bert.settings = called;
        rig.wire(anna, in);
        rig.wire(out, bert);
    }

    void call(move how) {
        join(how);
        rig.answers_with(bert, rig.own_media());
        anna.order(leg::setup, {rig.own_media(), channels_command::proposal});
        serial_queue_run();
        check(how);
    }

    void move_media(move how) {
        for (leg* end : {&in, &out})
            end->tell(channel_event_pause{});
        serial_queue_run();
        if (how == move::transit || how == move::relay) {
            join(how);
        } else {
            play(in, how, 4000);
            play(out, how, 4002);
        }
        for (leg* end : {&in, &out})
            end->tell(channel_event_unpause{});
        serial_queue_run();
    }

    // Passes all events from one leg to the other.
    void join(move how) {
        const auto retyped = [=](packet& descriptor) {
            if (how == move::relay)
                channels_packet_set_type(descriptor, channels_type::relay);
        };
        for (const auto& [from, to] : {std::pair{&in, &out}, std::pair{&out, &in}})
            from->logic = [=, to = to](event& e) {
                if (auto* message = e.as<leg::heard_event>()) {
                    retyped(message->media.channels);
                    to->order(message->what, message->media);
                } else if (auto* command = e.as<sig_event_channels>()) {
                    retyped(command->media.channels);
                    to->order(leg::channels_facility, command->media);
                } else if (auto* done = e.as<channel_event_unpause_done>()) {
                    retyped(done->channels);
                    to->tell(std::move(e));
                } else if (e.is<channel_event_msg, channel_event_unpause_ack,
                                channel_event_unpause_start>()) {
                    to->tell(std::move(e));
                }
            };
    }

    void check(move how) {
        SCOPED_TRACE(move_names[how]);
        EXPECT_EQ(anna.alarms + in.alarms + out.alarms + bert.alarms, "");
        if (how == move::transit)
            return expect_joined(anna, bert);
        if (how == move::local || how == move::relay) {
            expect_joined(anna, in);
            return expect_joined(bert, out);
        }
        EXPECT_EQ(anna.sends_to(), (transport_address{far, 4000}));
        EXPECT_EQ(bert.sends_to(), (transport_address{far, 4002}));
        EXPECT_EQ(first_port_of(in.heard.last<sig_event_channels>().media),
                  anna.receives_at().port);
        EXPECT_EQ(first_port_of(out.heard.last<sig_event_channels>().media),
                  bert.receives_at().port);
    }

    channel_rig rig;
    leg &anna = rig.add(), &in = rig.add(), &out = rig.add(), &bert = rig.add();

    static void expect_joined(const leg& a, const leg& b) {
        ASSERT_TRUE(a.rtp() && b.rtp());
        EXPECT_EQ(a.sends_to(), b.receives_at());
        EXPECT_EQ(b.sends_to(), a.receives_at());
    }

    // Plays the channel of the other leg, which has media in this device or in a SIP phone.
    static void play(leg& end, move how, uint16_t port) {
        const packet media =
            how == move::local
                ? channel_rig::own_media()
                : descriptor_of(channels_type::remote, {coder::g711a, coder::dtmf}, {far, port});
        end.logic = [&end, how, media](event& e) {
            if (const auto* ack = e.as<channel_event_unpause_ack>()) {
                const packet late = packet_from_type(channels_type::relay);
                end.tell(channel_event_unpause_done{ack->ref + 1, late}); // from a former party
                end.tell(channel_event_unpause_ack{1});
                end.tell(channel_event_unpause_start{ack->ref});
                end.tell(channel_event_unpause_done{
                    ack->ref,
                    how == move::remote_late ? packet_from_type(channels_type::remote) : media});
            } else if (e.is<channel_event_unpause_done>() && how == move::remote_late) {
                end.order(leg::channels_facility, {media, channels_command::proposal});
            }
        };
    }

private:
    static constexpr ip_addr far = ip_addr::v4(198, 51, 100, 1);
};

TEST(h323_unpause, media_follow_from_each_mode_to_every_other) {
    using enum move;
    constexpr move tour[] = {transit,     local,  local,   remote,  remote, transit,
                             remote_late, local,  transit, relay,   relay,  local,
                             relay,       remote, relay,   transit, transit};
    for (const auto& caller : phone_kinds)
        for (const auto& called : phone_kinds)
            for (const move first : {transit, relay}) {
                SCOPED_TRACE(lib_string("%s calls %s", caller.name, called.name));
                two_calls box(caller.settings, called.settings);
                box.call(first);
                for (const move& how : tour) {
                    ASSERT_FALSE(HasFailure());
                    SCOPED_TRACE(&how - tour);
                    box.move_media(how);
                    box.check(how);
                }
            }
}

// The media are redirected while Bert's phone rings, so Bert answers an outdated proposal.
TEST(h323_unpause, media_redirected_while_the_phone_rings_are_reconnected) {
    for (const auto& called : phone_kinds)
        for (const move how : {move::local, move::remote}) {
            SCOPED_TRACE(called.name);
            two_calls box(phone_kinds[0].settings, called.settings);
            box.in.logic = [&](event& e) {
                if (const auto* offer = e.as<leg::heard_event>()) {
                    box.in.order(leg::connect, {box.rig.own_media(), channels_command::select});
                    box.out.order(leg::setup, offer->media);
                }
            };
            box.anna.order(leg::setup, {box.rig.own_media(), channels_command::proposal});
            serial_queue_run();
            box.move_media(how);
            box.bert.order(leg::connect, {box.rig.own_media(), channels_command::select});
            serial_queue_run();
            box.check(how);
        }
}

// Both devices redirect their media as the phone answers, before H.245 begins.
TEST(h323_unpause, media_redirected_at_both_ends_are_reconnected) {
    channel_rig rig;
    leg &caller = rig.add(), &called = rig.add();
    caller.settings = called.settings = {.fast_start = true};
    rig.wire(caller, called);
    for (leg* end : {&caller, &called}) {
        two_calls::play(*end, move::local, 0);
        end->logic = [=, resume = end->logic, answered = false](event& e) mutable {
            if (e.is<sig_event_channels>() && !std::exchange(answered, true)) {
                end->tell(channel_event_pause{});
                end->tell(channel_event_unpause{});
            }
            resume(e);
        };
    }
    caller.order(leg::setup, {rig.own_media(), channels_command::proposal});
    serial_queue_run();
    called.order(leg::connect, {rig.own_media(), channels_command::select});
    serial_queue_run();
    two_calls::expect_joined(caller, called);
}

// Anna hears the tone of another phone before Bert answers. It begins with a PROGRESS, which can't
// announce extended fast connect.
TEST(h323_unpause, a_phone_can_answer_after_early_media_of_another_one) {
    for (const auto& caller : phone_kinds)
        for (const auto& called : phone_kinds) {
            SCOPED_TRACE(lib_string("%s calls %s", caller.name, called.name));
            two_calls box(caller.settings, called.settings);
            box.in.logic = [&](event& e) {
                if (const auto* offer = e.as<leg::heard_event>()) {
                    box.in.order(leg::progress, {box.rig.own_media(), channels_command::select});
                    box.out.order(leg::setup, offer->media);
                }
            };
            box.anna.order(leg::setup, {box.rig.own_media(), channels_command::proposal});
            serial_queue_run();
            box.bert.order(leg::connect, {box.rig.own_media(), channels_command::select});
            box.in.order(leg::connect, {});
            serial_queue_run();
            box.move_media(move::transit);
            box.check(move::transit);
        }
}

// When the calls are joined, Anna's call is unanswered, and the call to Bert hasn't started.
TEST(h323_unpause, calls_are_joined_before_their_first_media) {
    for (const auto& caller : phone_kinds)
        for (const auto& called : phone_kinds)
            for (const move how : {move::transit, move::relay}) {
                SCOPED_TRACE(lib_string("%s calls %s", caller.name, called.name));
                two_calls box(caller.settings, called.settings);
                box.anna.order(leg::setup, {box.rig.own_media(), channels_command::proposal});
                serial_queue_run();
                box.move_media(how);
                box.rig.answers_with(box.bert, box.rig.own_media());
                box.out.order(leg::setup, {});
                serial_queue_run();
                box.check(how);
                ASSERT_FALSE(HasFailure());
            }
}

TEST(h323_unpause, both_phones_can_hold_and_retrieve) {
    for (const auto& caller : phone_kinds)
        for (const auto& called : phone_kinds)
            for (const move how : {move::transit, move::relay}) {
                SCOPED_TRACE(lib_string("%s calls %s", caller.name, called.name));
                two_calls box(caller.settings, called.settings);
                box.call(how);
                for (const auto& [holders, at_once] : {std::pair{std::vector{&box.anna}, false},
                                                       {{&box.bert}, false},
                                                       {{&box.anna, &box.bert}, false},
                                                       {{&box.anna, &box.bert}, true}}) {
                    for (leg* phone : holders) {
                        phone->tell(channel_event_pause{});
                        if (!at_once)
                            serial_queue_run();
                    }
                    serial_queue_run();
                    for (leg* phone : holders) {
                        phone->tell(channel_event_unpause_done{.channels = box.rig.own_media()});
                        serial_queue_run();
                    }
                    box.check(how);
                    ASSERT_FALSE(HasFailure());
                }
            }
}

// Anna holds the call while the device redirects it. The new party must hear her when she
// retrieves.
TEST(h323_unpause, a_call_redirected_on_hold_is_connected_when_the_phone_retrieves_it) {
    using enum move;
    for (const auto& caller : phone_kinds)
        for (const auto& called : phone_kinds)
            for (const move how : {transit, relay, local}) {
                SCOPED_TRACE(lib_string("%s calls %s", caller.name, called.name));
                two_calls box(caller.settings, called.settings);
                box.call(transit);
                box.anna.tell(channel_event_pause{});
                serial_queue_run();
                box.move_media(how);
                box.anna.tell(channel_event_unpause_done{.channels = box.rig.own_media()});
                serial_queue_run();
                box.check(how);
                ASSERT_FALSE(HasFailure());
            }
}

// The SIP phone gets an answer at once, although Anna has no media until she retrieves the call.
TEST(h323_unpause, a_sip_phone_may_renegotiate_while_the_h323_phone_holds) {
    using enum channels_command;
    const call_media offer{descriptor_of(channels_type::remote, {coder::g711a}), proposal};
    for (const auto& kind : std::span(phone_kinds).subspan(1))
        for (const call_media& asked : {offer, call_media{.command = request}}) {
            SCOPED_TRACE(kind.name);
            two_calls box(kind.settings, kind.settings);
            box.call(move::transit);
            box.anna.tell(channel_event_pause{});
            serial_queue_run();
            box.move_media(move::remote_late);
            box.in.heard.forget();
            box.in.order(leg::channels_facility, asked);
            serial_queue_run();
            EXPECT_EQ(box.in.heard.last<sig_event_channels>().media.command, close);
            box.anna.tell(channel_event_unpause_done{.channels = box.rig.own_media()});
            serial_queue_run();
            box.check(move::remote_late);
        }
}

// Without an answer, a SIP phone would wait for two seconds.
TEST(h323_unpause, a_relay_answers_new_media_of_a_sip_phone_at_once) {
    using enum channels_command;
    const auto media_with = [](uint16_t coder) {
        return call_media{descriptor_of(channels_type::relay, {coder}), proposal};
    };
    const struct {
        call_media asked;
        channels_command answer;
        media_refusal refusal;
    } cases[] = {{media_with(coder::g711a), select, media_refusal::none},
                 {media_with(coder::g722), select, media_refusal::refused},
                 {{.command = request}, proposal, media_refusal::none}};
    for (const auto& kind : {phone_kinds[1], phone_kinds[3]})
        for (const bool phone_holds : {false, true})
            for (const auto& [asked, answer, refusal] : cases) {
                SCOPED_TRACE(lib_string("%s%s", kind.name, phone_holds ? ", holds" : ""));
                two_calls box(kind.settings, kind.settings);
                box.call(move::relay);
                if (phone_holds)
                    box.bert.tell(channel_event_pause{});
                serial_queue_run();
                box.out.logic = {};
                box.out.heard.forget();
                box.out.order(leg::channels_facility, asked);
                serial_queue_run();
                ASSERT_EQ(box.out.heard.received(), "SIG_CHANNELS");
                const call_media& given = box.out.heard.last<sig_event_channels>().media;
                EXPECT_EQ(given.command, answer);
                EXPECT_EQ(given.refusal, refusal);
            }
}

// Between two PBXs, each with a SIP phone.
TEST(h323_unpause, sip_phones_at_both_ends_may_move_their_media_at_the_same_time) {
    const auto media_at = [](uint16_t port) {
        return descriptor_of(channels_type::remote, {coder::g711a},
                             {ip_addr::v4(198, 51, 100, 1), port});
    };
    for (const auto& kind : std::span(phone_kinds).subspan(1)) {
        SCOPED_TRACE(kind.name);
        channel_rig rig;
        leg &one = rig.add(), &other = rig.add();
        one.settings = other.settings = kind.settings;
        rig.connect(one, other, media_at(4000), media_at(4002));
        one.order(leg::channels_facility, {media_at(5000), channels_command::proposal});
        other.order(leg::channels_facility, {media_at(5002), channels_command::proposal});
        serial_queue_run();
        EXPECT_EQ(first_port_of(one.heard.last<sig_event_channels>().media), 5002);
        EXPECT_EQ(first_port_of(other.heard.last<sig_event_channels>().media), 5000);
    }
}

// Bert's phone lacks extended fast connect. Another one that supports it takes its place while Anna
// holds the call.
TEST(h323_unpause, a_phone_that_holds_returns_to_extended_fast_connect) {
    two_calls box(phone_kinds[0].settings, phone_kinds[1].settings);
    box.call(move::transit);
    box.anna.tell(channel_event_pause{});
    serial_queue_run();
    box.in.order(leg::channels_facility,
                 {packet_from_type(channels_type::h323efc), channels_command::request});
    serial_queue_run();
    box.anna.tell(channel_event_unpause_done{.channels = box.rig.own_media()});
    serial_queue_run();
    const call_media& offer = box.in.heard.last<sig_event_channels>().media;
    ASSERT_EQ(offer.command, channels_command::proposal);
    EXPECT_EQ(first_port_of(offer), box.anna.receives_at().port);
}

// While Anna's phone is on hold, its party is replaced by one that lacks extended fast connect. A
// proposal would then get no answer.
TEST(h323_unpause, a_phone_on_hold_learns_that_extended_fast_connect_has_ended) {
    two_calls box(phone_kinds[0].settings, phone_kinds[0].settings);
    box.call(move::transit);
    box.anna.receive_h245(h245_encode(h245_capability_set{}));
    box.in.order(leg::channels_facility,
                 {packet_from_type(channels_type::h323), channels_command::select});
    serial_queue_run();
    box.anna.tunneled.clear();
    box.anna.tell(channel_event_pause{});
    box.anna.tell(channel_event_unpause_done{.channels = box.rig.own_media()});
    serial_queue_run();
    ASSERT_FALSE(box.anna.tunneled.empty());
    const auto* set = std::get_if<h245_capability_set>(&box.anna.tunneled.front());
    EXPECT_TRUE(set && !set->table.empty());
}

// While Bert's phone rings, it gets a capability set of Anna's. It never acknowledges the set,
// because it answers with extended fast connect.
TEST(h323_unpause, media_follow_when_a_capability_set_was_not_acknowledged) {
    two_calls box(phone_kinds[0].settings, phone_kinds[2].settings);
    box.join(move::transit);
    box.anna.order(leg::setup, {box.rig.own_media(), channels_command::proposal});
    serial_queue_run();
    box.bert.order(leg::alerting, {});
    serial_queue_run();
    box.bert.order(leg::connect, {box.rig.own_media(), channels_command::select});
    serial_queue_run();
    box.check(move::transit);

    box.out.logic = [&](event& e) { // plays a leg whose phone lacks extended fast connect
        const auto* ack = e.as<channel_event_unpause_ack>();
        if (!ack)
            return;
        box.out.tell(channel_event_unpause_ack{1});
        box.out.tell(channel_event_unpause_start{ack->ref});
        box.out.tell(channel_event_unpause_done{ack->ref, packet_from_type(channels_type::h323)});
    };
    box.out.tell(channel_event_unpause{});
    serial_queue_run();
    box.move_media(move::local);
    ASSERT_TRUE(box.out.rtp());
    EXPECT_EQ(box.out.sends_to(), box.bert.receives_at());
}

// A conference at another PBX answers, and requests an offer, before Anna's call is joined with it.
TEST(h323_unpause, a_party_that_has_requested_an_offer_early_still_gets_one) {
    for (const auto& caller : phone_kinds) {
        SCOPED_TRACE(caller.name);
        two_calls box(caller.settings, phone_kinds[0].settings);
        box.rig.answers_with(box.in, box.rig.own_media());
        box.anna.order(leg::setup, {box.rig.own_media(), channels_command::proposal});
        box.bert.logic = [&](event& e) {
            if (!e.is<leg::heard_event>())
                return;
            box.bert.order(leg::connect,
                           {packet_from_type(channels_type::remote), channels_command::select});
            box.bert.order(leg::channels_facility, {.command = channels_command::request});
        };
        box.out.tell(channel_event_pause{});
        box.out.order(leg::setup, {});
        serial_queue_run();
        box.move_media(move::transit);
        const call_media& offer = box.bert.heard.last<sig_event_channels>().media;
        EXPECT_EQ(offer.command, channels_command::proposal);
        EXPECT_EQ(first_port_of(offer), box.anna.receives_at().port);
        EXPECT_TRUE(
            channels::decode(offer.channels).find_coder(coder::g711u)); // not only one codec
    }
}

// Bert's line answers without media and then requests an offer, as a conference does. Only this
// request tells the caller's leg that it is a relay.
TEST(h323_unpause, a_conference_behind_a_relay_is_connected) {
    const transport_address device{ip_addr::v4(198, 51, 100, 1), 4000};
    const auto answer = [](packet media) { return call_media{media, channels_command::select}; };
    for (const auto& caller : phone_kinds) {
        SCOPED_TRACE(caller.name);
        two_calls box(caller.settings, phone_kinds[0].settings);
        box.join(move::relay);
        box.bert.logic = [&](event& e) {
            if (e.is<leg::heard_event>()) {
                box.bert.order(leg::connect, answer(packet_from_type(channels_type::remote)));
                box.bert.order(leg::channels_facility, {.command = channels_command::request});
            } else if (const auto* offer = e.as<sig_event_channels>();
                       offer && offer->media.command == channels_command::proposal) {
                box.bert.order(
                    leg::channels_facility,
                    answer(descriptor_of(channels_type::remote, {coder::g711a}, device)));
            }
        };
        box.anna.order(leg::setup, {box.rig.own_media(), channels_command::proposal});
        serial_queue_run();
        ASSERT_TRUE(box.anna.rtp() && box.in.rtp());
        EXPECT_EQ(box.anna.sends_to(), box.in.receives_at());
        EXPECT_EQ(box.in.sends_to(), box.anna.receives_at());
        EXPECT_EQ(box.out.sends_to(), device);
    }
}

// Bert's phone can't be notified of new media, and keeps the media of its answer.
TEST(h323_unpause, a_phone_without_h245_is_heard_again) {
    for (const auto& caller : {phone_kinds[0], phone_kinds[1]}) {
        SCOPED_TRACE(caller.name);
        two_calls box(caller.settings, {.fast_start = true, .no_efc = true, .plain_peer = true});
        box.out.settings = box.bert.settings;
        box.call(move::transit);
        for (int times = 0; times < 2; ++times) {
            box.move_media(move::local);
            EXPECT_EQ(box.out.sends_to(), box.bert.receives_at());
            box.move_media(move::transit);
            box.check(move::transit);
        }
        box.out.ended = box.bert.ended = true; // these legs had no H.245 session
    }
}

// The media are redirected while Bert's phone rings. Only its answer shows that it has no H.245.
TEST(h323_unpause, a_phone_without_h245_is_heard_when_it_answers) {
    two_calls box(phone_kinds[0].settings,
                  {.fast_start = true, .no_efc = true, .plain_peer = true});
    box.out.settings = box.bert.settings;
    box.join(move::transit);
    box.anna.order(leg::setup, {box.rig.own_media(), channels_command::proposal});
    serial_queue_run();
    box.bert.order(leg::alerting, {box.rig.own_media(), channels_command::select});
    serial_queue_run();
    box.move_media(move::local);
    box.bert.order(leg::connect, {});
    serial_queue_run();
    EXPECT_TRUE(box.out.rtp() && box.out.sends_to() == box.bert.receives_at());
    box.out.ended = box.bert.ended = true; // these legs had no H.245 session
}

// After any messages in any order, every channel must come to rest and can be closed.
TEST(h323_unpause, survives_random_messages) {
    const h245_media alaw{coder::g711a, 20};
    const h245_message strays[] = {
        h245_capability_set{},
        h245_capability_set{1, {{0, h245_capability::kind::media, alaw}}, {{0, 9}}},
        h245_capability_request{},
        h245_determination{60, 1},
        h245_determination_ack{true},
        h245_determination_reject{},
        h245_open_channel{.data = h245_media{coder::t38udp}},
        h245_open_ack{},
        h245_open_reject{},
        h245_close_channel{},
        h245_close_ack{},
        h245_close_request{},
        h245_mode_request{1, coder::t38udp},
        h245_mode_ack{}};
    for (unsigned seed = 0; seed < 300; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        const auto any = [&](auto& choices) -> auto& {
            return choices[random() % std::size(choices)];
        };
        two_calls box(any(phone_kinds).settings, any(phone_kinds).settings);
        leg* const legs[] = {&box.anna, &box.in, &box.out, &box.bert};
        box.join(static_cast<move>(random() % 2));
        box.rig.answers_with(box.bert, box.rig.own_media());
        box.anna.order(leg::setup, {box.rig.own_media(), channels_command::proposal});
        for (int step = 0; step < 30; ++step) {
            leg& end = *any(legs);
            const packet media = descriptor_of(static_cast<channels_type>(random() % 6),
                                               std::vector<uint16_t>(random() % 2, coder::g711a));
            const std::function<void()> actions[] = {
                [&] { end.receive_h245(h245_encode(any(strays))); },
                [&] { box.move_media(static_cast<move>(random() % 5)); },
                [&] { end.tell(channel_event_pause{static_cast<uint16_t>(random() % 2)}); },
                [&] { end.tell(channel_event_unpause{}); },
                [&] {
                    end.tell(channel_event_unpause_done{0, media});
                },
                [&] { end.tell(channel_event_init{{.coder = coder::t38udp, .fax = true}}); },
                [&] {
                    end.order(leg::channels_facility,
                              {media, static_cast<channels_command>(random() % 5)});
                },
                serial_queue_run};
            any(actions)();
        }
        serial_queue_run();
        for (leg* end : legs)
            end->ended = true; // the leg's peer may have lost the H.245 session
    }
}

} // namespace
