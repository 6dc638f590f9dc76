// Chooses the provider of clients' meetings that is configured in the PBX.
#include "common/os/vars.h"
#include "common/pbx/appshare/livemeeting_client.h"
#include "common/pbx/appshare/static_meeting_client.h"
#include "common/pbx/appshare/webex_client.h"
#include "common/pbx/client/client.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_settings.h"

namespace tarv_os {

namespace {

text read_meeting_secret(pbx_api& pbx, const char* variable) {
    const auto stored =
        the_vars ? the_vars->read(pbx.module().instance_name(), variable) : std::nullopt;
    return stored ? text(stored->str()) : text();
}

struct meeting_account {
    explicit meeting_account(pbx_api& pbx)
        : settings(pbx.settings().appshare), service(settings.service) {
        if (service == meeting_service::livemeeting || service == meeting_service::webex)
            password = read_meeting_secret(pbx, appshare_password_variable);
    }

    bool is_complete() const {
        const bool named = !settings.url.empty() && !settings.user.empty() && !password.empty();
        switch (service) {
        case meeting_service::none:
            return false;
        case meeting_service::livemeeting:
            return named;
        case meeting_service::webex:
            return named && !settings.site_id.empty();
        case meeting_service::fixed:
            return !settings.url.empty() && !settings.audience_url.empty();
        }
        return false;
    }

    const decltype(pbx_settings::appshare)& settings;
    const meeting_service service;
    text password;
};

} // namespace

bool pbx_client::appshare_available() const {
    return meeting_account(pbx_).is_complete();
}

std::unique_ptr<serial> pbx_client::create_appshare_client(serial& user) const {
    const meeting_account account(pbx_);
    if (!account.is_complete())
        return nullptr;
    const auto& [type, url, audience_url, site_id, name] = account.settings;
    switch (account.service) {
    case meeting_service::none:
        break;
    case meeting_service::livemeeting:
        return std::make_unique<livemeeting_client>(user, url, name, account.password);
    case meeting_service::webex:
        return std::make_unique<webex_client>(
            user, url, site_id, name, account.password,
            read_meeting_secret(pbx_, appshare_meeting_password_variable));
    case meeting_service::fixed:
        return std::make_unique<static_meeting_client>(user, url, audience_url);
    }
    return nullptr;
}

} // namespace tarv_os
