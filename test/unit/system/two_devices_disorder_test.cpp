#include "test/unit/rig/disorder.h"
#include "test/unit/system/outside_line.h"

namespace tarv_os {
namespace {

// Three people call, hold and transfer each other at random, half of them over a bad cable.
// Attackers scan the ports of both devices and place calls without a registration. At the end all
// connected parties must hear each other if the cable was good, and after they have hung up no
// object may be left.
class phones_in_disorder : public chance {
public:
    enum class third_phone : bool { at_the_pbx, outside };

    explicit phones_in_disorder(unsigned seed, third_phone carl = third_phone::at_the_pbx)
        : chance(seed), cable_is_sound_(seed % 2),
          is_ip6_(seed % 8 < 2 && carl == third_phone::at_the_pbx),
          rig_(is_ip6_ ? ip_version::ip6 : ip_version::ip4,
               cable_is_sound_ && carl == third_phone::at_the_pbx && one_in(3) ? "TCP" : "") {
        add_phone(rig_.first, "anna", "hers");
        add_phone(rig_.second, "bob", "his");
        if (carl == third_phone::at_the_pbx)
            add_phone(rig_.first, "carl", "own");
        else
            phones_.emplace_back(new desk_phone(line_.emplace(rig_).add_phone()));
        attacker_.emplace(rig_.first.stack(pick({phone_stack::sip, phone_stack::h323})),
                          signaling_config{.addr = address_of(2)});
        before_ = alive();
        if (!cable_is_sound_)
            rig_.cable.fate = [this] {
                using enum datagram_fate;
                return is_cut_ ? lost : one_in(50) ? pick({lost, duplicated, reordered}) : arrives;
            };
    }

    void step() {
        act(*one_of(phones_));
        if (one_in(4))
            intrude();
        is_cut_ = one_in(60);
        run_for(is_cut_ ? below(1000) : pick<size_t>({0, 1, 5, below(200)}));
    }
    void wind_up() {
        rig_.cable.fate = {};
        scans_.clear();
        for (int round = 0; round < 5; ++round) { // after a transfer, a user may be called back
            for (desk_phone* phone : phones()) {
                while (phone->offers())
                    phone->ring();
                for (conversation* call : phone->open_calls())
                    if (!call->connected)
                        phone->hang_up(*call);
            }
            run_for(10 * ticks_per_second);
        }
        if (cable_is_sound_)
            all_speak();
        for (desk_phone* phone : phones())
            for (conversation* call : phone->open_calls())
                phone->hang_up(*call);
        EXPECT_EQ(alive(), before_);
        for (desk_phone* phone : phones())
            EXPECT_TRUE(phone->open_calls().empty());
    }

private:
    using conversation = desk_phone::conversation;

    std::string alive() {
        if (line_) {
            run_for(600 * ticks_per_second); // waits for the last call record
            line_->forget_records();
        }
        return rig_.alive();
    }
    void add_phone(const networked_device& in, const char* name, const char* password) {
        const auto stack = pick({phone_stack::sip, phone_stack::h323});
        const auto keying =
            pick<uint8_t>({srtp_keying::no_srtp, srtp_keying::sdes, srtp_keying::dtls});
        phones_.emplace_back(new desk_phone(rig_.add_phone(in, stack, name, password, keying)));
    }
    std::vector<desk_phone*> phones() const {
        std::vector<desk_phone*> all;
        for (const auto& phone : phones_)
            all.push_back(phone.get());
        return all;
    }

    void act(desk_phone& phone) {
        const char* const number = pick({"10", "20", line_ ? "0777" : "30", "99", ""});
        if (phone.offers() && one_in(2))
            return one_in(5) ? phone.refuse() : void(phone.ring());
        const std::vector<conversation*> calls = phone.open_calls();
        if (calls.empty() || (calls.size() < 3 && one_in(6)))
            return void(phone.dial(number));
        conversation &call = *one_of(calls), &other = *one_of(calls);
        if (one_in(8))
            phone.hang_up(call);
        else if (call.rings)
            phone.pick_up(call);
        else if (call.connected && !call.is_held && !other.is_held)
            use_services(phone, call, other, number);
    }

    void use_services(desk_phone& phone, conversation& call, conversation& other,
                      const char* number) {
        if (one_in(8) && !call.holds)
            return phone.transfer(call, number);
        if (&call != &other && one_in(4))
            return other.identity ? phone.join(call, other) : phone.identify(other);
        call.holds ? phone.retrieve(call) : phone.hold(call);
        run_for(20); // in SIP, two parties can't start a hold at the same time
    }

    ip_addr address_of(int device) const {
        return addr_of(lib_string("%s%u", is_ip6_ ? "2001:db8::" : "198.51.100.", device).c_str());
    }

    // Attacks the ports that a device has opened last, which belong to calls being set up.
    void intrude() {
        if (one_in(4) && attacker_->open_calls().empty())
            return void(attacker_->dial(pick({"10", "20", ""})));
        if (!scans_.empty() && one_in(2)) {
            socket_end& scan = *one_of(scans_);
            if (str::contains(scan.received(), "CONNECT_COMPLETE"))
                scan.send(
                    socket_event_send{packet(pick({"", "GET / HTTP/1.0\r\n\r\n", "\3\0\0\7"}))});
            else
                std::erase_if(scans_, [&](const auto& each) { return each.get() == &scan; });
            return;
        }
        const int device = pick({1, 2});
        socket_provider& there = (device == 1 ? rig_.first : rig_.second).net();
        const uint16_t next_port = socket_end(there, socket_type::stream).bind(0);
        scans_.emplace_back(new socket_end(rig_.first.net(), socket_type::stream))
            ->send(socket_event_connect{
                .addr = address_of(device),
                .port = one_in(4) ? pick<uint16_t>({1720, 5060})
                                  : static_cast<uint16_t>(next_port - 1 - below(6))});
    }

    // Each party sends its own letter. Checks that it receives only the letters of the parties
    // connected to it.
    void all_speak() {
        std::vector<conversation*> all;
        for (desk_phone* phone : phones())
            for (conversation* call : phone->open_calls()) {
                all.push_back(call);
                if (call->holds)
                    phone->retrieve(*call);
                run_for(ticks_per_second);
            }
        constexpr size_t frames = 50;
        const auto letter_of = [](size_t n) { return static_cast<char>('a' + n); };
        for (size_t n = 0; n < all.size(); ++n) {
            all[n]->ear.played.clear();
            all[n]->ear.to_send = std::string(frames, letter_of(n));
        }
        for (size_t frame = 0; frame < frames + 10; ++frame) {
            for (conversation* call : all)
                call->ear.tick();
            run_for(1);
        }
        const auto hears = [&](size_t listener, size_t speaker) {
            return std::ranges::count(all[listener]->ear.played, letter_of(speaker)) > 30;
        };
        for (size_t n = 0; n < all.size(); ++n) {
            size_t other = 0;
            while (other < all.size() && !(hears(n, other) && hears(other, n)))
                ++other;
            EXPECT_TRUE(other < all.size() && !all[n]->is_held) << all[n]->ear.played;
        }
    }

    const bool cable_is_sound_;
    const bool is_ip6_;
    bool is_cut_ = false;
    two_devices rig_;
    std::optional<outside_line> line_;
    std::vector<std::unique_ptr<desk_phone>> phones_;
    std::optional<desk_phone> attacker_;
    std::vector<std::unique_ptr<socket_end>> scans_;
    std::string before_;
};

struct phones_and_a_gateway : phones_in_disorder {
    explicit phones_and_a_gateway(unsigned seed) : phones_in_disorder(seed, third_phone::outside) {}
};

} // namespace

TEST(two_devices_disorder, all_connected_parties_hear_each_other_and_no_objects_remain) {
    play_at_random<phones_in_disorder>(40, 60, {});
}

TEST(two_devices_disorder, also_if_one_of_them_is_behind_a_gateway) {
    play_at_random<phones_and_a_gateway>(40, 60, {});
}

} // namespace tarv_os
