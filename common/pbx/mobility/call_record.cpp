#include "common/pbx/mobility/call_record.h"

#include "common/os/log_events.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/pbx/users/pbx_user.h"
#include "common/voip/fty/fty_transfer.h"

namespace tarv_os {

static text hex_of(const guid& id) {
    return id == guid{} ? text() : text(lib_string("%.*H", id.size(), id.data()));
}

call_record::call_record(const pbx_user& user, const party_number& number, direction dir) {
    document_.root()
        .attribute("guid", hex_of(user.record().guid))
        .attribute("cn", user.cn())
        .attribute("e164", text::unless_empty(number.digits()))
        .attribute("dir", dir == direction::to ? "to" : "from");
}

void call_record::add_event(const pbx_connector_api& leg, const char* message) {
    add_event(leg, message, party_of(leg.parties().remote));
}

void call_record::add_event(const pbx_connector_api& leg, const char* message,
                            const sig_party& party) {
    document_.root()
        .add("event")
        .attribute("msg", message)
        .number_attribute("time", kernel::get_date())
        .attribute("e164", text::unless_empty(party.number.digits()))
        .attribute("h323", text::unless_empty(party.name.utf8()))
        .attribute("conf", hex_of(leg.ids().conference));
}

void call_record::note_transfer_origin(const pbx_connector_api& leg) {
    const auto* transfer = find_facility<fty_event_ct_setup>(leg.setup().facilities);
    if (transfer && !std::exchange(origin_noted_, true))
        add_event(leg, "transfer-from", {transfer->transferring, transfer->name});
}

void call_record::send(const pbx_connector_api& leg) {
    const packet whole = document_.to_packet();
    for (const serial_ref& taker : leg.pbx().links().call_records)
        leg.pbx().own_serial().send(taker,
                                    log_event_packet{.data = whole, .kind = log_kind::call_record});
}

} // namespace tarv_os
