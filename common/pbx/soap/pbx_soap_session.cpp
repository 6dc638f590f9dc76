#include "common/pbx/soap/pbx_soap_session.h"

#include "common/os/kernel.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/soap/pbx_soap_methods.h"
#include "common/pbx/soap/pbx_soap_user.h"
#include "common/pbx/users/group_peers.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {

void write_soap_version(pbx_api& pbx, soap_writer& answer) {
    if (pbx.is_started())
        answer.put_int("WSDLVersion", 1100)
            .put_string("GatekeeperID", pbx.settings().system_name)
            .put_string("Location", pbx.settings().location)
            .put_string("FirmwareVersion", kernel::get_version_long())
            .put_string("SerialNumber", kernel::get_serial_number());
}

std::unique_ptr<soap_handle_session> pbx_soap_session::create(pbx_api& pbx, soap_reader& request) {
    pbx_user* user = pbx.users().find_user_by_cn(request.get_string("user").view());
    const bool is_marked = request.get_vx_version() || request.enter_struct("v");
    const std::optional<uint32_t> version = is_marked ? marked_soap_version(request) : 500;
    if (!user || !version)
        return nullptr;
    return std::make_unique<pbx_soap_session>(*user, request.get_string("appl"), *version);
}

pbx_soap_session::pbx_soap_session(pbx_user& user, text application, uint32_t version)
    : soap_handle_session(user.pbx().soap()), user_(user.ref()),
      application_(std::move(application)), version_(version) {}

pbx_soap_session::~pbx_soap_session() {
    pbx_user_info::stop_observing();
    while (!users_.empty())
        remove_user(*users_.front());
}

void pbx_soap_session::status(packet& into) const {
    xml_io document;
    const auto element = document.add_tag(xml_io::none, "soap");
    document.add_attrib(element, "appl", application_.c_str());
    if (user_)
        document.add_attrib(element, "cn", user_->cn().c_str());
    document.add_attrib_unsigned(element, "version", version_);
    for (const soap_http_session& connection : connections())
        connection.write_status(document, element);
    document.encode(into);
}

// ---- Users

void pbx_soap_session::monitor() {
    if (user_ && !pbx_user_info::observing())
        user_->peers().add_user_info(*this);
}

int32_t pbx_soap_session::add_user(pbx_user& user, soap_reader& request) {
    auto made = std::make_unique<pbx_soap_user>(*this, user, request);
    const int32_t number = made->handle();
    if (number)
        users_.emplace_back(std::move(made))->start();
    return number;
}

void pbx_soap_session::remove_user(pbx_soap_user& user) {
    user.stop();
    users_.remove_if([&](const auto& each) { return each.get() == &user; });
}

void pbx_soap_session::user_added(pbx_user* user) {
    queue_user_item({.user = user});
}

void pbx_soap_session::user_changed(pbx_user& user, change what) {
    queue_user_item({.user = &user, .configuration = what == change::configuration});
}

void pbx_soap_session::user_removed(pbx_user& user) {
    queue_user_item({.user = &user, .removed = true});
}

static const soap_method
    user_initialize_method(pbx_soap_methods, "UserInitialize", [](soap_request& request) {
        int32_t handle = 0;
        if (auto* session =
                request.session.attach_handle<pbx_soap_session>(request.get_int("session"))) {
            session->monitor();
            session->check_poll();
            if (pbx_user* user = soap_named_user(request, "user"))
                handle = session->add_user(*user, request);
        }
        request.answer().put_int("return", handle);
    });

static const soap_method user_end_method(pbx_soap_methods, "UserEnd", [](soap_request& request) {
    if (pbx_soap_user* user = pbx_soap_user::find(request))
        user->session().remove_user(*user);
    request.answer();
});

// ---- Polls

void pbx_soap_session::queue_user_item(const pbx_soap_user_report& report) {
    user_items_.push_back(pbx_soap_user_item(version_, report));
    poll_response();
}

void pbx_soap_session::queue_call_item(packet item) {
    call_items_.push_back(std::move(item));
    poll_response();
}

void pbx_soap_session::write_events(soap_writer& out) {
    int room = 30; // how many items still fit into the answer
    const auto drain = [&](std::deque<packet>& items, const char* name, const char* type) {
        soap_writer list = soap_item_list(out, version_, name, type);
        for (; room && !items.empty(); --room, items.pop_front())
            list.put_packet(std::move(items.front()));
    };
    drain(user_items_, "user", "i:UserInfo");
    drain(call_items_, "call", "i:CallInfo");
    soap_item_list(out, version_, "reg", "i:RegInfo");
    soap_item_list(out, version_, "info", "i:Info");
}

void pbx_soap_session::poll_timeout() {
    pbx_user_info::stop_observing();
    user_items_.clear();
    call_items_.clear();
    for (const auto& user : users_)
        user->drop_infos();
}

} // namespace tarv_os
