#include "common/pbx/registrar/voip_interfaces.h"

#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/registrar.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/voip/voip_options.h"

namespace tarv_os {

// ---- One interface

voip_interface::voip_interface(pbx_api& pbx, voip_provider& provider)
    : listening_signaling(pbx), provider_(&provider),
      name_(provider.owner() ? provider.owner()->instance_name() : provider.name()) {}

voip_interface::~voip_interface() {
    send_ras(ras_event_stop{});
}

void voip_interface::attach() {
    if (attached() || !provider_)
        return;
    const text& system_name = pbx().settings().system_name;
    gatekeeper_ =
        provider_->create_gatekeeper(system_name.c_str(), pbx().own_serial(), context(), nullptr);
    send_ras(ras_event_start{});
    open(*provider_, {.voip_type = voip_type::registrar, .gk_id = system_name, .name = "PBX-SIG"});
    listen("PBX-LISTEN");
}

void voip_interface::detach(const std::function<void()>& done) {
    send_ras(ras_event_stop{});
    gatekeeper_ = {};
    close(done);
}

void voip_interface::send_ras(event e) const {
    pbx().own_serial().send(gatekeeper_, std::move(e));
}

octets voip_interface::protect_password(const std::string& password) const {
    if (password.empty())
        return {};
    const octets kept = provider_ ? provider_->protect_password(password.c_str()) : octets();
    return kept.empty() ? octets(password.data(), password.size()) : kept;
}

pbx_registration* voip_interface::caller(const sig_event_setup& setup) const {
    return pbx().registrations().find_endpoint(setup.reference, *this);
}

void voip_interface::on_signaling_event(event& e) {
    pbx().registrations().on_ras_event(*this, e);
}

// ---- All of them

void voip_interfaces::add(voip_provider& provider) {
    if (interfaces_.size() == max_interfaces ||
        std::ranges::count(interfaces_, &provider, &voip_interface::provider))
        return;
    interfaces_.emplace_back(pbx_, provider);
    if (attaching_)
        attach_interfaces();
}

voip_interface* voip_interfaces::find(std::string_view name) {
    for (voip_interface& each : interfaces_)
        if (name.empty() || each.name() == name)
            return &each;
    return nullptr;
}

void voip_interfaces::attach_interfaces() {
    attaching_ = true;
    for (voip_interface& each : interfaces_)
        each.attach();
}

void voip_interfaces::detach(const std::function<void()>& each_done) {
    attaching_ = false;
    for (voip_interface& each : interfaces_)
        each.detach(each_done);
}

bool voip_interfaces::detached() const {
    return std::ranges::none_of(interfaces_, &voip_interface::attached);
}

} // namespace tarv_os
