// Handles SUBSCRIBE requests of endpoints, and sends the first notification.
#include "common/protocol/sip/body/sip_kpml.h"
#include "common/protocol/sip/body/sip_message_summary.h"
#include "common/protocol/sip/body/sip_msrtc.h"
#include "common/protocol/sip/body/sip_reginfo.h"
#include "common/protocol/sip/call/sip_control_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/interface/sip_request_filter.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_aliases.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

namespace {

// Handles one SUBSCRIBE whose sender has been accepted.
class subscribe_handler {
public:
    subscribe_handler(sip_client& client, sip_tas& tas, const SIPMessage& request)
        : client_(client), sig_app_(*client.sig_app), tas_(tas), request_(request), event_(request),
          target_(request.request_uri()) {}

    void run() {
        const package* const served = find_package();
        if (!served) {
            tas_.xmit_reject(489);
            return;
        }
        interval_ = SIP_Expires(request_).value_or(served->default_interval);
        sip_inbound_subscription* const known =
            client_.subscriptions.find(served->id, request_.call_id());
        if (interval_ == 0) {
            tas_.xmit_response(200);
            if (known)
                client_.subscriptions.remove(*known);
        } else if (sip_client* const moved_to = known ? newer_registration() : nullptr) {
            client_.subscriptions.remove(*known);
            subscribe_handler(*moved_to, tas_, request_).run();
        } else if (known) {
            known->refresh(tas_);
        } else if (is_from_before_a_restart()) {
            tas_.xmit_reject(481);
        } else if (!has_room()) {
            tas_.xmit_reject(503);
        } else {
            (this->*served->open)();
        }
    }

private:
    struct package {
        sip_event_package id;
        uint32_t default_interval;
        void (subscribe_handler::*open)();
    };

    // If the phone has registered from another address since it subscribed, returns that
    // registration. The former one will soon end, and with it the phone's subscriptions.
    sip_client* newer_registration() const {
        // A subscription to digits belongs to a call, which follows the phone.
        if (!client_.registered() || event_.package == sip_event_package::kpml)
            return nullptr;
        sip_client* const now = client_.port().endpoints.find_by_contact(
            sip_get_uri_with_params(SIP_Contact(request_).address), tas_.source_addr(),
            SIP_URI(client_.aor).user);
        return now && now != &client_ && now->registered() ? now : nullptr;
    }

    // True if the phone renews a subscription from before a restart. Our CSeq numbers may now be
    // lower than then, and the phone would refuse each NOTIFY. After a 481 it subscribes again.
    bool is_from_before_a_restart() const {
        const std::string_view tag = sip_get_tag(request_.header(sip_header::to));
        const auto number = sip_parse_number(tag);
        return number && std::to_string(*number) == tag && !sip_has_issued(*number);
    }

    // An interface that registers accepts subscriptions from any sender. Each subscription needs
    // two calls here, and more at the server. So unauthenticated senders can only use a tenth of
    // the total number.
    bool has_room() const {
        constexpr size_t all = sip_inbound_subscription::max_of_passing_peers;
        return sip_inbound_subscription::has_room(client_, all / 10) ||
               (sip_inbound_subscription::has_room(client_, all) &&
                (!sig_app_.config.registers() || sip_is_server(sig_app_, tas_.source_addr())));
    }

    const package* find_package() const {
        using enum sip_event_package;
        static constexpr package packages[] = {
            {reg, 3761, &subscribe_handler::open_reg},
            {presence, 3600, &subscribe_handler::open_presence},
            {dialog, 7200, &subscribe_handler::open_dialog},
            {message_summary, 3600, &subscribe_handler::open_message_summary},
            {kpml, 7200, &subscribe_handler::open_kpml},
        };
        if (event_.package == dialog &&
            str::contains(request_.header(sip_header::event), "call-completion"))
            return nullptr;
        const auto found = std::ranges::find(packages, event_.package, &package::id);
        return found == std::end(packages) ? nullptr : found;
    }

    void open_reg() {
        sip_inbound_subscription& subscription = create();
        reach_passing_peer();
        subscription.accept();
        subscription.notify(sip_registration_state_body(
            client_, client_.registered() ? reginfo_state::active : reginfo_state::init));
    }

    void open_presence() {
        sip_inbound_subscription& subscription = create();
        send_trying();
        show_batch();
        client_.note("Presence subscription for <%s> by <%s>", request_.request_uri(),
                     client_.aor.c_str());
        ask_call_layer(subscription,
                       fty_event_presence_subscribe{.eventlist = subscription.eventlist});
    }

    void open_dialog() {
        sip_inbound_subscription& subscription = create();
        send_trying();
        client_.note("Dialog-Info subscription for <%s> by <%s>", request_.request_uri(),
                     client_.aor.c_str());
        ask_call_layer(subscription, fty_event_dialog_info_subscribe{});
    }

    void open_message_summary() {
        sip_inbound_subscription& subscription = create();
        reach_passing_peer();
        subscription.accept();
        sip_control_offer offer = parties();
        offer.facilities.emplace_back(fty_event_mwi_interrogate{
            .served_user = sip_party_from_aliases(client_.registration.aliases()),
            .message_centre = offer.called});
        offer_control_call(client_, sig_app_, std::move(offer));
    }

    void open_kpml() {
        sip_call* const call = find_dialling_call();
        if (!call || call->is_control() || !is_at_peer_of(*call)) {
            tas_.xmit_reject(481);
            return;
        }
        sip_inbound_subscription& subscription = create();
        if (SIP_Content_Type(request_).type == sip_content_type::kpml_request) {
            kpml_request wanted;
            wanted.decode(request_.get_body());
            subscription.watch_digits(*call, wanted);
        }
        reach_passing_peer();
        subscription.accept();
        subscription.notify_digit(call->dialling.overlap.take());
    }

    // Only the peer of the call may watch its digits, because they may include passwords. Knowing
    // the Call-ID isn't enough.
    bool is_at_peer_of(const sip_call& call) const {
        const sip_client* peer = call.client();
        return peer && (peer == &client_ || peer->admission.is_at_peer(tas_.source_addr(), &call));
    }

    sip_call* find_dialling_call() const {
        for (const std::string_view id : {request_.call_id(), std::string_view(event_.call_id)})
            if (sip_call* const call = sig_app_.find_call_by_call_id({.call_id = id}))
                return call;
        return client_.calls.incoming().first();
    }

    sip_inbound_subscription& create() {
        const sip_inbound_subscription::config config{
            .package = event_.package,
            .contact = local_contact(),
            .remote_target = sip_get_uri_with_params(client_.registration.contact().empty()
                                                         ? request_.header(sip_header::contact)
                                                         : client_.registration.contact().view()),
            .expires = std::max(interval_, sip_subscription_min_interval(event_.package)),
            .eventlist = SIP_Require(request_).has_tag(sip_option_tag::eventlist) ||
                         SIP_Supported(request_).has_tag(sip_option_tag::eventlist)};
        return client_.subscriptions.add(
            std::make_unique<sip_inbound_subscription>(client_, tas_, request_, config));
    }

    // Returns the URI of the resource, with parameters that make refreshes come to this system.
    std::string local_contact() const {
        const std::string_view uri = request_.request_uri();
        const char* const transport = client_.provider.transport_name();
        if (!target_.get_port(0))
            return lib_string("%s:%u;maddr=%a;transport=%s", sip_get_uri(uri),
                              sig_app_.config.listen_port ? sig_app_.config.listen_port
                                                          : client_.port().local_port(),
                              sig_app_.addresses.local(), transport);
        std::string contact(uri);
        if (target_.maddr.empty())
            contact += lib_string(";maddr=%a", sig_app_.addresses.local());
        if (target_.transport.empty())
            contact += lib_string(";transport=%s", transport);
        return contact;
    }

    void reach_passing_peer() const {
        if (client_.registered())
            return;
        const SIP_URI contact(request_.header(sip_header::contact));
        const ip_addr host = contact.get_host_addr();
        const sip_destination hop =
            sip_first_hop_of(sip_build_route_set(request_),
                             {.addr = ip_addr_is_any(host) ? tas_.source_addr() : host,
                              .port = contact.get_port(client_.provider.default_port())});
        client_.set_addr_port({hop.addr, hop.port});
    }

    void send_trying() const {
        if (client_.provider.protocol() == sip_protocol::udp)
            tas_.xmit_response(100);
    }

    void show_batch() const {
        const char* const body = request_.get_body_part(sip_content_type::msrtc_adrl_categorylist);
        if (!body)
            return;
        constexpr size_t limit = 4096;
        const msrtc_adrl_categorylist_xml batch(std::string_view(body).substr(0, limit));
        for (size_t n = 0; const text uri = batch.get_resource(n); ++n)
            debug::printf("DEBUG batchsub.get_adhocList_resource_uri=%s", uri.c_str());
        for (size_t n = 0; const text category = batch.get_category(n); ++n)
            debug::printf("DEBUG batchsub.get_categoryList_category=%s", category.c_str());
    }

    // The SUBSCRIBE is answered when the call layer connects or releases the control call.
    void ask_call_layer(sip_inbound_subscription& subscription, event facility) const {
        sip_control_offer offer = parties();
        offer.facilities.push_back(std::move(facility));
        offer.subscription = &subscription;
        offer_control_call(client_, sig_app_, std::move(offer)).route.follow(request_, tas_);
    }

    sip_control_offer parties() const {
        const SIP_URI from(request_.header(sip_header::from));
        const bool federated = is_federated();
        return {.calling = party_of(from, federated || sig_app_.config.federation),
                .called = party_of(target_, federated)};
    }

    // True if resource and subscriber are in different domains.
    bool is_federated() const {
        return !target_.user.empty() && !target_.host.empty() && !sig_app_.config.registers() &&
               !client_.domain.empty() && !str::equal_nocase(target_.host, client_.domain) &&
               target_.get_host_addr() != sig_app_.addresses.local();
    }

    static sig_party party_of(const SIP_URI& uri, bool with_domain) {
        constexpr size_t name_limit = 64;
        if (with_domain)
            return {.name = ucs2_text::from_utf8(uri.user + "@" + uri.host, name_limit)};
        return uri.get_number({.size = sip_control_number_size});
    }

    sip_client& client_;
    sip_signaling& sig_app_;
    sip_tas& tas_;
    const SIPMessage& request_;
    const SIP_Event event_;
    const SIP_URI target_;
    uint32_t interval_ = 0;
};

} // namespace

void sip_client::recv_subscribe(sip_tas& tas, SIPMessage& request) {
    note_function("recv_subscribe");
    if (!admission.admit(tas, request, "recv_subscribe"))
        return;
    subscribe_handler(*this, tas, request).run();
    unregister_if_unused();
}

} // namespace tarv_os
