#include "common/pbx/record/stored_address.h"

#include "common/pbx/record/record_xml.h"
#include "common/pbx/record/user_parts.h"

namespace tarv_os {

void store_address(xml_body_node parent, const char* element, const endpoint_addr& address) {
    if (!address.is_set())
        return;
    const xml_body_node stored = parent.add(element);
    write_record(stored, party_record::of({address.number, address.h323}));
    if (address.number.octet3() == party_number::private_plan)
        stored.attribute("ext", "false");
}

} // namespace tarv_os
