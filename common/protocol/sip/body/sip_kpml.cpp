#include "common/protocol/sip/body/sip_kpml.h"

#include "common/protocol/sip/body/sip_xml_body.h"

namespace tarv_os {

void kpml_request::decode(const packet& body) {
    constexpr int max_request = 4096;
    *this = {};
    const xml_body_reader document(body, max_request);
    const xml_body_element pattern = document.root("kpml-request").child("pattern");
    if (!pattern)
        return;

    inter_digit_timer = pattern.number_attribute("interdigittimer", 0);
    critical_digit_timer = pattern.number_attribute("criticaldigittimer", 0);
    extra_digit_timer = pattern.number_attribute("extradigittimer", 0);
    persist = pattern.attribute("persist");
    for (const xml_body_element element : pattern.children("regex"))
        if (regexes.size() < max_regexes)
            regexes.push_back({.tag = element.attribute("tag"), .pattern = element.content()});
}

static const char* kpml_code_text(uint32_t code) {
    static constexpr std::pair<uint32_t, const char*> texts[] = {
        {kpml_success, "Success"},
        {402, "User Terminated without Match"},
        {423, "Timer Expired"},
        {481, "Dialog Not Found"},
        {487, "Subscription Expired"},
        {501, "Bad Document"},
        {502, "Namespace Not Supported"},
        {531, "Persistent Subscriptions Not Supported"},
        {532, "Multiple Regular Expressions Not Supported"},
        {533, "Multiple Subscriptions on a Dialog Not Supported"},
        {534, "Too Many Regular Expressions"},
    };
    for (const auto& [known, words] : texts)
        if (known == code)
            return words;
    return "OK";
}

std::string kpml_response_encode(uint32_t code, const text& digits, const text& tag) {
    xml_body_writer body(xml_declaration::plain, "kpml-response");
    body.root()
        .attribute("xmlns", "urn:ietf:params:xml:ns:kpml-response")
        .attribute("version", "1.0")
        .number_attribute("code", code)
        .attribute("text", kpml_code_text(code))
        .attribute("digits", digits)
        .attribute("tag", tag);
    return body.str(sip_max_xml_body);
}

} // namespace tarv_os
