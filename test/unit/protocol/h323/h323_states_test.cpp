// A call may end in any way and in any state: each side must get one SIG_REL, and no object may be
// left.
#include "common/media/media_channel.h"
#include "common/protocol/h323/h450/h450_entity.h"
#include "test/unit/protocol/h323/h323_stories.h"
#include "test/unit/rig/disorder.h"

using namespace tarv_os;

namespace {

// An endpoint and its gatekeeper, with calls in both directions.
struct registered_pair : h323_rig {
    explicit registered_pair(uint64_t options = 0)
        : phone(a.add_line({.addr = b.addr,
                            .voip_type = voip_type::reg_endpoint,
                            .alias = h323_aliases("anna"),
                            .options = options})) {}

    static sig_event_setup setup() {
        return {.reference = 1, .media = app_media(channels_command::proposal)};
    }
    static call_media answer() { return app_media(channels_command::select, 5000); }

    template <class Request>
    void lose() {
        loses = [](auto& message, auto&) { return std::holds_alternative<Request>(message.body); };
    }

    // Reacts to events that a call layer must always answer.
    void follow() {
        for (h323_device* box : {&a, &b})
            for (app_line& line : box->lines)
                for (app_call& call : line.calls)
                    if (str::contains(call.channel.received(), "PH-DEACTIVATE"))
                        call.close_channel();
    }

    app_line& office = *b.add_gatekeeper().line;
    app_line& phone;
};

template <class E>
size_t count_of(const app_call& call) {
    return std::ranges::count_if(call.events, [](const event& e) { return e.is<E>(); });
}

struct call_in_a_state : registered_pair {
    void out() { caller = &phone.dial(setup()); }
    void taken() {
        out();
        callee = &office.accept();
    }
    void answered_by(event e) {
        taken();
        callee->send(std::move(e));
    }
    void active() { answered_by(sig_event_conn{.media = answer()}); }

    app_call* caller = nullptr;
    app_call* callee = nullptr;
};

TEST(h323_states, each_side_gets_one_release) {
    using story = call_in_a_state;
    const std::pair<const char*, void (*)(story&)> states[] = {
        {"26", [](story& s) { s.lose<ras::admission_request>(), s.out(); }},
        {"1 and 6", [](story& s) { s.taken(); }},
        {"2 and 25", [](story& s) { s.answered_by(sig_event_setup_ack{}); }},
        {"3 and 9", [](story& s) { s.answered_by(sig_event_call_proc{}); }},
        {"4 and 7", [](story& s) { s.answered_by(sig_event_alert{.media = s.answer()}); }},
        {"10", [](story& s) { s.active(); }},
        {"11 and 12", [](story& s) { s.active(), s.caller->send(sig_event_disc{}); }},
        {"29 to come", [](story& s) { s.active(), s.lose<ras::disengage_request>(); }},
        {"awaiting the channel", [](story& s) { s.answered_by(sig_event_conn{}); }},
        {"34",
         [](story& s) {
             s.lose<ras::admission_request>();
             s.caller = &s.office.dial(s.setup());
             s.callee = &s.phone.accept();
             s.callee->send(sig_event_alert{});
         }},
    };
    const std::pair<const char*, void (*)(story&)> ends[] = {
        {"caller", [](story& s) { s.caller->send(sig_event_rel{}); }},
        {"callee", [](story& s) { (s.callee ? s.callee : s.caller)->send(sig_event_rel{}); }},
        {"both at once",
         [](story& s) {
             s.caller->send(s.caller->partner, sig_event_disc{});
             (s.callee ? s.callee : s.caller)->send(sig_event_disc{});
         }},
        {"network", [](story& s) { s.net.unplug(s.b.addr), s.net.plug_in(s.b.addr); }},
    };
    for (const auto& [state, reach] : states) {
        for (const auto& [by, end] : ends) {
            SCOPED_TRACE(lib_string("state %s, ended by %s", state, by));
            story s;
            reach(s);
            end(s);
            for (int second = 0; second < 45; ++second, run_for(ticks_per_second))
                s.follow();
            for (const app_call* side : {s.caller, s.callee})
                EXPECT_EQ(side ? count_of<sig_event_rel>(*side) : 1, 1u) << (side == s.caller);
            EXPECT_TRUE(mem_client_count_is("h323_socket", 0));
            s.close_all();
            EXPECT_EQ(s.alive(), "");
        }
    }
}

// Both call layers act at random, while the network loses, duplicates and damages messages, media
// are refused, messages don't fit, a neighbour never answers, and attackers scan all ports.
class h323_players : chance, registered_pair {
public:
    explicit h323_players(unsigned seed)
        : chance(seed), registered_pair(seed % 2 ? +voip_option::ras_over_h225 : 0) {
        for (app_line* line : {&phone, &office})
            if (one_in(3))
                line->call_options = pick<uint32_t>({0, call_option::faststart});
        loses = [this](auto&, memory_datagram& datagram) {
            if (one_in(12))
                garble(datagram.data, 0);
            return one_in(8);
        };
        net.watch_streams = [this](const memory_datagram& sent) {
            if (packet shared = sent.data; one_in(25))
                garble(shared, 4);
        };
        if (one_in(3))
            rtp_channels = [](media_user&, const rtp_channel_config&, const media_services&) {
                return static_cast<media_channel*>(nullptr);
            };
        deaf_.listen(1720);
        a.provider().tune(to_deaf_.sig(), {.connections = pick({connection_policy::close,
                                                                connection_policy::keep})});
    }
    ~h323_players() { rtp_channels = real_media_; }

    void step() {
        app_line& line = one_in(5) ? to_deaf_ : one_in(2) ? phone : office;
        switch (below(12)) {
        case 0:
        case 1: {
            sig_event_setup call = setup();
            if (one_in(4))
                call.media = app_media(channels_command::proposal, 0, channels_type::local);
            call.reference = b.registrars.front().last_reference;
            line.dial(call, with_channel{!one_in(4)});
            return;
        }
        case 2:
            one_in(4) ? accept_without_user(line) : void(line.accept(with_channel{!one_in(4)}));
            return;
        case 3:
            return run_for(pick({1u, 50u, 200u, 1500u}));
        case 4:
            return one_in(2) ? follow() : one_in(3) ? scan_ports() : disturb();
        default:
            if (!line.calls.empty())
                act(one_of(line.calls));
        }
    }

    void wind_up() {
        unknown_hosts_.clear();
        net.is_jammed = false;
        loses = nullptr;
        net.watch_streams = nullptr;
        // When a side has rejected all offers and released all its calls, nothing of them may be
        // left, whether the other side answers or not.
        for (app_line* line : {&phone, &office, &to_deaf_}) {
            for (size_t offered = 0; offered < line->listener.events.size(); ++offered)
                line->listener.send(sig_event_accept{});
            for (app_call& call : line->calls)
                call.send(sig_event_rel{});
        }
        for (int second = 0; second < 45; ++second, run_for(ticks_per_second))
            follow();
        EXPECT_EQ(running_calls(), "");
        deaf_.reset();
        close_all();
        run_for(200 * ticks_per_second);
    }

private:
    void garble(packet& octets, int from) {
        packet_cursor at;
        octets.read(at, nullptr, from + static_cast<int>(below(octets.length() - from)));
        const auto wrong = static_cast<uint8_t>(below(256));
        octets.write(at, &wrong, 1);
    }

    // Plays attackers that try all ports of a range. Their connections stay open for a while, and
    // may send data.
    void scan_ports() {
        if (unknown_hosts_.size() > 5)
            unknown_hosts_.pop_front();
        const ip_addr& target = one_in(2) ? a.addr : b.addr;
        for (uint16_t port = 32768; port < 32800; ++port) {
            memory_peer& unknown_host = unknown_hosts_.emplace_back(outside_);
            if (unknown_host.connect({target, port}) && one_in(2))
                unknown_host.write(
                    bytes(pick({"03 00 00 07 09 00 05", "03 00 00 04 00", "47 45 54 20 2f"})));
            if (!unknown_host.connected())
                unknown_hosts_.pop_back();
        }
    }

    void disturb() {
        event_recorder<>& gatekeeper = b.registrars.front();
        switch (below(7)) {
        case 0:
            net.unplug(b.addr);
            return net.plug_in(b.addr);
        case 1:
            return gatekeeper.send(
                ras_event_registration_verify{.unregister = one_in(3), .poll_now = one_in(2)});
        case 2:
            return phone.send(one_in(3) ? event(ras_event_stop{}) : ras_event_start{});
        case 3:
            return phone.send(ras_event_tarvelonics_data{.data = packet(std::string(700, 'x'))});
        case 4:
            net.is_jammed = !net.is_jammed;
            return;
        default:
            return (one_in(2) ? phone : to_deaf_)
                .send(one_in(2) ? event(sig_event_facility{}) : sig_event_status_inq{});
        }
    }

    void accept_without_user(app_line& line) {
        const bool connect = one_in(2);
        answered_without_user_ += connect;
        line.listener.send(sig_event_accept{.connect = connect});
    }

    void act(app_call& call) {
        const call_media media = one_in(3) ? call_media{} : answer();
        packet_list facilities;
        if (one_in(10))
            facilities.add(too_long());
        event all[] = {sig_event_setup_ack{},
                       sig_event_call_proc{media},
                       sig_event_alert{.media = media},
                       sig_event_progress{.media = media},
                       sig_event_conn{.media = media},
                       sig_event_conn{.facilities = facilities, .media = media},
                       sig_event_channels{media},
                       sig_event_info{.cdpn = number("1")},
                       sig_event_facility{},
                       sig_event_user_info{},
                       sig_event_status_inq{},
                       sig_event_disc{.in_band_info = one_in(2)},
                       sig_event_rel{.facilities = facilities},
                       setup()};
        if (one_in(15))
            one_in(2) ? call.close() : call.close_channel();
        else
            call.send(std::move(one_of(all)));
    }

    // Lists the existing calls. Leaves out calls that our side can't end: a status enquiry (38),
    // and calls answered without a call user. If the caller's RELEASE COMPLETE is damaged, they
    // stay active (10), or disconnected by the caller (12).
    std::string running_calls() const {
        int without_user = answered_without_user_;
        packet all;
        mem_client_dump("h323_call", all);
        const std::string dump = all.str();
        std::string running;
        for (std::string_view rest = dump; !rest.empty();) {
            const std::string_view line = str::take_line(rest);
            const bool has_no_user =
                str::contains(line, "state=10 user=0") || str::contains(line, "state=12 user=0");
            if (str::contains(line, "state=") && !str::contains(line, "state=0 ") &&
                !str::contains(line, "state=38 ") && !(has_no_user && without_user-- > 0))
                running.append(line) += '\n';
        }
        return running;
    }

    static packet too_long() {
        packet operation(std::string(70000, 'x'));
        operation.set_sort_key(h450_standard_key);
        return operation;
    }

    const rtp_channel_factory real_media_ = rtp_channels;
    memory_peer deaf_{net.add_host("DEAF", ip_addr::v4(192, 0, 2, 77))};
    app_line& to_deaf_ = a.add_line({.addr = ip_addr::v4(192, 0, 2, 77)});
    memory_host& outside_ = net.add_host("STRANGER", ip_addr::v4(192, 0, 2, 66));
    std::list<memory_peer> unknown_hosts_;
    int answered_without_user_ = 0;
};

TEST(h323_states, leaves_no_objects_after_random_events) {
    play_at_random<h323_players>(200, 120,
                                 {"h323_signaling", "h323_socket", "h323_call", "h323_call_user",
                                  "h323_channel", "h323_gk_user", "h323_ras_client"});
}

} // namespace
