// The call detail record of one leg.
#pragma once

#include "common/lib/document/xml_body.h"
#include "common/voip/party.h"

namespace tarv_os {

class pbx_connector_api;
class pbx_user;

// Writes <cdr guid cn e164 dir> with an <event msg time e164 h323 conf/> for each event of the
// call.
class call_record {
public:
    // Whether the call goes to the user or comes from the user.
    enum class direction : uint8_t { to, from };

    call_record(const pbx_user& user, const party_number& number, direction dir);

    void add_event(const pbx_connector_api& leg, const char* message);
    // Adds the transferring party of a transferred call. Does so only once.
    void note_transfer_origin(const pbx_connector_api& leg);
    // Sends the record to the modules that take call records.
    void send(const pbx_connector_api& leg);

private:
    void add_event(const pbx_connector_api& leg, const char* message, const sig_party& party);

    xml_body_writer document_{xml_declaration::none, "cdr"};
    bool origin_noted_ = false;
};

} // namespace tarv_os
