// SOAP methods that query users, set their presence and send messages.
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/routing/call_router.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/soap/pbx_soap_methods.h"
#include "common/pbx/soap/pbx_soap_user.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_presence.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

static soap_writer returned_list(soap_request& request, uint32_t version, const char* item_type) {
    soap_writer answer = request.answer();
    return version <= 1000 ? answer.begin_array("return", item_type)
                           : answer.begin_struct("return");
}

// ---- FindUser

// Visits users in the order of their names or numbers.
struct soap_user_walk {
    pbx_user* first;
    pbx_user* (*next)(const pbx_user&);
};

static pbx_user* next_by_number(const pbx_user& user) {
    const number_plan& plan = user.pbx().numbers();
    return plan.find_user_by_number(plan.from_root(user).digits(), number_plan::search::next);
}

static pbx_user* next_by_cn(const pbx_user& user) {
    return user.pbx().users().next_user_by_cn(user.cn());
}

static pbx_user* next_by_h323(const pbx_user& user) {
    return user.pbx().users().next_user_by_h323(user.identity().h323());
}

static soap_user_walk requested_walk(soap_request& request) {
    pbx_api& pbx = soap_pbx(request);
    const bool wants_next = request.get_bool("next");
    pbx_user* named = soap_named_user(request, "cn");
    if (const text e164 = request.get_string("e164")) {
        std::string digits(party_number::from_text(e164.view(), 128).digits());
        if (named && !wants_next)
            digits.insert(0, pbx.numbers().way_from_root(named->node()).value_or(""));
        using enum number_plan::search;
        return {pbx.numbers().find_user_by_number(digits, wants_next ? next : this_or_next),
                next_by_number};
    }
    if (named)
        return {wants_next ? next_by_cn(*named) : named, next_by_cn};
    const text cn = request.get_string("cn"), h323 = request.get_string("h323");
    if (cn || !h323)
        return {pbx.users().first_user_from(cn.view()), next_by_cn};
    if (pbx_user* user = pbx.users().find_user_by_h323(h323.view()))
        return {wants_next ? next_by_h323(*user) : user, next_by_h323};
    return {pbx.users().next_user_by_h323(h323.view()), next_by_h323};
}

static void soap_find_user(soap_request& request) {
    const std::optional<uint32_t> version = marked_soap_version(request);
    soap_writer list = returned_list(request, version.value_or(0), "i:UserInfo");
    if (!version || !soap_pbx(request).is_started())
        return;
    int32_t wanted = std::max(request.get_int("count"), 1);
    const bool with_hidden = request.get_bool("nohide");
    const soap_user_walk walk = requested_walk(request);
    for (const pbx_user* user = walk.first; user && wanted; user = walk.next(*user))
        if (with_hidden || !user->record().hide) {
            list.put_packet(pbx_soap_user_item(*version, {user}));
            --wanted;
        }
}

// ---- Calls, devices and presence of a user

static void soap_calls(soap_request& request) {
    const auto* session =
        request.session.attach_handle<pbx_soap_session>(request.get_int("session"));
    soap_writer list = returned_list(request, session ? session->version() : 0, "i:CallInfo");
    const pbx_user* user = soap_named_user(request, "user");
    if (!session || !user)
        return;
    for (const pbx_connector_api* leg : user->calls().legs()) {
        if (!leg->marks().is_ordinary)
            continue;
        pbx_soap_call_report report{.leg = leg, .message = "info"};
        if (const std::optional<pbx_soap_info> conference = soap_conference_info(*leg))
            report.infos.push_back(*conference);
        list.put_packet(pbx_soap_call_item(session->version(), report));
    }
}

static void soap_devices(soap_request& request) {
    const auto* session =
        request.session.attach_handle<pbx_soap_session>(request.get_int("session"));
    soap_writer list = returned_list(request, session ? session->version() : 0, "i:Device");
    const pbx_user* user = soap_named_user(request, "user");
    if (!session || !user)
        return;
    const auto put = [&](const std::string& hw, const std::string& shown) {
        list.begin_struct("item").put_string("hw", hw).put_string("text", shown);
    };
    for (const device_record& device : user->identity().devices())
        put(device.hw, device.text);
    for (const fork_record& fork : user->record().forks)
        if (!fork.mobility.empty() && !fork.hw.empty())
            put(fork.hw, fork.target.e164.empty() ? fork.target.h323 : fork.target.e164);
}

static void soap_set_presence(soap_request& request) {
    soap_reader given = request.enter_struct("presence");
    const text id = request.get_string("guid"), h323 = request.get_string("h323");
    const user_table& users = soap_pbx(request).users();
    pbx_user* user = nullptr;
    if (given && id.view().starts_with('*'))
        user = h323 ? users.find_user_by_h323(h323.view()) : nullptr;
    else if (const auto number = guid_of_hex(id.view()); given && number)
        user = users.find_user_by_guid(*number);
    if (user) {
        const text contact = request.get_string("contact");
        const char* usual = request.get_bool("im") ? user_presence::chats : user_presence::phones;
        user->presence().set_presence(
            {contact ? contact.c_str() : usual,
             presence_status_from_name(given.get_string("status").c_str()),
             presence_activity_from_name(given.get_string("activity").c_str()),
             std::string(given.get_string("note").view())});
    }
    request.answer().put_int("return", user != nullptr);
}

// ---- Locations and numbers

static std::string soap_url(const pbx_address& at, bool wants_tls) {
    const bool tls = wants_tls || !at.http_port;
    const uint16_t port = tls ? at.https_port : at.http_port;
    if (ip_addr_is_any(at.addr) || !port)
        return {};
    const std::string port_text = port == (tls ? 443 : 80) ? "" : lib_string(":%u", port);
    return lib_string("%s://%#a%s/%s/user.soap", tls ? "https" : "http", at.addr, port_text,
                      at.path.empty() ? "PBX0" : at.path);
}

static void soap_location_url(soap_request& request) {
    std::string url;
    if (marked_soap_version(request) && soap_pbx(request).is_started())
        url = soap_url(soap_pbx(request).peers().location_address(request.get_string("loc").view()),
                       request.get_bool("tls"));
    request.answer().put_string("return", url);
}

static party_number requested_number(soap_request& request, const char* element) {
    return {party_number::unknown, request.get_string(element).view().substr(0, 30)};
}

static void soap_local_number(soap_request& request) {
    std::string local;
    if (const pbx_soap_user* owner = pbx_soap_user::find(request)) {
        const number_plan& plan = soap_pbx(request).numbers();
        local = lib_string("%n", plan.as_dialled(requested_number(request, "num"), plan.root(),
                                                 owner->user().node()));
    }
    request.answer().put_string("return", local);
}

// "return" is true if the number needs more digits.
static void soap_find_destination(soap_request& request) {
    const pbx_soap_user* owner = pbx_soap_user::find(request);
    pbx_destination found;
    if (owner)
        found = soap_pbx(request).numbers().find(owner->user().node(),
                                                 requested_number(request, "e164"));
    soap_writer answer = request.answer();
    answer.put_bool("return", found.result == pbx_destination::outcome::incomplete);
    if (found)
        answer.put_packet(pbx_soap_user_item(owner->session().version(), {found.object}));
}

// ---- Messages

// A text message on its way to all phones of a user.
struct pbx_soap_message {
    MEM_CLASS(pbx_soap_message, "pbx_soap_message")

    std::weak_ptr<pbx_soap_call> call; // null once the application's user has ended
    int legs = 0;
};

class pbx_soap_message_call final : public pbx_intercept {
public:
    MEM_CLASS(pbx_soap_message_call, "pbx_soap_message_call")
    explicit pbx_soap_message_call(std::shared_ptr<pbx_soap_message> message)
        : message_(std::move(message)) {
        ++message_->legs;
    }

private:
    bool intercept_recv(event& e) override {
        const auto* release = e.as<sig_event_rel>();
        if (release && (release->cause.empty() || release->cause.value() == cause_normal))
            if (const auto call = message_->call.lock())
                call->report("msg-sent");
        return true;
    }

    void leg_ended(pbx_connector_api&) override {
        if (const auto call = message_->call.lock(); !--message_->legs && call)
            call->end();
    }

    const std::shared_ptr<pbx_soap_message> message_;
};

static int32_t send_soap_message(pbx_soap_user& owner, soap_request& request) {
    pbx_api& pbx = soap_pbx(request);
    const text content = request.get_string("msg");
    const sig_party source = soap_party(request, "src_e164", "src_h323");
    sig_party to = soap_party(request);
    const bool has_source = source.number.digit_count() || source.name;
    const pbx_user* target = dialled_by(owner.user(), to.number, to.name).object;
    if (!content || !target)
        return 0;
    if (const pbx_user* elsewhere = pbx.peers().resolve_object(*target)) {
        target = elsewhere;
        to.number = pbx.numbers().redialled(to.number, dialling_node(pbx, &owner.user()),
                                            dialling_node(pbx, elsewhere));
    }
    const sig_party from = has_source ? source : user_seen_by(owner.user(), target);
    const std::shared_ptr<pbx_soap_message> message = std::make_unique<pbx_soap_message>();
    for (const pbx_registration* phone : target->registrations().all()) {
        sig_event_setup setup{.cgpn = from.number,
                              .cdpn = to.number,
                              .source_email = from.name,
                              .dest_email = to.name};
        if (auto* leg =
                pbx.router().api_call(*phone, std::move(setup),
                                      facility_list(fty_event_tarvelonics_message{
                                          .from = from, .to = to, .data = packet(content.view())})))
            leg->intercepts().make<pbx_soap_message_call>(message);
    }
    if (!message->legs)
        return 0;
    pbx_soap_call& call = owner.add_call();
    message->call = call.weak_from_this();
    return call.handle();
}

static void soap_user_message(soap_request& request) {
    pbx_soap_user* owner = pbx_soap_user::find(request);
    request.answer().put_int("return", owner ? send_soap_message(*owner, request) : 0);
}

static const soap_method query_methods[] = {
    {pbx_soap_methods, "FindUser", soap_find_user},
    {pbx_soap_methods, "Calls", soap_calls},
    {pbx_soap_methods, "Devices", soap_devices},
    {pbx_soap_methods, "SetPresence", soap_set_presence},
    {pbx_soap_methods, "LocationUrl", soap_location_url},
    {pbx_soap_methods, "UserLocalNum", soap_local_number},
    {pbx_soap_methods, "UserFindDestination", soap_find_destination},
    {pbx_soap_methods, "UserMessage", soap_user_message},
};

} // namespace tarv_os
