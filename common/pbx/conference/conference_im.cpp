#include "common/pbx/conference/conference_im.h"

#include "common/pbx/conference/conference_trace.h"
#include "common/pbx/legs/endpoint_facilities.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/users/user_im.h"
#include "common/pbx/watch/pbx_im_session.h"

namespace tarv_os {

class pbx_conference_im_ep final : public retirable, public pbx_im_session_ep {
public:
    MEM_CLASS_DESCRIBED(pbx_conference_im_ep, "pbx_conference_im_ep",
                        describe_by_dump<pbx_conference_im_ep>)

    pbx_conference_im_ep(pbx_conference_im& room, pbx_im_session& session)
        : room_(room), session_(session), address_(session.remote()) {
        trace("new.");
    }

    bool is_connected() const { return !retired() && state_ == im_state::connected; }

    void send(const char* what, fty_event_im_message message) {
        if (retired())
            return;
        trace(what);
        session_.send(*this, std::move(message));
    }

    void close() {
        trace("close.");
        session_.leave(*this);
    }

    const endpoint_addr& address() const { return address_; }

    void write_xml(xml_body_node list, const party_number& number) const {
        list.add("ep")
            .attribute("display", name())
            .text_if_any("name", address_.h323.utf8())
            .text_if_any("number", number.digits());
    }

    std::string dump() const {
        return lib_string("      pbx conference im ep | state %u | name %s\r\n",
                          static_cast<unsigned>(state_), name());
    }

    static std::string summary(const char* what, const fty_event_im_message& message) {
        return lib_string("im %s, sender %s, len %i%s.", what,
                          message.sender ? message.sender.view() : "unknown",
                          message.message.view().size(), message.typing ? ", typing" : "");
    }

private:
    std::string name() const {
        for (const std::string& each :
             {std::string(address_.dn.view()), std::string(address_.cn.view()),
              address_.h323.utf8(), std::string(address_.number.digits())})
            if (!each.empty())
                return each;
        return "Unknown";
    }

    void im_state_changed(pbx_im_session&, im_state state) override {
        if (retired())
            return;
        trace(lib_string("im state %i.", static_cast<int>(state)));
        state_ = state;
        if (state == im_state::connected)
            room_.send_participants();
        if (state == im_state::down) {
            trace("deleted.");
            room_.remove(*this);
        }
    }

    void im_recv(const fty_event_im_message& message) override {
        trace(summary("recv", message));
        const std::string_view sender = message.sender.view();
        if (sender != "ROOM" && (sender == name() || is_signed_by_address(message, address_)))
            room_.relay(*this, message);
    }

    void trace(std::string_view what) const {
        conference_trace(room_.config(), "PBX_CONFERENCE_IM_EP", this, what);
    }

    pbx_conference_im& room_;
    pbx_im_session& session_;
    const endpoint_addr address_;
    im_state state_ = im_state::alerting;
};

struct pbx_conference_im_room {
    MEM_CLASS_DESCRIBED(pbx_conference_im_room, "pbx_conference_im_room",
                        describe_by_dump<pbx_conference_im_room>)

    const int64_t start = kernel::get_date();
    std::vector<std::unique_ptr<pbx_conference_im_ep>> members;

    std::string dump() const {
        std::string out =
            lib_string(" pbx conference im room\r\n    room number: 0 | pin - | start %s \r\n",
                       conference_time_text(start));
        for (const auto& member : members)
            out += member->dump();
        return out;
    }
};

pbx_conference_im::pbx_conference_im(pbx_user& user, const pbx_conference_config& config,
                                     uint16_t instance)
    : user_(user), config_(config), instance_(instance) {
    user.im().add_info(*this, user_im::presence_of::open);
}

pbx_conference_im::~pbx_conference_im() {
    if (const auto room = std::move(room_))
        for (auto& owned : room->members) {
            pbx_conference_im_ep& member = *owned;
            retire(std::move(owned));
            member.close();
        }
    user_.im().remove_info(*this);
}

std::vector<pbx_conference_im_ep*> pbx_conference_im::members() const {
    std::vector<pbx_conference_im_ep*> all;
    if (room_)
        for (const auto& member : room_->members)
            all.push_back(member.get());
    return all;
}

void pbx_conference_im::im_session_added(pbx_im_session& session) {
    trace("added", session);
    if (!room_)
        room_ = std::make_unique<pbx_conference_im_room>();
    auto& member =
        *room_->members.emplace_back(std::make_unique<pbx_conference_im_ep>(*this, session));
    session.add_ep(member);
    session.accept(member);
}

void pbx_conference_im::im_session_deleted(pbx_im_session& session) {
    trace("deleted", session);
}

void pbx_conference_im::trace(const char* what, const pbx_im_session& session) const {
    if (config_.trace)
        debug::printf("PBX_CONFERENCE_IM(%i): im session %s (%n)", instance_, what,
                      session.remote().number);
}

void pbx_conference_im::remove(pbx_conference_im_ep& member) {
    if (!room_)
        return;
    const auto found =
        std::ranges::find(room_->members, &member, [](auto& each) { return each.get(); });
    if (found == room_->members.end())
        return;
    retire(std::move(*found));
    room_->members.erase(found);
    if (room_->members.empty())
        room_.reset();
    send_participants();
}

void pbx_conference_im::relay(const pbx_conference_im_ep& from,
                              const fty_event_im_message& message) const {
    for (pbx_conference_im_ep* member : members())
        if (member != &from)
            member->send(
                from.summary("send", message).c_str(),
                {.sender = message.sender, .message = message.message, .typing = message.typing});
}

void pbx_conference_im::send_participants() const {
    for (pbx_conference_im_ep* member : members()) {
        const std::string list = xml_text_of([&](xml_body_node top) {
            const xml_body_node element = top.add("participants").attribute("type", "conference");
            for (const pbx_conference_im_ep* other : members())
                if (other != member && other->is_connected())
                    other->write_xml(element, number_for_reader(other->address().number, user_,
                                                                member->address()));
        });
        member->send("im send participants.",
                     {.sender = user_.display_name(), .participants = list});
    }
}

} // namespace tarv_os
