// Handles a command of the call layer: an offer, an answer, a request for an offer, or the end of
// the media.
#pragma once

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/negotiation/sip_new_channels.h"

#include <span>

namespace tarv_os {

class sip_app_command {
public:
    sip_app_command(sip_call& call, sip_descriptions& descriptions, sip_app_channels& last,
                    const private_event_media& given)
        : call_(call), exchange_(call.exchange), channel_(*call.channel()),
          descriptions_(descriptions), change_(descriptions.change), peer_(descriptions.peer),
          app_(descriptions.app), last_(last), given_(given), new_(call, peer_.record, given) {}

    // Returns false if the local ports aren't open yet. The channels come again when the ports are
    // open.
    bool handle();

private:
    using self = sip_app_command;
    using enum sip_exchange;
    using enum sip_exchange_event;
    using enum channels_command;

    // ---- The rules: see the tables in sip_app_command_rules.cpp

    using commands = sip_set<channels_command>;
    using states = sip_set<sip_exchange>;
    enum class next : uint8_t { no_rule, handled, go_on };
    using enum next;

    struct rule {
        commands which;
        states in;
        bool (self::*condition)() const;
        void (self::*action)();
        next then;
    };
    static constexpr std::nullptr_t always = nullptr, do_nothing = nullptr;
    static constexpr commands any{none, select, proposal, request, close};
    static constexpr states not_idle{peer_must_offer, app_must_offer,  peer_offered,
                                     app_offered,     app_must_answer, peer_must_answer,
                                     app_answered,    peer_answered};
    static constexpr states any_state = not_idle | states{idle};

    static const rule during_transaction[], end_of_media[], answers_without_offer[];
    static const rule changes[], repetitions[], offers_and_answers[];

    next apply(std::span<const rule> table);
    next compare_with_earlier();

    // ---- Conditions

    bool transaction_is_open() const;
    bool media_end_elsewhere() const { return !new_.have_our_ports(); }
    bool peer_awaits_final_answer() const;
    bool peer_has_early_answer() const;
    bool offer_is_on_its_way() const;
    bool nothing_is_postponed() const { return call_.postponed_channels.empty(); }
    bool request_is_postponed() const { return call_.postponed_channels.has_request(); }
    bool connected_party_sends_no_media() const;
    bool offers_silence() const;
    bool peer_awaits_media() const;
    bool peer_holds_call() const { return call_.state() == sip_call_state::suspended; }
    bool audio_flows_both_ways() const;
    bool relay_switches_to_fax() const;
    bool call_is_on_hold() const { return call_.hold.mode() != sdp::direction::sendrecv; }
    bool other_party_holds() const {
        return call_.hold.hold_notice() == sip_call_hold::notice::in_sdp;
    }
    bool answer_is_outdated() const { return change_.has_failed; }
    bool confirms_crossed_offer() const;
    bool relay_keeps_codec() const;
    bool peer_transfers_held_party() const {
        return new_.empty() && call_.transfer.is_peer_leaving() && call_.hold.is_held_by_peer();
    }
    bool peer_lacks_new_party() const;
    bool offers_exclude_each_other() const;

    // ---- Actions

    void return_request();
    void replace_offer();
    void replace_refused_offer();
    void give_peers_offer_again();
    void postpone();
    void offer_placeholder();
    void keep_key() { new_.record.key = descriptions_.before.app.record.key; }
    void describe_silence();
    void fit_silence_to_offer();
    void close_media();
    void note_hold() { last_.closes_to_hold = true; }
    void note_silence() { last_.has_closed_media |= is_silence(); }
    void turn_into_request();
    void offer_silence_to_app();
    void withdraw_answer();
    void replace_answer();
    void end_exchange() { exchange_.accept(exchange_ends); }
    void give_answer() { call_.app_media.report_channels(); }
    void give_known_offer();
    void give_known_answer();
    void begin_exchange();
    void request_offer_from_peer() { exchange_.accept(app_requests_offer); }
    void make_awaited_offer() { offer_to_peer(); }
    void restart_answer();
    void offer_answer();
    void refuse_peers_offer();
    void answer_with_offer();
    void take_app_answer();

    // ---- Shared by them

    bool offer_to_peer();
    bool is_silence() const {
        return !channels_first_coder(new_.record) && new_.record.type == channels_type::remote;
    }
    channels_command command_for_answer() const;
    void adopt_source();
    void write_offer(channels_descriptor& into) const;

    sip_call& call_;
    sip_offer_answer& exchange_;
    sip_channel& channel_;
    const sip_descriptions& descriptions_;
    sip_session_change& change_;
    channels_descriptor &peer_, &app_;
    sip_app_channels& last_;
    const private_event_media& given_;
    sip_new_channels new_;
    bool offer_has_crossed_ = false;
};

} // namespace tarv_os
