#include "common/pbx/soap/pbx_soap_makecall.h"

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/phone/phone_user_config.h"
#include "common/pbx/registrar/pbx_registration.h"
#include "common/pbx/routing/call_router.h"
#include "common/pbx/routing/pbx_mobility_api.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/soap/pbx_soap_methods.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_templates.h"
#include "common/voip/fty_event.h"
#include "common/voip/media/channels.h"
#include "common/voip/media/coder.h"

namespace tarv_os {

fty_event_tarvelonics_remote_control soap_remote_control(int32_t rc) {
    return {static_cast<uint16_t>(rc == 1 ? 0 : rc)};
}

pbx_soap_makecall::pbx_soap_makecall(pbx_soap_user& owner, const options& what)
    : click_to_dial_call(requester::application, what.destination), owner_(&owner),
      call_(&owner.add_call()), options_(what) {
    owner.makecalls().push_back(this);
}

pbx_soap_makecall* pbx_soap_makecall::of(const pbx_soap_call& call) {
    const auto& all = call.owner().makecalls();
    const auto found = std::ranges::find(all, &call, &pbx_soap_makecall::call);
    return found == all.end() ? nullptr : *found;
}

pbx_soap_call* pbx_soap_makecall::hand_over(const leg_start& start) {
    if (!call_)
        return nullptr;
    sig_event_setup& setup = *start.setup;
    if (options_.source) {
        setup.cgpn = options_.source;
        setup.source_email = {};
    }
    if (!early_digits_.empty())
        setup.cdpn.append(party_number(party_number::unknown, early_digits_));
    if (std::vector<event>* facilities = start.facilities) {
        erase_facilities<fty_event_ct_setup>(*facilities);
        if (options_.source.is_restricted())
            erase_facilities<fty_event_name_identification>(*facilities);
        if (options_.rc)
            facilities->push_back(soap_remote_control(options_.rc));
        if (options_.no_diversion)
            facilities->emplace_back(fty_event_diversion_override{});
        facilities->emplace_back(fty_event_ct_complete{
            .redirection = {setup.cgpn, setup.source_email}, // without it SIP hides the caller
            .redirection_info = ucs2_text(str::utf8_to_ucs2(owner_->session().application()))});
    }
    return std::exchange(call_, nullptr);
}

bool pbx_soap_makecall::intercept_recv(event& e) {
    const auto* release = e.as<sig_event_rel>();
    if (!release || !call_)
        return click_to_dial_call::intercept_recv(e);
    pbx_soap_call& call = *std::exchange(call_, nullptr);
    call.add_info({"cause", release->cause.empty() ? 0 : release->cause.value()});
    call.attach_leg(*leg(), "r-rel");
    return true;
}

void pbx_soap_makecall::leave_owner() {
    if (owner_)
        std::exchange(owner_, nullptr)->makecalls().remove(this);
    if (call_)
        std::exchange(call_, nullptr)->end();
}

void pbx_soap_makecall::cancel() {
    leave_owner();
    if (pbx_connector_api* to_phone = leg()) {
        remove();
        to_phone->release();
    }
}

// ---- UserCall

static sig_event_setup makecall_setup(const pbx_user& user, bool is_audio) {
    // The PBX doesn't receive the media of this call. Port 0 would refuse them.
    constexpr ip_addr nobody{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}}; // ::1
    constexpr uint16_t nobody_port = 1;
    channels offer{.type = channels_type::remote};
    for (const uint16_t each : {coder::g711a, coder::g711u, coder::g729})
        offer.add_coder({.coder = each,
                         .number = static_cast<uint16_t>(offer.coders.size()),
                         .xmit = 60,
                         .recv = 60,
                         .rate = 8000,
                         .addr = nobody,
                         .port = nobody_port});
    return {.bc = is_audio ? audio_bearer : speech_bearer,
            .cdpn = user.address().number,
            .dest_email = user.address().h323,
            .media = {offer.encode(), channels_command::proposal, any_channel}};
}

static party_number makecall_source(std::string_view given) {
    if (given.starts_with('r') || given.starts_with('R'))
        return party_number::from_text("R0");
    const party_number number = party_number::from_text(given);
    return number.digit_count() ? party_number(0xff, number.digits()) : party_number();
}

// Applies the dialling rules with which the user's phones are configured.
static std::string apply_dialling_rules(const pbx_user& user, std::string_view number) {
    phone_user_config phone;
    phone.merge_elements(user.templates().inherited_phone_config() + user.record().phone);
    std::optional<std::string> dialled;
    if (phone.loc != number_settings{})
        dialled = phone.loc.normalize_and_dial(number, own_extensions::recognised);
    return dialled.value_or(std::string(number));
}

static sig_party makecall_destination(const pbx_user& user, soap_request& request) {
    sig_party to = soap_party(request);
    if (const text e164 = request.get_string("e164")) {
        endpoint_addr dialled;
        dialled.set_e164(apply_dialling_rules(user, e164.view()));
        to.number = dialled.number;
    }
    return to;
}

static int32_t call_by_phone(pbx_soap_user& owner, const pbx_registration& phone,
                             soap_request& request) {
    pbx_user& user = owner.user();
    pbx_soap_makecall::options options{makecall_destination(user, request),
                                       makecall_source(request.get_string("srce164").view()),
                                       request.get_int("rc")};
    if (const pbx_user* named = soap_named_user(request, "cn"))
        options.destination = user_seen_by(*named, &user);
    bool is_audio = false;
    soap_reader infos = request.enter_array("info");
    while (soap_reader info = infos.enter_struct("item")) {
        const text type = info.get_string("type");
        options.no_diversion |= type.view() == "fty-no-cf";
        is_audio |= type.view() == "audio";
    }
    pbx_connector_api* leg =
        user.pbx().router().api_call(phone, makecall_setup(user, is_audio),
                                     facility_list(fty_event_tarvelonics_remote_control{}));
    if (!leg)
        return 0;
    owner.mark(*leg);
    const pbx_soap_call* call = leg->intercepts().make<pbx_soap_makecall>(owner, options).call();
    return call ? call->handle() : 0;
}

static int32_t call_by_mobile(pbx_soap_user& owner, soap_request& request) {
    pbx_user& user = owner.user();
    const text given = request.get_string("srce164");
    const party_number source =
        given ? party_number::from_text(given.view(), 64) : user.calling_number();
    const sig_party called = makecall_destination(user, request);
    pbx_connector_api* leg = device_call(user, owner.hw().view(),
                                         {.cgpn = source.in_private_plan(),
                                          .cdpn = called.number,
                                          .source_email = user.address().h323,
                                          .dest_email = called.name});
    if (!leg || leg->ended())
        return 0;
    if (!owner.call_of(*leg))
        owner.add_call().attach_leg(*leg);
    return owner.call_of(*leg)->handle();
}

static const soap_method user_call_method(pbx_soap_methods, "UserCall", [](soap_request& request) {
    int32_t handle = 0;
    if (pbx_soap_user* owner = pbx_soap_user::find(request)) {
        const user_registrations& phones = owner->user().registrations();
        const pbx_registration* phone =
            owner->hw() ? phones.find_device(owner->hw().view()) : phones.first();
        handle = phone ? call_by_phone(*owner, *phone, request) : call_by_mobile(*owner, request);
    }
    request.answer().put_int("return", handle);
});

} // namespace tarv_os
