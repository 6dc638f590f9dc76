#include "common/pbx/websocket/pbx_devices.h"

#include "common/lib/crypto/digest_auth.h"
#include "common/os/kernel.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/front_end.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/pbx_registration.h"
#include "common/pbx/registrar/user_login.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"
#include "common/pbx/websocket/pbx_websocket.h"

namespace tarv_os {

static front_end_handler<pbx_devices> pbx_devices_handler("pbx_devices");
static constinit soap_ws_methods pbx_devices_methods;

pbx_devices::pbx_devices(modular& owner, arguments args)
    : modular_entity(owner, args), serial("PBX_DEVICES", owner),
      soap_ws_appl(*this, "http://www.tarvelonics.example/pbx/devices", pbx_devices_methods),
      pbx_(*modular_to_api(&owner)) {}

modular_account pbx_devices::lookup(const char* name, bool, uint8_t) {
    const pbx_user* user = pbx_.users().find_user_by_h323(str::view(name));
    const std::string password = user ? login_password(*user) : "";
    return password.empty() ? modular_account()
                            : modular_account{.name = user->cn(), .password = password};
}

modular_session* pbx_devices::login(modular_login& login) {
    pbx_user* user = pbx_.users().find_user_by_h323(str::view(login.user));
    if (!user)
        return nullptr;
    const login_server server(*user);
    if (const pbx_address* elsewhere = server.elsewhere()) {
        login.redirect = websocket_uri(*elsewhere, modular_entity::name(), login.secure_channel);
        return nullptr;
    }
    return &modular_entity::owner().add_session(
        std::make_unique<pbx_devices_session>(*this, login.client, *user));
}

pbx_devices_session::pbx_devices_session(pbx_devices& module, serial& client, pbx_user& user)
    : soap_ws_session(module, client), user_(user) {
    user.add_holder(*this);
}

void pbx_devices_session::login_changed(pbx_user& user) {
    stop_observing();
    user_ends(user);
}

void pbx_devices_session::user_ends(pbx_user&) {
    close_connection();
}

// ---- Methods

static pbx_user& user_of(const soap_ws_request& request) {
    return static_cast<pbx_devices_session&>(request.session).user();
}

static const soap_ws_method
    device_info_method(pbx_devices_methods, "DeviceInfo", [](soap_ws_request& request) {
        const pbx_user& user = user_of(request);
        soap_writer list = request.answer().begin_array("Devices", "i:Device");
        for (const device_record& device : user.identity().devices()) {
            soap_writer item = list.begin_struct("Device").put_string("hw", device.hw);
            if (!device.text.empty())
                item.put_string("text", device.text);
            const pbx_registration* phone = user.registrations().find_device(device.hw);
            if (phone)
                item.put_string("ep", phone->ep_xml());
            if (phone && !phone->endpoint().product.empty())
                item.put_string("tarv", phone->product_xml());
        }
    });

// Empty if the phone has registered without authentication.
static std::string device_password(const pbx_user& user, const device_record& device) {
    const pbx_registration* registration = user.registrations().find_device(device.hw);
    if (registration && !registration->endpoint().authenticated)
        return "";
    return device.admin ? std::string(user.pbx().secrets().password().view())
                        : login_password(user);
}

static const soap_ws_method
    device_auth_method(pbx_devices_methods, "DeviceAuth", [](soap_ws_request& request) {
        const pbx_user& user = user_of(request);
        const text hw = request.get_string("hw"), reg = request.get_string("reg"),
                   realm = request.get_string("realm"), nonce = request.get_string("nonce"),
                   path = request.get_string("path");
        const device_record* device = user.identity().find_device(hw.view());
        soap_writer answer = request.answer();
        if (!device || !reg || !realm || !nonce || !path)
            return;
        const std::string password = device_password(user, *device);
        const std::string cnonce = lib_string("%08x", kernel::get_random());
        answer.put_string("username", reg)
            .put_string("cnonce", cnonce)
            .put_string("digest", digest_response({.user = reg.view(),
                                                   .realm = realm.view(),
                                                   .password = password,
                                                   .method = "GET",
                                                   .uri = path.view(),
                                                   .nonce = nonce.view(),
                                                   .nc = "00000001",
                                                   .cnonce = cnonce,
                                                   .qop = "auth"}));
    });

} // namespace tarv_os
