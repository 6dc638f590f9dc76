// ICE (RFC 5245) over UDP: finds the path between two media channels, for one stream of RTP with
// RTCP, or of fax.
#pragma once

#include "common/media/ice/ice_check_list.h"
#include "common/media/ice/ice_gathering.h"
#include "common/os/callback_timer.h"

namespace tarv_os {

struct ice_check_parameters {
    bool controlling = false;
    bool fax = false;
    stun_flavour flavour = stun_flavour::standard;
};

class ice_agent {
public:
    ice_agent(serial& owner, ice_sockets& sockets, ice_user& user, bool trace);

    ice_settings settings;

    // Gathers our candidates, and then calls ice_initialized(), even if ICE is disabled.
    void initialize(bool t38, byte_view own_fingerprint);
    // Replaces our candidates by those signalled to the peer.
    void update(const candidate_section& audio, const candidate_section& t38);

    // Finds the path to the peer, and then calls ice_connected().
    void connect(candidate_section peer, ice_check_parameters parameters);
    void abort_connect();
    void stop_timer() { timer_.stop(); }

    // Returns false if the datagram isn't for ICE.
    bool receive(const media_arrival& arrival, const packet& datagram);
    // Returns true if the peer offered this address, or doesn't use ICE.
    bool may_be_peer(const ip_addr& source) const;

private:
    enum class state : uint8_t { idle, gathering, initialized, checking, connected };

    // ---- States and roles (ice_agent.cpp)
    const candidate_section& own() const { return parameters_.fax ? t38_ : audio_; }
    std::string own_sections() const; // our candidates, as text for the trace
    void timeout();
    void end_gathering();
    void switch_role();
    void on_error(uint16_t error); // handles an error response to one of our checks
    void use_selected_pair();

    // ---- Our checks (ice_agent_checks.cpp)
    void pace();
    bool send_next(ice_check& check); // false if there was nothing to send
    void renew_request(ice_component& c, ice_state state);
    void send_request(ice_check& check, const ice_component& c);
    void on_response(const media_arrival& arrival, const packet& message);
    void checked_as_controlling(ice_check& check, ice_component& c);
    void checked_as_controlled(ice_check& check, ice_component& c);
    void trace_check(const ice_check& check, const ice_component& c, const char* format) const;

    // ---- The peer's checks (ice_agent_answers.cpp)
    void on_request(const media_arrival& arrival, const packet& message);
    void on_check(const media_arrival& arrival, const stun_request& request);
    bool resolve_role_conflict(const stun_check& peer); // false if the peer must change its role
    void nominated_by_peer(ice_check& check, ice_component& c);
    void add_reflexive(const media_arrival& arrival, const stun_check& peer);
    void confirm(const media_arrival& arrival, const stun_transaction& transaction);
    void answer(const media_arrival& arrival, packet message);
    void send(socket& via, const media_port& from, const media_port& to, packet message);

    ice_sockets& sockets_;
    ice_user& user_;
    const labelled_trace trace_;
    callback_timer timer_;
    state state_ = state::idle;
    std::unique_ptr<ice_gathering> gathering_; // exists only in the state `gathering`
    candidate_section audio_, t38_, peer_;

    ice_check_parameters parameters_;
    uint64_t tie_breaker_ = 0;
    bool role_switched_ = false; // our role changes at most once per connection
    ice_path path_;              // valid in the state `connected`
    struct {
        bounded_text<32> usr;
        bounded_text<64> pwd;
        ice_path path;
    } former_; // last path, and the credentials of the peer's session at that time

    struct checking {
        ice_check_list list;
        const ice_check* next = nullptr; // null: start a new pass over the list
        uint32_t sent_in_pass = 0;
        bool nominating = false;
        bool waited = false; // we have already given the peer time to nominate a pair
    } checks_;
};

} // namespace tarv_os
