// Simulated phones that reach their PBX over a network, through real SIP and H.323 stacks. A story
// uses them like other simulated phones.
//
//     office_network network(rig);
//     network.give_phone(anna, phone_kind::h323);
#pragma once

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/voip/call_handle.h"
#include "common/voip/channel_event.h"
#include "common/voip/ph_event.h"
#include "common/voip/ras_event.h"
#include "common/voip/voip_options.h"
#include "test/stories/slow_network.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/pbx_rig.h"

namespace tarv_os {

// Passes events between the calls of a simulated phone and those of a stack, which also has the
// phone's media.
class phone_on_stack final : public serial {
public:
    phone_on_stack(voip_provider& stack, signaling_config account)
        : serial("ON-STACK"), phone_side_("PHONE"), listener_(*this, 0) {
        account.user = this;
        account.name = "PHONE";
        line_ = shared_signaling(*this, stack, *stack.create_voip_signaling(account));
        listener_.create_call(line_, 0, "LISTEN");
        listener_.send(sig_event_listen{});
        phone_side_.has_media = true;
        phone_side_.bind(*this, 0);
        for_dialled_ = phone_side_.create_call(*this, 0, 0, "LISTEN", false);
        send(*for_dialled_, sig_event_listen{});
        run_for(3 * ticks_per_second);
        if (!registered_)
            fail("a phone can't register");
    }
    ~phone_on_stack() override {
        listener_.send(sig_event_listen_cancel{});
        listener_.close();
        line_ = {};
        serial_queue_run();
    }

    pbx_phone phone() { return {&phone_side_}; }

private:
    struct connection {
        connection(phone_on_stack& owner, context_t number)
            : at_stack(owner, number),
              at_phone(owner.phone_side_.create_call(owner, number, 0, "CALL", false)) {}

        call_handle at_stack;
        serial_ptr<call> at_phone;
        serial_ptr<serial> phone_channel;
    };

    connection& connect(bool has_media) {
        connection& made = connections_.emplace_back(*this, connections_.size() + 1);
        made.at_stack.create_call(line_, call_option::faststart | call_option::h245_tunneling,
                                  "CALL");
        made.at_stack.create_facility_entity("FTY");
        if (has_media) {
            made.at_stack.create_channel(channel_kind::audio, "CHANNEL");
            made.phone_channel = made.at_phone->create_channel(channel_kind::audio, *this,
                                                               connections_.size(), "CHANNEL", 0);
        }
        return made;
    }

    void serial_event(serial* sender, event& e) override {
        if (!e.context())
            return take_line_event(sender, e);
        connection& of = *std::next(connections_.begin(), e.context() - 1);
        if (sender == of.at_phone)
            pass_to_stack(of, e);
        else if (sender == of.phone_channel)
            pass_to_channel(of, e);
        else if (sender == of.at_stack.channel())
            take_from_channel(of, e);
        else
            pass_to_phone(of, e);
    }
    void take_line_event(const serial* sender, event& e) {
        if (e.is<ras_event_registration_up, ras_event_registration_down>())
            registered_ = e.is<ras_event_registration_up>();
        if (e.is<ras_event_tarvelonics_data>()) // a configuration, which the story may read
            return phone_side_.events.push_back(std::move(e));
        auto* setup = e.as<sig_event_setup>();
        if (!setup)
            return;
        connection& made = connect(setup->media.channels || sender != for_dialled_);
        if (sender == for_dialled_) {
            send(*for_dialled_, sig_event_accept{.taker = made.at_phone.get()});
            pass_to_stack(made, e);
        } else {
            listener_.send(sig_event_accept{.taker = made.at_stack.get_call()});
            pass_to_phone(made, e);
        }
    }

    void pass_to_stack(connection& of, event& e) {
        if (packet_list* facilities = sig_facilities_of(e))
            *facilities = of.at_stack.encode(fty_packets_to_events(*facilities));
        const bool ends = e.is<sig_event_rel>();
        if (ends && of.at_phone)
            send(phone_side_, serial_event_close{.closing = of.at_phone.get()});
        if (call_media* media = sig_media_of(e); media && media->channels)
            *media = app_media(media->command, 0, channels_type::local);
        of.at_stack.send(std::move(e));
    }
    void pass_to_phone(connection& of, event& e) {
        if (const auto* info = e.as<sig_event_media_info>(); info && !info->remote_port)
            return; // only statistics
        if (packet_list* facilities = sig_facilities_of(e)) {
            std::vector<event> all = of.at_stack.decode(*facilities);
            if (const auto* order = find_facility<fty_event_tarvelonics_remote_control>(all);
                order && order->control == remote_control::connect)
                retrieve(of);
            *facilities = event_to_packet(std::move(all));
        }
        if (e.is<sig_event_rel>())
            of.at_stack.close();
        if (of.at_phone)
            send(*of.at_phone, std::move(e));
    }
    void retrieve(connection& of) { // as the user's program has ordered
        event notice = sig_event_facility{
            .facilities = event_to_packet(event_list(fty_event_retrieve_notify{}))};
        pass_to_stack(of, notice);
    }
    void pass_to_channel(connection& of, event& e) {
        if (e.is<ph_event_deactivate>())
            send(*of.at_phone, serial_event_close{.closing = of.phone_channel.get()});
        else
            of.at_stack.send_to_channel(std::move(e));
    }
    void take_from_channel(connection& of, event& e) {
        if (e.is<ph_event_deactivate>())
            of.at_stack.close_channel();
        else if (e.is<channel_event_media_initialized>())
            of.at_stack.send_to_channel(channel_event_media_reject{});
        else if (e.is<ph_event_dtmf>() && of.phone_channel)
            send(*of.phone_channel, std::move(e));
    }

    fake_signaling phone_side_;
    call* for_dialled_ = nullptr; // gets the calls that the phone dials
    shared_signaling line_;
    call_handle listener_;
    std::list<connection> connections_;
    bool registered_ = false;
};

// Connects the parties of a phone's two calls. Does nothing if the phone can't do this yet: SIP
// phones must wait until the second party has answered.
inline void join_parties(fake_call& held, fake_call& second, std::string_view number = {}) {
    const size_t before = second.events.size();
    second.send_facility(fty_event_ct_identify{});
    run_for(20);
    std::optional<uint32_t> id;
    for (event& e : std::span(second.events).subspan(before))
        if (const packet_list* facilities = sig_facilities_of(e))
            for (const event& each : fty_packets_to_events(*facilities))
                if (const auto* result = each.as<fty_event_ct_identify_result>())
                    id = result->id;
    if (id)
        held.send_facility(
            fty_event_ct_initiate{.id = *id, .rerouting = party_number::from_text(number)});
}

enum class phone_kind : uint8_t { simulated, udp, tcp, h323 };
inline const std::array phone_kinds{phone_kind::simulated, phone_kind::udp, phone_kind::tcp,
                                    phone_kind::h323};

// SIP phones can't park a party or ask for a call at another number.
inline bool is_sip(phone_kind kind) {
    return kind == phone_kind::udp || kind == phone_kind::tcp;
}

// Returns false if the media of a real phone don't reach the other phone. Each side has a `call`,
// and in `who` the kind of its phone.
inline bool media_reach(const auto& from, const auto& to) {
    const auto media = [](fake_call& call) { return call.last<sig_event_media_info>(); };
    constexpr uint16_t port_of_simulated = 4000;
    if (from.who->kind == phone_kind::simulated)
        return true;
    return media(*from.call).remote_port ==
           (to.who->kind == phone_kind::simulated ? port_of_simulated : media(*to.call).local_port);
}

// The network of a client_rig and its users' phones. WIRE=1 in the environment shows all datagrams.
class office_network {
public:
    explicit office_network(pbx_rig& pbx) : pbx_(pbx) {
        pbx.kernel.unique_id_step = 1; // joined H.323 channels compare these numbers
        for (const auto& [host, addr] :
             {std::pair("OFFICE_PBX", pbx_addr), {"OFFICE_PHONES", phones_addr}}) {
            net_.add_host(host, addr);
            for (const auto& [kind, options] : {std::pair("sip", ""), {"sip", "TCP"}, {"h323", ""}})
                stacks_.push_back(
                    start_module<module_entity>(kind, lib_string("OFFICE%u", stacks_.size()),
                                                lib_string("0 %s - - - - %s", host, options)));
        }
        for (size_t kind = 0; kind < 3; ++kind)
            pbx.pbx().interfaces().add(provider_in(*stacks_[kind]));
        stacks_.push_back(
            start_module<module_entity>("media", "OFFICE-MEDIA", "0 OFFICE_PHONES - - - -"));
        if (getenv("WIRE"))
            net_.fate = [](const memory_datagram& sent) {
                tell(lib_string("%a:%u > %a:%u %s", sent.from.addr, sent.from.port, sent.to.addr,
                                sent.to.port, sent.data.str()));
                return datagram_fate::arrives;
            };
        for (fake_signaling* simulated : {&pbx.phones(), &pbx.tones()}) {
            simulated->coders = {coder::g711a}; // they must agree on media with real phones
            simulated->has_media = true;
        }
        run_for(ticks_per_second);
    }

    // From now on, messages of real phones need up to 100 ms.
    void becomes_slow(chance& choice) {
        makes_slow(net_, choice, {phones_addr});
        is_slow_ = true;
    }
    bool is_slow() const { return is_slow_; }

    // Replaces the simulated phone of a user.
    void give_phone(auto& to, phone_kind kind) {
        if (kind == phone_kind::simulated)
            return;
        const auto index = static_cast<size_t>(kind);
        tell(lib_string("%s has %s", to.name,
                        std::array{"", "SIP", "SIP over TCP", "H.323"}[index]));
        pbx_.stack().unregister(to.phone.reference);
        voip_provider& stack = provider_in(*stacks_[2 + index]);
        const std::string password = lib_string("secret-%s", to.name);
        to.phone = phones_
                       .emplace_back(
                           stack, signaling_config{.addr = pbx_addr,
                                                   .voip_type = voip_type::reg_endpoint,
                                                   .gk_id = "pbx.example",
                                                   .alias = h323_aliases(to.name),
                                                   .key = stack.protect_password(password.c_str()),
                                                   .options = voip_option::send_facilities})
                       .phone();
    }

private:
    static inline const ip_addr pbx_addr = ip_addr::v4(192, 0, 2, 1),
                                phones_addr = ip_addr::v4(192, 0, 2, 30);

    const pbx_rig& pbx_;
    memory_network net_;
    bool is_slow_ = false;
    // SIP, SIP over TCP and H.323 of the PBX, then those of the phones, and the phones' media.
    std::vector<std::unique_ptr<module_entity>> stacks_;
    std::list<phone_on_stack> phones_;
};

// Real phones, if there are any, need some time to exchange messages with the PBX.
inline void messages_arrive(const std::optional<office_network>& network) {
    run_for(!network ? 0 : network->is_slow() ? 100 : 10);
}

} // namespace tarv_os
