#include "common/pbx/client/calls/client_gui.h"

#include "common/os/debug.h"
#include "common/pbx/client/clean_xml.h"
#include "common/pbx/client/client_display.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/users/pbx_user.h"

namespace tarv_os {

pbx_client_gui_session::pbx_client_gui_session(pbx_client_session& session, uint32_t id,
                                               const sig_party& target)
    : session_(session), id_(id) {
    xml_body_writer added(xml_declaration::none, "add-gui");
    added.root()
        .number_attribute("id", id_)
        .text_if_any("number", lib_string("%n", target.number))
        .text_if_any("name", target.name.utf8());
    session_.queue_notification(added.to_packet());
    gui_ = open_gui(session_.user(), *this, target);
}

pbx_client_gui_session::~pbx_client_gui_session() {
    gui_ = nullptr;
    session_.queue_notification(packet(lib_string("<remove-gui id=\"%u\"/>", id_)));
    watch("_pbx_client_gui_session");
}

void pbx_client_gui_session::send(std::string_view command) const {
    if (gui_ && up_)
        send_gui_command(gui_, command);
}

void pbx_client_gui_session::state(const endpoint_addr& target, bool up) {
    up_ = up;
    xml_body_writer update(xml_declaration::none, "update-gui-state");
    const xml_body_node gui = update.root();
    gui.number_attribute("id", id_).attribute("state", up ? "up" : "down");
    if (up)
        gui.text_if_any("displaynumber", lib_string("%n", target.number))
            .text_if_any("displayname", display_name_of(target));
    session_.queue_notification(update.to_packet());
}

void pbx_client_gui_session::content(const packet& xml) {
    xml_body_writer update(xml_declaration::none, "update-gui");
    update.root().number_attribute("id", id_).add_xml(clean_xml(xml.str()));
    session_.queue_notification(update.to_packet());
}

// The object makes the client place a call: "call-initiate /number 20".
void pbx_client_gui_session::command(std::string_view request_line) {
    constexpr size_t max_words = 5;
    std::string line(request_line);
    const std::vector<const char*> words = lib_tokenize(line.data(), max_words).words;
    if (words.empty() || std::string_view(words[0]) != "call-initiate")
        return;
    const text number = str::args_value(words, "/number"), name = str::args_value(words, "/name");
    if (number.empty() && name.empty())
        return;
    xml_body_writer request(xml_declaration::none, "request-call");
    request.root().text_if_any("number", number).text_if_any("name", name);
    session_.queue_notification(request.to_packet());
}

} // namespace tarv_os
