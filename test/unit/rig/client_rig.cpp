#include "test/unit/rig/client_rig.h"

#include "common/lib/document/xml_body.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/record/record_xml.h"

namespace tarv_os {

static std::string password_of_account(const std::string& name) {
    return "secret-" + name;
}

client_rig::client_rig(const std::string& options, const std::string& client_options)
    : pbx_rig("/client-enabled " + options) {
    kernel.random_step = 1; // gives each session another number
    pbx().secrets().create("master");
    modman::cmd_cmdline(("PBX0 pbx_client CLIENT PBX0-DIR PBX0-DIR " + client_options).c_str());
}

pbx_phone client_rig::add_account(const std::string& name, const std::string& number,
                                  const std::string& attributes,
                                  std::vector<std::string> elements) {
    const auto password = pbx().secrets().encipher(password_of_account(name));
    elements.push_back(lib_string("<user pwd='%s' %s/>", hex_of_bytes(*password), attributes));
    put_user(name, number, elements);
    return {&phones(), stack().admit(name, {.addr = ip_addr::v4(192, 0, 2, 9),
                                            .port = ++last_port_,
                                            .authenticated = true})};
}

// ---- The client

pbx_client_app::pbx_client_app(serial& pbx, const std::string& name) : pbx_client_app(pbx) {
    log_in(name, password_of_account(name));
}

pbx_client_app::pbx_client_app(serial& pbx) {
    partner = &pbx;
    const std::string text = exchange("connect-request", {{"realm", "pbx.example"}});
    const xml_body_reader document(text);
    const xml_body_element answer = document.root("login-request");
    const auto number = [&](const char* attribute) {
        return str::to_unsigned(answer.text_attribute(attribute));
    };
    keys = {.realm = "pbx.example",
            .session = number("session"),
            .server_nonce = number("nonce"),
            .client_nonce = 99};
}

std::string pbx_client_app::log_in(const std::string& name, const std::string& password,
                                   const std::string& profile) {
    keys.user = name;
    keys.password = password;
    argument_list arguments{{"username", name}, {"nonce", "99"}};
    if (!profile.empty())
        arguments.emplace_back("profile", profile);
    const std::string answer = checked(
        send_signed_as("login", arguments, "login" + (profile.empty() ? "" : ":" + profile)),
        "connect");
    if (answer.starts_with("<connect "))
        welcome_ = answer;
    return answer;
}

std::string pbx_client_app::ask(const std::string& message, const argument_list& arguments) {
    std::string words = message;
    for (const auto& [name, value] : arguments)
        words += ":" + value;
    return checked(send_signed_as(message, arguments, words), "ok");
}

std::string pbx_client_app::send_signed_as(const std::string& message,
                                           const argument_list& arguments,
                                           const std::string& signed_words, int number_ahead) {
    // The client signs its requests with the nonce that the PBX has sent.
    client_signature own = keys;
    own.client_nonce = keys.server_nonce;
    const uint32_t number = number_ + number_ahead;
    argument_list all = arguments;
    all.emplace_back("seq", std::to_string(number));
    all.emplace_back("digest", hex_of_bytes(own.of_reply(number, signed_words)));
    return post(message, all);
}

std::string pbx_client_app::post(const std::string& message, const argument_list& arguments) {
    const std::string answer = exchange(message, arguments);
    hold_poll();
    return answer;
}

void pbx_client_app::hold_poll() {
    while (connected() && !std::exchange(polling_, true))
        updates_ += exchange("update-request", {{"seq", std::to_string(poll_number_)}});
}

std::string pbx_client_app::exchange(const std::string& message, const argument_list& arguments) {
    std::string line = "CLIENT pbx-client-message /message " + message;
    if (keys.session)
        line += lib_string(" /session %u", keys.session);
    for (const auto& [name, value] : arguments)
        if (!value.empty())
            line += lib_string(" /%s %E", name, value);
    send(partner, module_event_cmd{.data = packet(line)});
    return take_answers();
}

std::string pbx_client_app::take_answers() {
    serial_queue_run();
    std::string answer;
    for (const event& e : news())
        if (const auto* result = e.as<module_event_cmd_result>()) {
            const std::string text = result->data.str();
            text.starts_with("<update ") ? take_update(text) : void(answer += text);
        }
    return answer;
}

// Removes the number and signature from an answer if they are right.
std::string pbx_client_app::checked(std::string answer, const char* element) {
    const std::string end = lib_string(" seq=\"%u\" digest=\"%s\"/>", number_,
                                       hex_of_bytes(keys.of_reply(number_, element)));
    if (!answer.ends_with(end))
        return answer;
    ++number_;
    answer.resize(answer.size() - end.size());
    return answer == lib_string("<ok session=\"%u\"", keys.session) ? "ok" : answer + "/>";
}

void pbx_client_app::take_update(const std::string& update) {
    std::string inner;
    if (const size_t start = update.find('>') + 1; start < update.size())
        inner = update.substr(start, update.rfind("</update>") - start);
    const std::string head =
        lib_string("<update session=\"%u\" seq=\"%u\" digest=\"%s\"", keys.session, poll_number_,
                   hex_of_bytes(keys.of_update(poll_number_, packet(inner))));
    updates_ += update.starts_with(head) ? inner : "(badly signed) " + update;
    ++poll_number_;
    polling_ = false;
}

std::string pbx_client_app::updates() {
    updates_ += take_answers();
    hold_poll();
    std::ranges::replace(updates_, '"', '\'');
    return std::exchange(updates_, {});
}

} // namespace tarv_os
