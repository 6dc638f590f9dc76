#include "common/pbx/registrar/pbx_registration.h"

#include "common/pbx/admin/admin_request.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_identity.h"
#include "common/protocol/soap/soap_appl.h"

namespace tarv_os {

pbx_registration::pbx_registration(context_t reference, registration_origin from, pbx_user& user,
                                   voip_interface* interface, shared_signaling sig,
                                   registered_endpoint endpoint)
    : reference_(reference), origin_(from), user_(&user), interface_(interface),
      sig_(std::move(sig)), endpoint_(std::move(endpoint)) {}

void pbx_registration::refresh(pbx_user& user, registered_endpoint endpoint) {
    user_ = &user;
    endpoint_ = std::move(endpoint);
}

bool pbx_registration::has_device() const {
    return endpoint_.hw.empty() || user_->identity().find_device(endpoint_.hw);
}

bool pbx_registration::user_talks() const {
    return user_->kind() == user_kind::user && user_->talks_at(reference_);
}

void pbx_registration::send(event e) const {
    if (origin_ == registration_origin::endpoint)
        interface_->send_ras(std::move(e));
    else
        user_->pbx().own_serial().send(sig_.get(), std::move(e));
}

void pbx_registration::await_answer(serial& session) {
    if (awaiting_.get() != &session)
        answer({});
    awaiting_ = &session;
}

void pbx_registration::answer(std::string_view data) {
    soap_http_session::send_response(
        std::exchange(awaiting_, {}),
        packet(data.empty() ? std::string_view(admin_reply::parameters_missing) : data));
}

std::string pbx_registration::ep_xml() const {
    return xml_text_of([&](xml_body_node top) {
        top.add("ep")
            .attribute("addr", lib_string("%a", endpoint_.addr))
            .number_attribute("port", endpoint_.port)
            .text_if_any("hw", endpoint_.name);
    });
}

std::string pbx_registration::product_xml() const {
    return xml_text_of([&](xml_body_node top) {
        top.add("product")
            .text_if_any("text", endpoint_.product)
            .text_if_any("version", endpoint_.version);
    });
}

} // namespace tarv_os
