#include "common/dect/master/peers/mobility_link.h"

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/peers/dectmaster_mmreg.h"
#include "common/dect/master/peers/mirror_link.h"
#include "common/dect/master/peers/standby_masters.h"
#include "common/os/kernel.h"
#include "common/os/vars.h"

namespace tarv_os {

mobility_link::mobility_link(master_context& master) : master_(master) {}

mobility_link::~mobility_link() = default;

// ---- Its password

void mobility_link::load_password() {
    if (const auto stored = the_vars ? the_vars->read("MASTER", "MM-PWD") : std::nullopt)
        password_ = stored->str();
}

void mobility_link::set_password(std::string_view password) {
    constexpr size_t field_length = 16; // shorter passwords are padded with zeros
    password_ = password;
    std::string field = password_;
    field.resize(std::max(field.size(), field_length));
    if (the_vars && password_.empty())
        the_vars->remove("MASTER", "MM-PWD");
    else if (the_vars)
        the_vars->create("MASTER", "MM-PWD", -1, field, vars_type::password);
    rebuild();
}

// ---- The registration

void mobility_link::rebuild() {
    if (registration_) {
        registration_->close();
        closing_.push_back(std::move(registration_));
    }
    const master_mode mode = master_.role.mode();
    const bool has_role =
        mode == master_mode::active || mode == master_mode::standby || mode == master_mode::mirror;
    const master_options& o = master_.options;
    if (!has_role || ip_addr_is_any(o.mm_ip) || o.mm_name.empty() || !has_password() ||
        !master_.role.may_join_mobility_master())
        return;
    registration_ = std::make_unique<dectmaster_mmreg>(master_, password_);
    if (master_.role.acting())
        registration_->start();
}

void mobility_link::start() {
    if (registration_)
        registration_->start();
}

void mobility_link::unregister() {
    if (registration_)
        registration_->unregister();
}

bool mobility_link::is_up() const {
    return registration_ && registration_->is_up();
}

void mobility_link::closed(serial* object) {
    std::erase_if(closing_, [&](const auto& each) { return each.get() == object; });
}

// ---- Messages

void mobility_link::send(dect_message message) {
    if (registration_)
        registration_->send_message(std::move(message));
}

void mobility_link::send_identity() {
    if (!is_up())
        return;
    mobility_identity identity{.id = master_.options.id.c_str(),
                               .name = master_.users.system_name(),
                               .key = master_.registration_key(),
                               .alternate = master_.standbys.alternate_master()};
    const auto& standbys = master_.standbys.all();
    const text mirror = master_.mirror.peer_name();
    if (mirror || !standbys.empty())
        identity.delete_registrations_of = mirror ? mirror : text(standbys.back()->name());
    else
        identity.check_standby = master_.standbys.address();
    send(std::move(identity));
}

void mobility_link::send_options() {
    if (is_up())
        send(mobility_options{.pari_active = master_.options.pari_active,
                              .early_encryption = master_.users.settings().early_encryption()});
}

void mobility_link::send_device_info() {
    if (!is_up())
        return;
    const std::string standbys = master_.standbys.document();
    send(mobility_info{.device_name = kernel::get_device_name(),
                       .version = kernel::get_version(),
                       .standbys = standbys.empty() ? packet() : packet(standbys)});
}

void mobility_link::handset_added(const dectendpoint& handset) {
    if (is_up())
        send(mobility_handsets{mobility_command::add, {mobility_entry(handset)}});
}

void mobility_link::handset_removed(const dectendpoint& handset) {
    if (is_up())
        send(mobility_handsets{mobility_command::remove, {mobility_entry(handset)}});
}

void mobility_link::users_complete() {
    if (is_up())
        registration_->users_complete();
}

void mobility_link::write_xml(xml_io& xml, xml_io::index info) const {
    if (registration_)
        registration_->write_xml(xml, info);
}

} // namespace tarv_os
