#include "common/os/modular.h"

#include "common/lib/str.h"

#include <cstring>

namespace tarv_os {

// ---- Defaults

modular_session::upload_answer modular_session::data(serial&, packet, bool) {
    return {packet("?")};
}

modular_account modular_target::lookup(const char*, bool, uint8_t) {
    return {};
}

packet modular_target::cmd_text(serial&, packet, const char*) {
    return packet("?");
}

packet modular_entity::path_cmd(serial&, arguments, const char*) {
    return packet("?\r\n");
}

// ---- Sub-objects

static constinit modular_handler* newest_handler = nullptr;

modular_handler::modular_handler(const char* type)
    : type_(type), next_(std::exchange(newest_handler, this)) {}

modular_handler* modular_handler::first() {
    return newest_handler;
}

modular_handler* modular_handler::find(const char* type) {
    modular_handler* handler = newest_handler;
    while (handler && std::strcmp(handler->type_, type) != 0)
        handler = handler->next_;
    return handler;
}

modular_entity::modular_entity(modular& owner, arguments args)
    : owner_(owner), name_(args[1]),
      full_name_(lib_string("%s %s", owner.instance_name(), args[1])) {}

bool modular::cmd(arguments args) {
    modular_handler* handler = args.size() < 2 ? nullptr : modular_handler::find(args[0]);
    if (!handler)
        return false;
    const arguments own = args.subspan(2);
    for (const auto& entity : entities_)
        if (std::strcmp(entity->name(), args[1]) == 0)
            return entity->cmd(false, own);
    std::unique_ptr<modular_entity> made = handler->create(*this, args);
    if (!made)
        return false;
    entities_.push_front(std::move(made));
    return entities_.front()->cmd(true, own);
}

modular_entity* modular::find_entity(std::string_view name) const {
    for (const auto& entity : entities_)
        if (str::equal_nocase(entity->name(), name))
            return entity.get();
    return nullptr;
}

// ---- The module

modular::modular(const char* instance_name, const char* serial_name, uint16_t level)
    : module_entity(instance_name), serial(serial_name, level, false, this) {}

modular::~modular() {
    delete_objects();
}

void modular::delete_objects() {
    while (!sessions_.empty())
        sessions_.extract(sessions_.begin());
    while (!entities_.empty()) {
        const std::unique_ptr<modular_entity> newest = std::move(entities_.front());
        entities_.pop_front();
    }
}

void modular::serial_event(serial* sender, event& e) {
    if (answer(*sender, e))
        return;
    const auto* upload = e.as<module_event_upload>();
    const auto* message = e.as<module_event_message>();
    const bool belongs_to_no_session =
        (upload && !upload->context) || (message && !message->context);
    if (belongs_to_no_session ||
        !dispatch<&modular::on_close, &modular::on_login, &modular::on_login_digest,
                  &modular::on_logout, &modular::on_cmd, &modular::on_upload, &modular::on_message>(
            *this, e, *sender))
        module_event(sender, e);
}

void modular::on_close(serial_event_close& e, serial&) {
    serial_close(e);
}

void modular::serial_close(const serial_event_close& e) {
    delete_closed(e);
}

// ---- Sessions

modular_session::modular_session()
    : context_([] {
          static context_t last = 0;
          return ++last;
      }()) {}

void modular_session::end() {
    if (owner_)
        owner_->end(*this);
}

void modular::keep(std::unique_ptr<modular_session> session) {
    session->owner_ = this;
    sessions_.emplace(session->context(), std::move(session));
}

modular_session* modular::find_session(context_t context) const {
    const auto found = sessions_.find(context);
    return found == sessions_.end() ? nullptr : found->second.get();
}

void modular::end(modular_session& session) {
    sessions_.extract(session.context());
    if (!in_logout_)
        close_when_empty();
}

void modular::close() {
    closing_ = true;
    for (const auto& [context, session] : sessions_)
        send(session->client(), module_event_logout_request{});
    close_when_empty();
}

void modular::close_when_empty() {
    if (closing_ && sessions_.empty()) {
        closing_ = false; // report the end only once
        send(close_receiver(), serial_event_close{this});
    }
}

void modular::on_logout(module_event_logout& e, serial& client) {
    if (modular_session* session = find_session(e.context)) {
        in_logout_ = true;
        session->logout();
        in_logout_ = false;
    }
    send(client, module_event_logout_result{});
    close_when_empty();
}

void modular::on_message(module_event_message& e, serial&) {
    if (modular_session* session = find_session(e.context))
        session->message(std::move(e.data), e.close);
}

void modular::on_upload(module_event_upload& e, serial& requester) {
    modular_session* session = find_session(e.context);
    if (!session)
        return;
    modular_session::upload_answer answer = session->data(requester, std::move(e.data), e.last);
    if (e.last || answer.info)
        send(requester,
             module_event_upload_result{.complete = true, .info = std::move(answer.info)});
    else if (answer.taken)
        send(requester, module_event_upload_result{});
}

// ---- Commands

constexpr int max_command = 8192;
constexpr size_t max_command_words = 1024;

void modular::on_cmd(module_event_cmd& e, serial& requester) {
    packet answer;
    if (!e.context) {
        answer = e.line_mode ? line_cmd(std::move(e.data), requester)
                             : word_cmd(e.data, requester, e.addr);
    } else if (modular_session* session = find_session(e.context)) {
        if (e.data)
            answer = session->cmd(std::move(e.data));
        else
            session->cmd_end();
    }
    if (answer)
        send(requester, module_event_cmd_result{.data = std::move(answer)});
}

// Runs "NAME/PATH text" for a sub-object, and "!/PATH text" or any other text for the module.
packet modular::line_cmd(packet line, serial& requester) {
    std::string word;
    for (unsigned char c; line.look_head(&c, 1) && (c != '\n' || word.empty());) {
        line.drop_head(1);
        if (c > ' ')
            word += static_cast<char>(c);
        else if (!word.empty())
            break;
    }
    if (word.empty())
        return {};
    const size_t slash = word.find('/');
    const std::string path = slash == word.npos ? "" : word.substr(slash + 1);
    if (word[0] == '!')
        return cmd_text(requester, std::move(line), path.c_str());
    if (modular_entity* entity = find_entity(word.substr(0, slash)))
        return entity->cmd_text(requester, std::move(line), path.c_str());
    line.put_head(word + " ");
    return cmd_text(requester, std::move(line), "");
}

packet modular::word_cmd(const packet& command, serial& requester, const ip_addr& client) {
    if (command.length() >= max_command)
        return packet("<error text=\"Line too long\"/>");
    std::string line = command.str();
    const bool without_path = line.starts_with(' ');
    const auto cut = lib_tokenize(line.data(), max_command_words, word_rule::quotes_and_groups);
    if (cut.words.size() >= max_command_words)
        return packet("<error text=\"Too many Arguments\"/>");
    const arguments words = cut.words;
    if (without_path || words.empty())
        return xml_cmd(requester, words, "", client);

    const std::string_view path = words[0];
    const size_t slash = path.find('/');
    if (modular_entity* entity = find_entity(path.substr(0, slash)))
        return entity->path_cmd(requester, words.subspan(1),
                                slash == path.npos ? "" : words[0] + slash + 1);
    return xml_cmd(requester, words.subspan(1), words[0] + (path.starts_with("!/") ? 2 : 0),
                   client);
}

// ---- The module kind

// Skips the instance name and the unused number.
static arguments own_words(arguments args) {
    return args.subspan(std::min<size_t>(2, args.size()));
}

module_entity* module_modular::create(arguments args) {
    modular* made = create_modular(args);
    if (made)
        made->configure(true, own_words(args));
    return made;
}

module_entity* module_modular::update(arguments args, module_entity& running) {
    return static_cast<modular&>(running).configure(false, own_words(args)) ? &running : nullptr;
}

uint8_t module_modular::query(uint8_t value, module_entity& running) {
    return static_cast<modular&>(running).query(value);
}

} // namespace tarv_os
