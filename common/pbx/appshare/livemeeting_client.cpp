#include "common/pbx/appshare/livemeeting_client.h"

namespace tarv_os {
namespace {

constexpr const char* centre_root = "PlaceWareConfCenter";
constexpr size_t max_join_password = 63;
constexpr size_t max_join_url = 511;

struct livemeeting final : hosted_meeting {
    MEM_CLASS(livemeeting, "livemeeting")
};

void write_centre_creation(xml_body_node request, const hosted_meeting& meeting) {
    request.attribute("maxUsers", "50")
        .attribute("name", meeting.name)
        .attribute("title", meeting.title);
    const xml_body_node options = request.add("OptionList");
    options.add("DecimalOption").attribute("name", "duration").attribute("value", "300");
    options.add("BooleanOption")
        .attribute("name", "deleteContentAfterMeetingEnds")
        .attribute("value", "True");
    const xml_body_node fields = request.add("FieldList");
    for (const char* name : {"mid", "audiencePassword", "presenterPassword"})
        fields.add("Name", name);
}

} // namespace

livemeeting_client::livemeeting_client(serial& user, text base_url, text account, text password)
    : http_meeting_client(user, {"LIVEMEETING_CLIENT", "LIVEMEETING_HTTP", "livemeeting_client"}),
      base_url_(std::move(base_url)), account_(std::move(account)), password_(std::move(password)) {
}

std::unique_ptr<hosted_meeting> livemeeting_client::make_meeting() const {
    return std::make_unique<livemeeting>();
}

std::optional<httpclient_event_request>
livemeeting_client::request_for(step now, const hosted_meeting& meeting) const {
    if (now == step::create_first || now == step::delete_first)
        return httpclient_event_request{
            .url = lib_string("%s/xml/4.0/GetPostingURLRequest", base_url_.view())};
    xml_body_writer document(xml_declaration::none, centre_root);
    const xml_body_node root =
        document.root().attribute("authUser", account_).attribute("authPassword", password_);
    if (now == step::create_second)
        write_centre_creation(root.add("CreateMeetingRequest"), meeting);
    else
        root.add("DeleteMeetingRequest")
            .add("StringQuery")
            .attribute("fieldName", "mid")
            .attribute("operator", "=")
            .attribute("value", meeting.id);
    return post_of(posting_url_, document);
}

bool livemeeting_client::read_reply(step now, xml_body_element root, hosted_meeting& meeting) {
    if (!root.is(centre_root))
        return false;
    if (now == step::create_second)
        return read_meeting(
            root.child("CreateMeetingReply").child("MeetingReply").child("OptionList"), meeting);
    if (now == step::delete_second)
        return static_cast<bool>(root.child("DeleteMeetingReply"));
    posting_url_ = root.child("GetPostingURLReply").attribute("url");
    return !posting_url_.empty();
}

bool livemeeting_client::read_meeting(xml_body_element options, hosted_meeting& meeting) const {
    for (const xml_body_element& option : options.children("StringOption")) {
        const text name = option.attribute("name"), value = option.attribute("value");
        if (value.empty())
            continue;
        const auto join_url = [&](const char* role) {
            return lib_string("%s/join?id=%s&role=%s&pw=%s", base_url_.view(),
                              str::url_encode(meeting.name), role,
                              str::url_encode(value, max_join_password))
                .substr(0, max_join_url);
        };
        if (name == "mid")
            meeting.id = value;
        else if (name == "presenterPassword")
            meeting.presenter = join_url("present");
        else if (name == "audiencePassword")
            meeting.attendee = join_url("attend");
    }
    return meeting.id && meeting.presenter && meeting.attendee;
}

} // namespace tarv_os
