#include "common/protocol/sip/body/sip_msrtc.h"

#include "common/lib/document/xml_body.h"
#include "common/os/debug.h"

namespace tarv_os {

static xml_body_node in_msrtc_namespace(xml_body_node element, const char* path) {
    return element.attribute("xmlns", lib_string("http://schemas.microsoft.com%s", path));
}

// ---- Batch subscriptions

msrtc_adrl_categorylist_xml::msrtc_adrl_categorylist_xml(str::view body) {
    const xml_body_reader document(body);
    decode_failed_ = !document;
    if (decode_failed_) {
        debug::printf(
            "msrtc_adrl_categorylist_xml::msrtc_adrl_categorylist_xml() Decoding failed!");
        return;
    }
    const xml_body_element action = document.root("batchSub").child("action");
    for (const xml_body_element resource : action.child("adhocList").children("resource"))
        add_resource(resource.attribute("uri"));
    for (const xml_body_element category : action.child("categoryList").children("category"))
        add_category(category.attribute("name"));
}

text msrtc_adrl_categorylist_xml::get_resource(size_t n) const {
    return n < resources_.size() ? resources_[n] : text();
}

text msrtc_adrl_categorylist_xml::get_category(size_t n) const {
    return n < categories_.size() ? categories_[n] : text();
}

packet msrtc_adrl_categorylist_xml::encode() const {
    xml_body_writer body(xml_declaration::none, "batchSub");
    const xml_body_node action =
        in_msrtc_namespace(body.root(), "/2006/01/sip/batch-subscribe").add("action");
    action.attribute("name", "subscribe").attribute("id", "374005536");
    if (!resources_.empty()) {
        const xml_body_node list = action.add("adhocList");
        for (const text& uri : resources_)
            list.add("resource").attribute("uri", uri);
    }
    if (!categories_.empty()) {
        const xml_body_node list =
            in_msrtc_namespace(action.add("categoryList"), "/2006/09/sip/categorylist");
        for (const text& name : categories_)
            list.add("category").attribute("name", name);
    }
    return body.to_packet();
}

// ---- Requests to the server

packet msrtc_routing_publish(str::view uri, str::view target, uint32_t wait_seconds) {
    xml_body_writer body(xml_declaration::none, "publish");
    const xml_body_node publication = in_msrtc_namespace(body.root(), "/2006/09/sip/rich-presence")
                                          .add("publications")
                                          .attribute("uri", uri)
                                          .add("publication");
    publication.attribute("categoryName", "routing")
        .attribute("instance", "0")
        .attribute("container", "0")
        .attribute("version", "102")
        .attribute("expireType", "static");
    const xml_body_node preamble =
        in_msrtc_namespace(publication.add("routing"), "/02/2006/sip/routing")
            .attribute("name", "rtcdefault")
            .attribute("version", "1")
            .add("preamble");
    preamble.add("flags")
        .attribute("name", "clientflags")
        .attribute("value", wait_seconds ? "enablecf" : "enablecf forward_immediate");
    preamble.add("list").attribute("name", "forwardto").add("target").attribute("uri", target);
    preamble.add("wait").attribute("name", "total").number_attribute("seconds", wait_seconds);
    return body.to_packet();
}

packet msrtc_provisioning_group_list(const text& subnet) {
    xml_body_writer body(xml_declaration::none, "provisioningGroupList");
    in_msrtc_namespace(body.root(), "/2006/09/sip/provisioninggrouplist")
        .attribute("subnet", subnet);
    for (const char* name :
         {"endpointConfiguration", "locationPolicy", "mediaConfiguration", "meetingPolicy",
          "presencePolicyV2", "privacyPublicationGrammar", "publicationGrammar",
          "ServerConfiguration", "ucPolicy", "userSetting", "publicProviders"})
        body.root().add("provisioningGroup").attribute("name", name);
    return body.to_packet();
}

packet msrtc_roaming_self_list() {
    xml_body_writer body(xml_declaration::none, "roamingList");
    in_msrtc_namespace(body.root(), "/2006/09/sip/roaming-self");
    for (const char* type : {"categories", "containers", "subscribers"})
        body.root().add("roaming").attribute("type", type);
    in_msrtc_namespace(body.root().add("roamingEx"), "/2007/09/sip/roaming-self-ex")
        .attribute("type", "delegates");
    return body.to_packet();
}

// ---- Answers of the server

static constexpr int max_msrtc_answer = 8192;

void vnd_microsoft_roaming_self::decode_response(const packet& body) {
    static constexpr std::pair<const char*, const char*> lists[] = {{"categories", "category"},
                                                                    {"containers", "container"},
                                                                    {"subscribers", "subscriber"},
                                                                    {"delegates", "delegate"}};
    const xml_body_reader document(body, max_msrtc_answer);
    if (!document)
        return debug::printf("vnd_microsoft_roaming_self::decode_response() Decode error!");
    const xml_body_element data = document.root("roamingData");
    for (const auto& [list, entry] : lists)
        for (const xml_body_element element : data.child(list).children(entry))
            debug::printf("DEBUG  %s(%s)", entry, element.attribute("name").or_null());
}

static void print_provision_group(xml_body_element group) {
    const text group_name = group.attribute("name");
    debug::printf("DEBUG  <%s>", group_name.or_null());
    for (const xml_body_element property : group.child("propertyEntryList").children("property")) {
        const text name = property.attribute("name");
        if (const text value = property.content(); !value.empty())
            debug::printf("DEBUG \t %s: %s", name.or_null(), value.c_str());
        else
            debug::printf("DEBUG \t %s", name.or_null());
    }
    debug::printf("DEBUG  </%s>", group_name.or_null());
}

void vnd_microsoft_roaming_provisioning_v2::decode_response(const packet& body) {
    const xml_body_reader document(body, max_msrtc_answer);
    if (!document)
        return debug::printf(
            "vnd_microsoft_roaming_provisioning_v2::decode_response() Decode error!");
    for (const xml_body_element group :
         document.root("provisionGroupList").children("provisionGroup"))
        print_provision_group(group);
}

} // namespace tarv_os
