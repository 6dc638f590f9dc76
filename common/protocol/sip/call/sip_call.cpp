// Creation and deletion of a call, and its timers.
#include "common/protocol/sip/call/sip_call.h"

#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

static uint32_t next_call_number() {
    static uint32_t next = 1;
    if (next == 0x7fffffff)
        next = 1;
    return next++;
}

sip_call::sip_call(sip_signaling& sig_app, sip_call_user* user)
    : serial(sig_app, "SIP_CALL", mem_stamp_of_block(this)), note(sig_app.provider.note),
      provider(sig_app.provider), sig_app(sig_app), call_number(next_call_number()), outgoing(user),
      conf_guid(user ? user->conf_id : kernel::create_guid()),
      call_guid(user ? user->call_id : kernel::create_guid()),
      session_timer(*this, session_timer_id, provider.settings.session_expires), call_user_(user) {
    trace = user ? user->trace : sig_app.trace;
    provider.add_call(call_number, *this);
    note_function("sip_call", "%s.%u ...", name(), level());
}

sip_call& sip_call::create(sip_signaling& sig_app, sip_call_user* user) {
    return sig_app.calls.add(std::unique_ptr<sip_call>(new sip_call(sig_app, user)));
}

sip_call& sip_call::create_incoming(sip_signaling& sig_app, sip_route_kind route) {
    sip_call& call = create(sig_app, nullptr);
    call.route.set_kind(route);
    return call;
}

sip_call& sip_call::create_outgoing(sip_call_user& user) {
    user.call_ = &create(user.sig_app, &user);
    return *user.call_;
}

sip_call::~sip_call() {
    note_function("~sip_call", "%s.%u ...", name(), level());
    provider.remove_call(call_number);
    if (call_user_)
        call_user_->call_ = nullptr;
    if (subscription_)
        subscription_->unlink();
    encryption_grant.free();
    watch("sip_call_deleted");
    note_function("~sip_call", "Done.");
}

const bearer_element& sip_call::bearer_capability() const {
    return is_control_ ? bearer_without_media : speech_bearer;
}

sip_channel* sip_call::channel() const {
    return call_user_ ? call_user_->channel() : nullptr;
}

void sip_call::try_delete() {
    note_function("try_delete", "sip=%x ...", mem_stamp(&provider));
    if (deleting_ || call_user_ || client_ || distribution_.has_listeners())
        return;
    deleting_ = true;
    invites.end();
    if (sip_tas* request = service.take_request(); sip_is_unanswered(request))
        request->xmit_reject(487);
    send(provider, private_event_delete{call_number});
}

void sip_call::lose_call_user(event postponed_release) {
    call_user_ = nullptr;
    if (postponed_release)
        process_net_event(std::move(postponed_release));
    else if (!released_)
        process_app_event(sig_event_rel{});
    try_delete();
}

void sip_call::serial_timeout(context_t timer) {
    switch (static_cast<timer_id>(timer)) {
    case state_timer_id:
        return on_state_timer();
    case guard_timer_id:
        return on_guard_timer();
    case media_timer_id:
        return client_ ? answer_deadline.on_timer() : void();
    case session_timer_id:
        return client_ ? on_session_timer() : void();
    case retry_timer_id:
        return client_ ? sip_try_again(*this) : void();
    case transfer_timer_id:
        return client_ ? sip_transfer_unanswered(*this) : void();
    }
}

void sip_call::describe(const void* object, packet& into) {
    const sip_call& call = *static_cast<const sip_call*>(object);
    if (!call.client_)
        return;
    const char* list = call.is_control_ ? (call.outgoing ? "CTRL-OUT" : "CTRL-IN ")
                                        : (call.outgoing ? "OUT     " : "IN      ");
    const sip_call_user* user = call.call_user_;
    std::string line =
        lib_string("%s state=%i sip_call_user=%x %s.%u", list, call.state_,
                   user ? mem_stamp(user) : 0, user ? user->name() : "", user ? user->level() : 0);
    if (call.is_control_)
        line += ' ' + call.service.describe();
    else
        line += lib_string(" local_uri=%s remote_uri=%s", call.dialog.local_uri().view(),
                           call.dialog.remote_uri().view());
    into.put_tail(line);
}

// ---- Lookup by Call-ID

void sip_call::set_call_id(const text& id) {
    dialog.set_call_id(id);
    file_by_id();
}

void sip_call::file_by_id() {
    constexpr unsigned lists = 3; // lists of each endpoint: outgoing, incoming and control calls
    if (!client_ || dialog.call_id().empty())
        return by_id_.remove();
    const unsigned list = is_control_ ? 2 : (outgoing ? 0 : 1);
    by_id_.file(client_->port().calls_by_id, dialog.call_id().c_str(), client_->rank * lists + list,
                *this);
}

void sip_call::adopt_dialog(const SIPMessage& invite) {
    set_call_id(invite.call_id());
    dialog.read_parties(invite);
}

} // namespace tarv_os
