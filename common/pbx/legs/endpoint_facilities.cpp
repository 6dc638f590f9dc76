#include "common/pbx/legs/endpoint_facilities.h"

#include "common/lib/str.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/users/group_peers.h"
#include "common/pbx/users/pbx_user.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

// Facilities that make a phone answer, dial or press keys as if its own user did.
static bool orders_a_phone(const event& facility) {
    return facility.is<fty_event_tarvelonics_remote_control, fty_event_cisco_remotecc_request,
                       fty_event_cp_pick_exe>();
}

static void drop_foreign_claims(std::vector<event>& facilities) {
    std::erase_if(facilities, [first = facilities.data()](const event& each) {
        return each.is<fty_event_monitor_group>() || orders_a_phone(each) ||
               (&each != first &&
                each.is<fty_event_presence_subscribe, fty_event_dialog_info_subscribe>());
    });
}

bool is_signed_by_address(const fty_event_im_message& message, const endpoint_addr& sender) {
    const std::string_view name = message.sender.view();
    return !name.empty() &&
           (!str::utf8_casecmp(name, sender.h323.utf8()) || name == sender.number.digits());
}

// Whether a chat message names a sender who isn't the phone's user. A phone may relay the messages
// of others, but must then also name its own user.
static bool names_another(const fty_event_im_message& message, const pbx_connector_api& phone) {
    const endpoint_addr& own = phone.user()->address();
    const std::string_view name = message.sender.view();
    return !name.empty() && name != phone.user()->display_name() && name != own.cn.view() &&
           !is_signed_by_address(message, own);
}

static void name_phone(const pbx_connector_api& phone, std::vector<event>& facilities) {
    const endpoint_addr& own = phone.user()->address();
    const std::string& display = phone.user()->display_name();
    const bool withheld = phone.parties().own.number.is_restricted();
    const sig_party shown = withheld ? sig_party() : party_of(own);

    erase_facilities<fty_event_ct_complete>(facilities);
    for (event& each : facilities) {
        if (auto* name = each.as<fty_event_name_identification>()) {
            if (!name->restricted)
                name->name = display;
            else if (name->name.view() != display) // a phone may only send its own user's name
                name->name = {};
            name->name_ucs2 = {};
        } else if (auto* diversion = each.as<fty_event_diverting_leg2>()) {
            diversion->diverting = {shown.number, shown.name};
            diversion->redirecting_info = withheld ? text() : text(display);
            diversion->original_called = {};
            diversion->original_called_info = {};
        } else if (auto* transfer = each.as<fty_event_ct_setup>();
                   transfer && (transfer->transferring || transfer->name)) {
            transfer->transferring = shown.number;
            transfer->name = shown.name;
        } else if (auto* message = each.as<fty_event_tarvelonics_message>();
                   message && !phone.marks().from_outgoing_registration) {
            message->from = party_of(own);
            if (withheld) // routed_setup then names the sender only to the same user's phones
                message->from.number.set_restricted(true);
        } else if (auto* chat = each.as<fty_event_im_message>();
                   chat && !phone.marks().from_outgoing_registration &&
                   names_another(*chat, phone)) {
            chat->sender = withheld ? text() : lib_string("%s (%s)", display, chat->sender);
        }
    }
}

void correct_facilities(const pbx_connector_api& from, const event_type& carrier,
                        std::vector<event>& facilities) {
    const pbx_user* user = from.user();
    if (user && from.pbx().peers().is_pbx(*user))
        return;
    drop_foreign_claims(facilities);
    if (!user || user->kind() != user_kind::user)
        return;
    name_phone(from, facilities);
    if (&carrier != &sig_event_facility::type) // the PBX handles these only in SIG_FACILITY
        erase_facilities<fty_event_ct_initiate, fty_event_diversion_callreroute>(facilities);
}

void store_announcement(pbx_connector_api& caller, const std::vector<event>& setup_facilities) {
    const auto* order = find_facility<fty_event_tarvelonics_remote_control>(setup_facilities);
    caller.marks().announces = order && order->control == remote_control::announce;
    caller.marks().is_intercom = order && order->control == remote_control::connect;
}

void announce(const pbx_connector_api& caller, const pbx_user& called,
              std::vector<event>& setup_facilities) {
    if (!caller.user() || caller.state().was_connected())
        return;
    if (caller.marks().announces ||
        (caller.marks().is_intercom && caller.user()->peers().may_pick_up(called)))
        setup_facilities.emplace_back(
            fty_event_tarvelonics_remote_control{.control = remote_control::announce});
}

} // namespace tarv_os
