#include "common/pbx/appshare/webex_client.h"

namespace tarv_os {
namespace {

struct webex_meeting final : hosted_meeting {
    MEM_CLASS(webex_meeting, "webex_meeting")
};

xml_body_node add_service_call(xml_body_node body, const char* operation) {
    return body.add("bodyContent")
        .attribute("xsi:type", lib_string("java:com.webex.service.binding.meeting.%s", operation));
}

// All elements at the end of a path. Ignores case, since the service varies it.
std::vector<xml_body_element> service_elements(xml_body_element from,
                                               std::initializer_list<const char*> path) {
    std::vector<xml_body_element> found{from};
    for (const char* name : path)
        for (const xml_body_element& parent : std::exchange(found, {}))
            for (const xml_body_element& child : parent.children())
                if (str::equal_nocase(child.name(), name))
                    found.push_back(child);
    return found;
}

void read_service_text(xml_body_element content, const char* name, text& into) {
    for (const xml_body_element& element : service_elements(content, {name}))
        into = element.content();
}

} // namespace

webex_client::webex_client(serial& user, const text& site_url, text site, text account,
                           text password, text meeting_password)
    : http_meeting_client(user, {"WEBEX_CLIENT", "WEBEX_HTTP", "webex_client"}),
      service_url_(lib_string("%s/WBXService/XMLService", site_url.view())), site_(std::move(site)),
      account_(std::move(account)), password_(std::move(password)),
      meeting_password_(std::move(meeting_password)) {}

std::unique_ptr<hosted_meeting> webex_client::make_meeting() const {
    return std::make_unique<webex_meeting>();
}

std::optional<httpclient_event_request>
webex_client::request_for(step now, const hosted_meeting& meeting) const {
    xml_body_writer document(xml_declaration::none, "serv:message");
    const xml_body_node root =
        document.root().attribute("xmlns:xsi", "http://www.w3.org/2001/XMLSchema-instance");
    const xml_body_node login = root.add("header").add("securityContext");
    login.add("webExID", account_);
    login.add("password", password_);
    login.add("siteID", site_);

    const xml_body_node body = root.add("body");
    switch (now) {
    case step::create_first: {
        const xml_body_node call = add_service_call(body, "CreateMeeting");
        if (!meeting_password_.empty())
            call.add("accessControl").add("meetingPassword", meeting_password_);
        call.add("metaData").add("confName", meeting.title);
        call.add("schedule").add("startDate");
        break;
    }
    case step::create_second:
        for (const char* operation : {"GethosturlMeeting", "GetjoinurlMeeting"})
            add_service_call(body, operation).add("meetingKey", meeting.id);
        break;
    case step::delete_first:
        add_service_call(body, "DelMeeting").add("meetingKey", meeting.id);
        break;
    case step::delete_second:
        return std::nullopt;
    }
    return post_of(service_url_, document);
}

bool webex_client::read_reply(step now, xml_body_element root, hosted_meeting& meeting) {
    if (!str::equal_nocase(root.name(), "serv:message"))
        return false;
    const auto successes = std::ranges::count_if(
        service_elements(root, {"serv:header", "serv:response", "serv:result"}),
        [](xml_body_element result) { return str::equal_nocase(result.content(), "SUCCESS"); });
    if (now == step::delete_first)
        return successes > 0;

    for (const xml_body_element& content :
         service_elements(root, {"serv:body", "serv:bodyContent"})) {
        const text type = content.attribute("xsi:type");
        if (now == step::create_first)
            read_service_text(content, "meet:meetingkey", meeting.id);
        else if (str::equal_nocase(type, "meet:GethosturlMeetingResponse"))
            read_service_text(content, "meet:hostMeetingURL", meeting.presenter);
        else if (str::equal_nocase(type, "meet:GetjoinurlMeetingResponse"))
            read_service_text(content, "meet:joinMeetingURL", meeting.attendee);
    }
    if (now == step::create_first)
        return successes > 0 && !meeting.id.empty();
    return successes >= 2 && !meeting.presenter.empty() && !meeting.attendee.empty();
}

} // namespace tarv_os
