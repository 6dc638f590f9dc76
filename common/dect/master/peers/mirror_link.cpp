#include "common/dect/master/peers/mirror_link.h"

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/peers/dectmaster_mirror.h"

namespace tarv_os {

mirror_link::mirror_link(master_context& master) : master_(master) {}

mirror_link::~mirror_link() = default;

void mirror_link::connect(const char* directory_server, const char* directory) {
    directory_server_ = modman::find_serial(directory_server);
    directory_ = ldapapi::find_for_replication(directory);
}

void mirror_link::update() {
    if (mirror_)
        return mirror_->set_name(master_.gatekeeper_name());
    if (!master_.neighbours.radios)
        return;
    mirror_ = std::make_unique<dectmaster_mirror>(master_, directory_server_, directory_);
    mirror_->start();
}

void mirror_link::renew_access() {
    if (mirror_)
        mirror_->renew_access();
}

void mirror_link::activate() {
    if (mirror_)
        mirror_->activate();
    else
        dectmaster_mirror::store_activation();
}

void mirror_link::release() {
    if (mirror_)
        mirror_->release();
}

void mirror_link::send(const dect_message& message) {
    if (mirror_)
        mirror_->send_to_peers(write_dect_message(message));
}

ip_addr mirror_link::peer() const {
    return mirror_ ? mirror_->peer() : ip_addr();
}

text mirror_link::peer_name() const {
    return mirror_ ? mirror_->peer_name() : text();
}

void mirror_link::write_xml(xml_io& xml, xml_io::index info) const {
    if (mirror_)
        mirror_->write_xml(xml, info);
}

std::string mirror_link::standbys_document() const {
    return mirror_ ? mirror_->standbys_document() : "";
}

void mirror_link::closed(serial* object) {
    if (object == mirror_.get())
        mirror_.reset();
}

} // namespace tarv_os
