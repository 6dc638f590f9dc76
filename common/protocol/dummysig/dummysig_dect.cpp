#include "common/protocol/dummysig/dummysig_dect.h"

#include "common/protocol/dummysig/dummysig_soap.h"

namespace tarv_os {

// ---- Items

enum class status_field : uint8_t { absent, present };

static packet item_of(const dummysig_endpoint& handset, const char* type,
                      status_field status = status_field::absent) {
    const auto subscription = handset.subscription.view();
    xml_io document;
    soap_writer item = soap_writer(document).begin_struct("item");
    item.put_string("type", type)
        .put_string("ipei", handset.ipei.view())
        .put_string("dsp", handset.display.view())
        .put_string("pin", handset.pin.view())
        .put_string("subscription", lib_string("%H", octets(subscription)))
        .put_int("seq", handset.seq)
        .put_int("ack", handset.ack)
        .put_int("num", handset.num)
        .put_string("mail-box-number", lib_string("%n", handset.mail_box));
    if (status == status_field::present)
        item.put_int("status", handset.status);
    return document.encode();
}

// Makes an event for SOAP clients that has no data of a handset.
static packet bare_item(const char* type, std::string_view ipei = {}) {
    xml_io document;
    soap_writer(document)
        .begin_struct("item")
        .put_string("type", type)
        .put_string("ipei", ipei)
        .put_string("dsp", "")
        .put_string("pin", "")
        .put_string("subscription", "");
    return document.encode();
}

void dummysig_dect::send_to_clients(const packet& item) const {
    for (soap_handle_session& session : module_.sessions())
        static_cast<dummysig_session&>(session).put(dummysig_session::dect_item, item);
}

void dummysig_dect::send_handsets(dummysig_session& session) const {
    for (const auto& [reference, handset] : handsets_)
        session.put(dummysig_session::dect_item, item_of(*handset, "dect-add"));
}

// ---- Handsets

dummysig_endpoint* dummysig_dect::find(context_t reference) const {
    const auto found = handsets_.find(reference);
    return found == handsets_.end() ? nullptr : found->second.get();
}

void dummysig_dect::remove(const dummysig_endpoint& handset) {
    send_to_clients(item_of(handset, "dect-del"));
    handsets_.erase(handset.reference);
}

// ---- Events from the call layer

void dummysig_dect::handle(event& e) {
    using dect = dummysig_dect;
    dispatch<&dect::on_add, &dect::on_del, &dect::on_req_reject, &dect::on_subscription,
             &dect::on_config_radio, &dect::on_master_up, &dect::on_master_down,
             &dect::on_location_update, &dect::on_location_update_ack, &dect::on_location_cancel,
             &dect::on_mwi>(*this, e);
}

void dummysig_dect::on_add(sig_event_dect_add& e) {
    std::unique_ptr<dummysig_endpoint>& place = handsets_[e.ref];
    if (place)
        by_ipei_.get(*place);
    else
        place = std::make_unique<dummysig_endpoint>();
    dummysig_endpoint& handset = *place;
    handset.reference = e.ref;
    handset.ipei = e.ipei;
    handset.display = e.display;
    handset.pin = e.pin;
    handset.subscription = e.subscription.view();
    if (const dummysig_endpoint* older = find(e.ipei))
        handsets_.erase(older->reference);
    by_ipei_.put(handset);
    send_to_clients(item_of(handset, "dect-add"));
}

void dummysig_dect::on_del(sig_event_dect_del& e) {
    if (const dummysig_endpoint* handset = find(e.ref))
        remove(*handset);
    module_.endpoint.send_bound(sig_event_dect_del_ack{.ref = e.ref});
}

void dummysig_dect::on_req_reject(sig_event_dect_req_reject& e) {
    send_to_clients(bare_item("dect-request-reject", e.ipei));
}

void dummysig_dect::on_subscription(sig_event_dect_subscription& e) {
    constexpr const char* type = "dect-subscription";
    dummysig_endpoint* handset = find(e.ipei);
    if (handset)
        handset->subscription = e.subscription;
    send_to_clients(handset ? item_of(*handset, type) : bare_item(type));
}

void dummysig_dect::on_config_radio(sig_event_dect_config_radio&) {
    send_to_clients(bare_item("dect-config-radio"));
}

void dummysig_dect::on_master_up(sig_event_dect_master_up&) {
    send_to_clients(bare_item("dect-master-up"));
}

void dummysig_dect::on_master_down(sig_event_dect_master_down&) {
    send_to_clients(bare_item("dect-master-down"));
}

void dummysig_dect::on_location_update(sig_event_dect_location_update&) {
    send_to_clients(bare_item("dect-location-update"));
}

void dummysig_dect::on_location_update_ack(sig_event_dect_location_update_ack& e) {
    dummysig_endpoint* handset = find(e.ref);
    if (!handset)
        return;
    handset->status = static_cast<uint8_t>(e.status);
    send_to_clients(item_of(*handset, "dect-location-update-ack", status_field::present));
}

void dummysig_dect::on_location_cancel(sig_event_dect_location_cancel& e) {
    if (const dummysig_endpoint* handset = find(e.ref))
        send_to_clients(item_of(*handset, "dect-location-cancel"));
}

void dummysig_dect::on_mwi(sig_event_dect_mwi& e) {
    dummysig_endpoint* handset = find(e.ref);
    if (!handset)
        return;
    handset->seq = e.seq;
    handset->ack = e.ack;
    handset->num = e.num;
    handset->mail_box = e.number;
    send_to_clients(item_of(*handset, "dect-mwi"));
}

// ---- Requests from clients

static uint8_t read_language(soap_request& request) {
    const text language = request.get_string("language");
    return language ? static_cast<uint8_t>(str::to_unsigned(language)) : 255;
}

void dummysig_dect::handle(soap_request& request) {
    sig& endpoint = module_.endpoint;
    const text type = request.get_string("type");
    const text ipei = request.get_string("ipei");
    if (type == "dect-subscription") {
        std::array<uint8_t, 64> bytes;
        const size_t count = str::hex_to_bytes(request.get_string("subscription"), bytes);
        endpoint.send_bound(sig_event_dect_subscription{
            .ipei = ipei, .subscription = std::span<const uint8_t>(bytes).first(count)});
    } else if (type == "dect-request" && ipei) {
        endpoint.send_bound(sig_event_dect_req{.ipei = ipei,
                                               .ar_request = request.get_bool("ar-request"),
                                               .ck_request = request.get_bool("ck-request")});
    }
    dummysig_endpoint* handset = find(ipei);
    if (!handset)
        return;
    const context_t reference = handset->reference;
    if (type == "dect-location-update") {
        endpoint.send_bound(sig_event_dect_location_update{.ref = reference,
                                                           .dsp_cap = 52,
                                                           .no_of_lines = 2,
                                                           .char_per_line = 12,
                                                           .cntl_codes = 140,
                                                           .esc = 1,
                                                           .language = read_language(request)});
    } else if (type == "dect-location-complete") {
        endpoint.send_bound(
            sig_event_dect_location_complete{.ref = reference,
                                             .language = read_language(request),
                                             .product_id = request.get_string("product-id"),
                                             .sw_version = request.get_string("sw-version"),
                                             .oem = request.get_string("oem")});
    } else if (type == "dect-location-cancel") {
        remove(*handset);
        endpoint.send_bound(sig_event_dect_location_cancel{.ref = reference});
    } else if (type == "dect-location-cancel-cfm") {
        remove(*handset);
        endpoint.send_bound(sig_event_dect_location_cancel_cfm{.ref = reference});
    } else if (type == "dect-mwi-ack") {
        endpoint.send_bound(sig_event_dect_mwi_ack{
            .ref = reference, .ack = static_cast<uint8_t>(request.get_int("ack"))});
    }
}

} // namespace tarv_os
