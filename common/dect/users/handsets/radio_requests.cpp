#include "common/dect/users/handsets/radio_requests.h"

#include "common/dect/users/handsets/handset_subscriptions.h"
#include "common/dect/users/handsets/handset_table.h"
#include "common/dect/users/handsets/radio_distribution.h"
#include "common/dect/users/system_object.h"
#include "common/dect/users/users_context.h"
#include "common/os/debug.h"

namespace tarv_os {

static void handle(users_context& database, const users_subscription& agreed, context_t radio) {
    if (!database.start.radios_know_all_handsets())
        database.radios.location_update(agreed.ipei, radio);
    database.subscriptions.update_subscription(agreed, radio);
}

static void handle(users_context& database, const users_request& request, context_t radio) {
    if (request.all)
        database.radios.send_all_handsets_to(radio);
    if (request.sys_config)
        database.radios.send_system_config_to(radio);
}

static void handle(users_context& database, const users_handsets& received, context_t radio) {
    switch (received.command) {
    case users_command::add_anon:
        for (const handset_entry& handset : received.handsets)
            if (!handset.ipei.empty())
                database.subscriptions.add_anonymous(handset, radio);
        break;
    case users_command::del_anon:
        for (const handset_entry& handset : received.handsets)
            if (dectendpoint* known = database.handsets.find(handset.ipei);
                known && known->is_anonymous())
                database.handsets.remove_anonymous(*known);
        break;
    case users_command::del_all_anon:
        database.handsets.remove_all_anonymous();
        break;
    case users_command::response: // only radios handle these commands
    case users_command::overwrite:
    case users_command::add:
    case users_command::update:
    case users_command::remove:
        break;
    }
}

// Only radios handle the settings.
static void handle(users_context&, const users_sys_config&, context_t) {}

static void handle(users_context&, const users_text& received, context_t) {
    debug::printf("DECTUSERS: ras message = %s", received.message);
}

void handle_users_message(users_context& database, const users_message& message, context_t radio) {
    std::visit([&](const auto& each) { handle(database, each, radio); }, message);
}

static bool may_come_in(const users_context& database, const dectendpoint& handset,
                        const radio_request& request) {
    if (!request.ar_request)
        return !handset.subscription.empty();
    return database.device.roles.master &&
           (database.system.settings().ac_mode == dect_ac_mode::system || handset.is_subscribing());
}

std::optional<dect_message> answer_handset_request(const users_context& database,
                                                   const radio_request& request) {
    const std::string_view key = request.ipei;
    const dectendpoint* handset =
        request.ck_request ? database.handsets.find_cki(key) : database.handsets.find(key);
    if (!handset)
        return std::nullopt;
    if (!may_come_in(database, *handset, request))
        return handset_reject{.ipeis = {std::string(key)}};
    return users_message(
        users_handsets{.command = users_command::response, .handsets = {handset->entry()}});
}

} // namespace tarv_os
