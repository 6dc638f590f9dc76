// The module "h323": the stack as seen by the call layer.
#pragma once

#include "common/lib/crypto/replay_guard.h"
#include "common/lib/list.h"
#include "common/os/services.h"
#include "common/protocol/h323/h323_forward.h"
#include "common/protocol/h323/provider/h323_log.h"
#include "common/protocol/h323/provider/h323_options.h"
#include "common/protocol/h323/provider/h323_shared_port.h"
#include "common/protocol/inet/unauthenticated_peers.h"
#include "common/voip/signaling.h"

#include <unordered_map>

namespace tarv_os {

struct h323_settings;
struct h323_owned_signaling;
struct h323_started_signaling;
using h323_started_list = list<h323_signaling, h323_started_signaling>;
struct sig_event_delete;

// Owns its signalings and its gatekeeper, and provides their shared resources.
class h323 final : public module_entity, public voip_provider {
public:
    MEM_CLASS(h323, "h323")

    static constexpr uint16_t max_call_reference = 0x7fff;

    explicit h323(arguments start_line);
    ~h323() override;
    // Applies a later start line, but keeps the socket providers, the log, the commands and the
    // lasting options. Returns false if a changed option needs a restart.
    bool configure(arguments start_line);
    serial* get_serial() override { return this; }

    // ---- For the call layer

    voip_protocol get_protocol() override { return voip_protocol::h323; }
    signaling* create_voip_signaling(const signaling_config& config) override;
    serial* create_gatekeeper(const char* id, serial& user, context_t context,
                              const char* second_id) override;

    void set_stun_server(signaling& of, const char* server) override;
    void set_user_agent(signaling& of, const char* product) override;
    void set_peer_name(signaling& of, const char* name) override;
    void set_password(signaling& of, const char* password) override;
    void tune(signaling& of, const signaling_tuning& how) override;

    octets protect_password(const char* password) override;
    bool check_private_addr(const ip_addr& addr) override;
    bool check_local_addr(const ip_addr& addr) override;

    // ---- For the objects of the stack

    const h323_options& options() const { return options_; }
    static uint8_t h225_version() { return h225_version_; }
    socket_provider* sockets(h323_transport which) const; // may be null
    cmdx* commands() const { return commands_; }          // may be null
    void log(const h323_log_entry& entry);

    h323_signaling* find_signaling(serial* candidate) const; // null unless it is one of ours
    void signaling_started(h323_signaling& one);
    const h323_started_list& started() const { return started_; }
    const h323_shared_port& shared_port() const { return shared_port_; }
    uint16_t next_call_reference();

    context_t add_connection(h323_socket& connection);
    void remove_connection(context_t number) { connections_.erase(number); }
    h323_socket* find_connection(context_t number) const;
    unauthenticated_peers idle_connections; // connections of callers while they have no calls

    replay_guard gatekeeper_proofs; // signatures received from gatekeepers

    h323_ras* gatekeeper() const { return gatekeeper_.get(); } // null before a user has started it
    h323_ras& start_gatekeeper();

private:
    void serial_event(serial* sender, event& e) override;
    void on_close(serial_event_close& e, serial*);
    void on_delete(sig_event_delete& e, serial*);
    void on_stop(module_event_stop& e, serial*);

    void use(const h323_options& options);
    template <class Change>
    void change(signaling& of, Change settings);

    static inline uint8_t h225_version_ = 5; // one for all modules: the last start line counts

    h323_options options_;
    std::array<serial_ptr<socket_provider>, h323_transports.size()> sockets_;
    serial_ptr<serial> log_;
    serial_ptr<cmdx> commands_;

    h323_shared_port shared_port_{*this};
    uint16_t last_call_reference_ = 0;
    context_t last_connection_ = 0;
    // Each connection adds and removes itself.
    std::unordered_map<context_t, h323_socket*> connections_;

    std::unique_ptr<h323_ras> gatekeeper_;
    owning_list<h323_gk_user> gatekeeper_users_;
    owning_list<h323_signaling, h323_owned_signaling> signalings_;
    h323_started_list started_;
};

} // namespace tarv_os
