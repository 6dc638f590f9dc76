// Media proposals and answers in a call's signalling messages.
#pragma once

#include "common/protocol/h323/channel/fast_start.h"
#include "common/protocol/h323/channel/running_media.h"

namespace tarv_os {

// Fast start ends with the answer to the SETUP. With extended fast connect (H.460.6), proposals and
// answers continue during the whole call, and H.245 doesn't negotiate the media.
class fast_connect {
public:
    fast_connect(channel_owner& call, local_media& local, h245_session& session,
                 running_media& running, const h323_channel_config& config)
        : call_(call), local_(local), session_(session), running_(running),
          h235_key_(config.h235_key), trace_(config.h245_trace) {}

    // ---- Our SETUP: fast_connect.cpp

    h323_media_message setup(const call_media& user);
    bool awaits_answer() const { return setup_unanswered_; }
    // True if the message answers our fast start, or shows that no answer will come.
    bool end_wait_if_answered(const h323_media_message& message, const h323_peer_media& peer,
                              bool has_h245);
    call_media answer_faststart(h323_media_message& message); // returns the media for the other leg
    void drop_late_answer(h323_media_message& message);

    // ---- The peer's SETUP and later messages

    h323_media_message answer_setup(const call_media& user);
    h323_media_message next_message(const call_media& user);
    bool is_refused() const { return refused_; }

    // The peer's last proposal, while it is unanswered.
    bool has_proposal() const { return proposal_pending_; }
    call_media proposal() const { return {peer_.encode(), channels_command::proposal}; }
    void forget_proposal() { peer_proposes_ = proposal_pending_ = false; }

    enum class stage : uint8_t { unused, before_setup, in_call };
    // Describes the peer to another channel, which is about to be joined with this one.
    channel_event_unpause_done describe_peer(stage reached);
    // The peer's answer. A peer without H.245 can't change it later.
    const channels& answer() const { return peer_; }
    void resume_answer();

    // ---- Extended fast connect: extended_fast_connect.cpp

    // Returns true if the peer's support has changed.
    bool update_efc_support(const h323_media_message& message);
    void efc_message(h323_media_message& message, bool feature_changed);
    void command(const call_media& user);
    // Negotiates again after a pause.
    void restart(channels_command command, const packet_list& from_call_layer = {});
    void switch_coder(uint16_t wanted); // switches between audio and fax
    void leave();
    void close_media(); // closes the media here, and tells the peer to close them

private:
    using phase = h245_session::phase;

    fast_start_rules rules() const;
    bool efc_allowed() const;
    bool choose_keys();

    packet_list own_proposal(const packet_list& from_call_layer);
    bool adopt_setup_offer();
    h323_media_message answer_or_propose(const call_media& user);
    packet_list answer_proposal(const call_media& user);
    call_media on_answer(packet_list elements);
    call_media on_transit_answer(packet_list elements);

    // How the features of a message relate to those that the peer knows.
    enum class features : uint8_t { additional, replacement };
    void send(uint8_t command, packet_list elements = {}, features sent = features::additional);
    void propose(const packet_list& from_call_layer, features sent = features::additional);
    void forget_media();
    void efc_answer(h323_media_message& message);
    void on_proposal(packet_list elements);
    void refuse_unknown_codecs();
    void pass_on(h323_media_message& message);
    h323_media_message transit_message(const call_media& user);
    void command_in_transit(const call_media& user);

    channel_owner& call_;
    local_media& local_;
    h245_session& session_;
    running_media& running_;
    const std::optional<des_block> h235_key_;
    const bool trace_;

    channels peer_;        // the peer's last proposal or answer
    channels former_peer_; // peer_ before the pending proposal
    packet_list peer_elements_;
    bool peer_proposes_ = false;        // peer_ is a proposal
    bool proposal_pending_ = false;     // peer_ is a proposal that we haven't answered
    bool own_proposal_pending_ = false; // the peer hasn't answered our proposal in a FACILITY
    bool setup_received_ = false;
    bool setup_unanswered_ = false;
    bool refused_ = false;       // we have refused fast start
    bool efc_announced_ = false; // our SETUP announced extended fast connect
};

} // namespace tarv_os
