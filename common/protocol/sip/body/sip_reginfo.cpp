#include "common/protocol/sip/body/sip_reginfo.h"

#include "common/lib/enum_words.h"
#include "common/protocol/sip/body/sip_xml_body.h"

namespace tarv_os {

static constexpr const char* reginfo_namespace = "urn:ietf:params:xml:ns:reginfo";
constexpr enum_words<reginfo_state> reginfo_states{"init", "active", "terminated", nullptr};

bool reginfo::decode(str::view body) {
    const xml_body_reader document(body);
    const xml_body_element root = document.root();
    xml_prefixes prefixes = root.prefixes_of({reginfo_namespace});
    prefixes.insert("");
    const xml_body_element registration = root.child("registration", prefixes);
    if (!root.is("reginfo", prefixes) || !registration)
        return false;

    id = registration.attribute("id");
    aor = registration.attribute("aor");
    state = reginfo_states.value_of_nocase(registration.attribute("state"))
                .value_or(reginfo_state::none);
    return true;
}

std::string reginfo_encode(const reginfo_document& document) {
    xml_body_writer body(xml_declaration::plain, "reginfo");
    body.root()
        .attribute("xmlns", reginfo_namespace)
        .attribute("xmlns:gr", "urn:ietf:params:xml:ns:gruuinfo")
        .attribute("state", "full")
        .number_attribute("version", document.version);
    const xml_body_node registration = body.root().add("registration");
    registration.number_attribute("id", document.id)
        .attribute("aor", sip_body_uri(document.aor))
        .attribute("state", reginfo_states[document.state]);
    if (document.state == reginfo_state::active)
        registration.add("contact")
            .attribute("id", "1")
            .attribute("state", "active")
            .add("uri", document.contact);
    return body.str(sip_max_xml_body);
}

} // namespace tarv_os
