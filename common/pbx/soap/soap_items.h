// Reports of users and calls for SOAP applications, in each version of the interface.
#pragma once

#include "common/lib/document/soap.h"
#include "common/voip/endpoint_addr.h"

#include <optional>
#include <vector>

namespace tarv_os {

class pbx_connector_api;
class pbx_user;

// The version of the interface that an element of the request names, such as <v800/>. None without
// such an element.
std::optional<uint32_t> marked_soap_version(soap_reader& request);

// The writer for repeated items: an array up to version 1000, the parent itself in later versions.
soap_writer soap_item_list(soap_writer parent, uint32_t version, const char* name,
                           const char* item_type);

struct pbx_soap_info {
    const char* type;
    int32_t vali = 0;
    std::string vals;
};
std::optional<pbx_soap_info> soap_conference_info(const pbx_connector_api& leg);

// A party that has been involved in a call.
struct pbx_soap_party {
    const char* type;
    endpoint_addr address;
};

struct pbx_soap_user_report {
    const pbx_user* user = nullptr; // null marks the end of the initial list
    bool removed = false;
    bool configuration = false; // the configuration has changed
};
packet pbx_soap_user_item(uint32_t version, const pbx_soap_user_report& report);

struct pbx_soap_call_report {
    const pbx_connector_api* leg = nullptr;
    int32_t user = 0; // handle of the user
    int32_t call = 0; // handle of the call
    bool active = true;
    const char* message = "";
    std::vector<pbx_soap_info> infos;
    std::vector<pbx_soap_party> parties;
};
packet pbx_soap_call_item(uint32_t version, const pbx_soap_call_report& report);

} // namespace tarv_os
