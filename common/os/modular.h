// Base of the larger modules: answers module events, creates sub-objects on command, and manages
// the sessions of logged-in clients.
#pragma once

#include "common/os/module.h"

#include <list>
#include <map>
#include <memory>

namespace tarv_os {

class modular;

// The session of a client that has logged in.
class modular_session {
public:
    modular_session();
    modular_session(const modular_session&) = delete;
    virtual ~modular_session() = default;

    // Returns the answer, or none if the session sends it later.
    virtual packet cmd(packet command) = 0;
    virtual void cmd_end() {} // called when the client waits for more of the last answer

    // Answer to a piece of an upload: an acknowledgement, or the result of the whole upload.
    struct upload_answer {
        packet info;
        bool taken = true;
    };
    virtual upload_answer data(serial& requester, packet piece, bool last);
    virtual void message(packet, bool /*close*/) {}
    virtual void logout() { end(); } // derived sessions may end later, if work is left

    context_t context() const { return context_; } // identifies the session in module events
    const serial_ref& client() const { return client_; }

protected:
    void end(); // deletes the session

private:
    friend class modular;
    const context_t context_;
    modular* owner_ = nullptr;
    serial_ref client_;
};

// The account for a login name. An open account admits everybody, because its sessions authenticate
// the user themselves. Any other account without a password admits nobody.
struct modular_account {
    text name; // none: no such account
    text password;
    bool admin = false;
    bool open = false;
};

struct modular_login {
    serial& client;
    const char* user;
    // The account name that was looked up; null for an administrator of the device.
    const char* account;
    bool admin;
    uint8_t level;
    ip_addr addr;
    bool secure_channel;
    text redirect; // set this to send the client to another address
};

// Requests that clients can send to a module and to its sub-objects alike.
class modular_target {
public:
    virtual modular_account lookup(const char* user, bool create_session, uint8_t level);
    // Returns a new session, created with modular::add_session, or the existing one of this client.
    // Null refuses the login.
    virtual modular_session* login(modular_login&) { return nullptr; }
    virtual packet cmd_text(serial& requester, packet text, const char* path);

protected:
    ~modular_target() = default;
};

// A sub-object of a module.
class modular_entity : public modular_target {
public:
    // `args`: type, name, then the object's own arguments.
    modular_entity(modular& owner, arguments args);
    modular_entity(const modular_entity&) = delete;
    virtual ~modular_entity() = default;

    virtual bool cmd(bool is_new, arguments args) = 0; // runs a command line without type and name
    // Handles a command from a client. Returns the answer, or none if it is sent later.
    virtual packet path_cmd(serial& requester, arguments words, const char* path);

    modular& owner() const { return owner_; }
    const char* name() const { return name_.c_str(); }
    const char* full_name() const { return full_name_.c_str(); } // "PBX0 ADMIN": key of its options

private:
    modular& owner_;
    text name_;
    text full_name_;
};

// A type of sub-objects: a static object that registers itself under its name.
class modular_handler {
public:
    explicit modular_handler(const char* type);
    modular_handler(const modular_handler&) = delete;
    virtual std::unique_ptr<modular_entity> create(modular& owner, arguments args) = 0;

    const char* name() const { return type_; }
    static modular_handler* find(const char* type);
    static modular_handler* first(); // the handler registered last
    modular_handler* next() const { return next_; }

protected:
    ~modular_handler() = default;

private:
    const char* type_;
    modular_handler* next_; // the handler registered before this one
};

// The handler of a class whose constructor takes the owner and the arguments:
//     static modular_handler_of<relay_voip> relay_voip_handler("relay_voip");
template <class Entity>
class modular_handler_of final : public modular_handler {
public:
    using modular_handler::modular_handler;
    std::unique_ptr<modular_entity> create(modular& owner, arguments args) override {
        return std::make_unique<Entity>(owner, args);
    }
};

// Owns its sub-objects and sessions. Commands for it begin with a path: "ADMIN/show /user" goes to
// the sub-object ADMIN, " show /user" and "!/x show /user" to the module itself.
class modular : public module_entity, public serial, public modular_target {
public:
    modular(const char* instance_name, const char* serial_name, uint16_t level = 0);
    ~modular() override;

    // Returns false if only a restart can apply the arguments.
    virtual bool configure(bool is_new, arguments args) = 0;
    virtual uint8_t query(uint8_t value) { return value; }

    serial* get_serial() override { return this; }
    bool cmd(arguments args) override; // `args`: a sub-object's type, name and own arguments
    void serial_event(serial* sender, event& e) override;

    modular_entity* find_entity(std::string_view name) const; // ignores case; null if there is none

    template <class Session>
    Session& add_session(std::unique_ptr<Session> session) {
        Session& added = *session;
        keep(std::move(session));
        return added;
    }

    // Asks all clients to log out. When the last session has ended, the close receiver deletes the
    // module.
    void close();

protected:
    virtual void module_event(serial*, event&) {} // all events that the base doesn't handle
    virtual packet xml_cmd(serial& requester, arguments words, const char* path,
                           const ip_addr& client) = 0;
    virtual void serial_close(const serial_event_close& e); // deletes the closing object

    // Call this in the destructor of a derived module whose members are used by sessions and
    // sub-objects: it deletes these first.
    void delete_objects();

private:
    friend class modular_session;
    void keep(std::unique_ptr<modular_session> session);
    void end(modular_session& session);
    modular_session* find_session(context_t context) const;
    void close_when_empty();

    void on_close(serial_event_close& e, serial&);
    void on_login(module_event_login& e, serial& client);
    void on_login_digest(module_event_login_digest& e, serial& client);
    void on_logout(module_event_logout& e, serial& client);
    void on_cmd(module_event_cmd& e, serial& requester);
    void on_upload(module_event_upload& e, serial& requester);
    void on_message(module_event_message& e, serial&);

    template <class Login>
    void log_in(const Login& e, serial& client);
    packet line_cmd(packet line, serial& requester);
    packet word_cmd(const packet& command, serial& requester, const ip_addr& client);

    std::list<std::unique_ptr<modular_entity>> entities_; // the newest first
    std::map<context_t, std::unique_ptr<modular_session>> sessions_;
    bool closing_ = false;
    bool in_logout_ = false;
};

// Base of modular_of, for kinds that need more than a constructor call.
class module_modular : public module {
public:
    using module::module;
    module_entity* create(arguments args) final; // args[1] is an unused number
    module_entity* update(arguments args, module_entity& running) final;
    uint8_t query(uint8_t value, module_entity& running) final;

    virtual modular* create_modular(arguments args) = 0; // null if the line starts no module

protected:
    ~module_modular() = default;
};

// The kind of a class whose constructor takes the arguments of the start line:
//     static modular_of<relay> relay_kind("relay");
template <class Instance>
class modular_of final : public module_modular {
public:
    using module_modular::module_modular;
    modular* create_modular(arguments args) override { return new Instance(args); }
};

} // namespace tarv_os
