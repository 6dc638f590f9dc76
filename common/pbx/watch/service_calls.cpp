#include "common/pbx/watch/service_calls.h"

#include "common/pbx/pbx_api.h"
#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/user_presence.h"
#include "common/pbx/watch/pbx_im_session.h"
#include "common/pbx/watch/subscription.h"

namespace tarv_os {

// A phone publishes only for its own user, whatever name it gives. "Open" isn't stored: it follows
// from the phone's registration, and so ends with it.
static void publish_presence(pbx_connector_api& leg, const fty_event_presence_publish& published) {
    const bool of_chats = published.contact.view().starts_with(user_presence::chats);
    const bool known_activity = presence_activity_name(published.activity);
    leg.user()->presence().set_presence(
        {.contact = of_chats ? user_presence::chats : user_presence::phones,
         .status = published.status == presence::closed ? presence::closed : presence::unset,
         .activity =
             known_activity ? static_cast<presence::activity>(published.activity) : presence::none,
         .note = std::string(published.note)});
    leg.release(cause_ie::of(cause_normal));
}

// A gateway answers subscriptions to the numbers that it serves.
static bool is_for_gateway(const pbx_connector_api& leg, const sig_event_setup& setup) {
    const pbx_destination found = dialled_by(*leg.user(), setup.cdpn, setup.dest_email);
    return found && !found.rest.empty() &&
           !(found.object->pseudo() && found.object->pseudo()->refuses_subscriptions());
}

bool handle_service_call(pbx_api&, pbx_connector_api& leg, sig_event_setup& setup,
                         std::vector<event>& facilities) {
    if (facilities.empty())
        return false;
    const event& first = facilities.front();
    if (first.is<fty_event_im_setup>())
        return offer_im_session(leg);
    if (const auto* published = first.as<fty_event_presence_publish>())
        publish_presence(leg, *published);
    else if (first.is<fty_event_presence_subscribe>() && !is_for_gateway(leg, setup))
        subscribe_to_presence(leg);
    else if (first.is<fty_event_dialog_info_subscribe>() && !is_for_gateway(leg, setup))
        subscribe_to_dialogs(leg);
    else
        return false;
    return true;
}

} // namespace tarv_os
