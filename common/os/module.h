// Module kinds, their started instances, the module manager, and the events between the
// administration and an instance.
#pragma once

#include "common/lib/command_line.h"
#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"
#include "common/os/event.h"

namespace tarv_os {

class module_entity;

// A kind of module: a static object that registers itself under its name.
class module {
public:
    explicit module(const char* name) : name_(name), next_(std::exchange(newest_, this)) {}
    module(const module&) = delete;

    // Creates an instance, or returns null. args[0] is its name, the others depend on the kind. It
    // lives until the close receiver deletes it.
    virtual module_entity* create(arguments args) = 0;
    // Returns the instance if it accepts the new arguments, else null.
    virtual module_entity* update(arguments, module_entity&) { return nullptr; }
    virtual uint8_t query(uint8_t value, module_entity&) { return value; }

    const char* name() const { return name_; }
    static module* find(const char* name); // the last registered module of that name
    static module* first() { return newest_; }
    module* next() const { return next_; }

protected:
    ~module() = default;

private:
    static inline constinit module* newest_ = nullptr;

    const char* name_;
    module* next_; // the kind registered before this one
};

// The kind of a class whose constructor takes the arguments of the start line:
//     static module_of<tls_provider> tls_provider_kind("tls_provider");
// If the class has `bool configure(arguments)`, it also accepts new arguments while running.
template <class Instance>
class module_of final : public module {
public:
    using module::module;
    module_entity* create(arguments args) override { return new Instance(args); }
    module_entity* update(arguments args, module_entity& running) override {
        if constexpr (requires(Instance & instance) { instance.configure(args); })
            return static_cast<Instance&>(running).configure(args) ? &running : nullptr;
        else
            return nullptr;
    }
};

// A running instance. The module manager knows the instances that it started until they are
// destroyed.
class module_entity {
public:
    explicit module_entity(const char* instance_name) : instance_name_(instance_name) {}
    module_entity(const module_entity&) = delete;
    virtual ~module_entity();

    virtual serial* get_serial() = 0;
    virtual bool cmd(arguments) { return false; }
    virtual bool update(const packet&) { return false; }

    // Answers MODULE_UPDATE and MODULE_LEAK_CHECK, which every instance gets. Returns false for any
    // other event.
    bool answer(serial& sender, const event& e);

    const char* instance_name() const { return instance_name_.c_str(); }

private:
    text instance_name_;
};

// Makes media channels of certain types.
class resource_driver {
public:
    // Returns a new channel bound to the owner, or null if another driver has this type.
    virtual serial* create_channel(int type, serial& owner, context_t context, const char* name,
                                   serial* peer) = 0;
    virtual serial& driver_serial() = 0; // receives SERIAL_CLOSE for the channels

protected:
    ~resource_driver(); // unregisters it from the module manager
};

// The module manager. Instances are found by their exact names.
class modman {
public:
    // The arguments are the kind, the instance's name, and its own arguments. start() ignores an
    // instance that is already running.
    static void start(arguments args);
    static void start_cmdline(const char* line);
    static bool cmd(arguments args); // `args`: instance name, then command words
    static bool cmd_cmdline(const char* line);
    static module_entity* find(const char* instance_name); // the instance that was started first
    static serial* find_serial(const char* instance_name); // null if the name is null
    // Returns the interface I of that instance's serial, or null.
    template <class I>
    static I* find_interface(const char* instance_name) {
        serial* found = find_serial(instance_name);
        return found ? get_interface<I>(*found) : nullptr;
    }

    static void register_driver(resource_driver& driver);
    static serial* create_channel(int type, serial& owner, context_t context, const char* name,
                                  serial* peer);
    static serial& manager(); // passes SERIAL_CLOSE on to all drivers
};

// ---- Module events

struct module_event_update {
    static constexpr event_type type{0x203, "MODULE_UPDATE"};
    packet data;
};

struct module_event_update_result {
    static constexpr event_type type{0x204, "MODULE_UPDATE_RESULT"};
    bool result = false;
};

struct module_event_login {
    static constexpr event_type type{0x205, "MODULE_LOGIN"};
    text user;
    text password;
    text module;
    ip_addr addr;
    bool admin = false;
    uint8_t level = 0;
    bool create_session = false;
    text path;
    bool secure_channel = false;
    bool public_file = false; // the file is public, but the server protects all files
    void trace(trace_text& out) const;
};

// A login by HTTP digest authentication (RFC 2617). digest_check.h verifies the response.
struct module_event_login_digest {
    static constexpr event_type type{0x206, "MODULE_LOGIN_DIGEST"};
    bool admin = false;
    uint8_t level = 0;
    bool create_session = false;
    text password;
    text module;
    text response;
    text method;
    text uri;
    text user;
    text realm;
    text nonce;
    text nc;
    text cnonce;
    text qop;
    text opaque;
    text path;
    ip_addr addr;
    bool secure_channel = false;
    bool public_file = false;
    void trace(trace_text& out) const;
};

struct module_event_login_result {
    static constexpr event_type type{0x207, "MODULE_LOGIN_RESULT"};
    context_t context = 0; // identifies the session in later commands; 0 without a session
    text name;             // account name
    bool ok = true;
    uint8_t level = 0; // 1: an ordinary user without a session
    text redirect;
    bool https_required = false;
    void trace(trace_text& out) const;
};

struct module_event_logout {
    static constexpr event_type type{0x208, "MODULE_LOGOUT"};
    context_t context = 0;
};

struct module_event_logout_result {
    static constexpr event_type type{0x209, "MODULE_LOGOUT_RESULT"};
};

struct module_event_logout_request {
    static constexpr event_type type{0x20a, "MODULE_LOGOUT_REQUEST"};
};

struct module_event_cmd {
    static constexpr event_type type{0x20b, "MODULE_CMD"};
    packet data;           // the command
    context_t context = 0; // the addressed session, or 0
    bool line_mode = false;
    ip_addr addr; // address of the client
};

struct module_event_cmd_result {
    static constexpr event_type type{0x20c, "MODULE_CMD_RESULT"};
    packet data;
    context_t context = 0;
    bool more = false; // further data follows
    uint32_t value = 0;
};

struct module_event_upload {
    static constexpr event_type type{0x20d, "MODULE_UPLOAD"};
    context_t context = 0; // the addressed session
    uint32_t kind = 0;
    packet data;
    bool first = false;
    bool last = false;
};

struct module_event_upload_result {
    static constexpr event_type type{0x20e, "MODULE_UPLOAD_RESULT"};
    bool complete = false;
    bool reset_required = false;
    packet info;
    void trace(trace_text& out) const;
};

struct module_event_config {
    static constexpr event_type type{0x212, "MODULE_CONFIG"};
    packet data;           // one line for the configuration store
    context_t context = 0; // chosen by the sender; returned with the answer
};

struct module_event_config_result {
    static constexpr event_type type{0x213, "MODULE_CONFIG_RESULT"};
    context_t context = 0;
    uint16_t result = 0;
};

// Tells a module to end some of its work before the device restarts. Not answered.
struct module_event_stop {
    static constexpr event_type type{0x214};
    uint16_t what = 0; // 0: PPP connections, 1: PPTP connections, 3: registrations
};

struct module_event_reset_required {
    static constexpr event_type type{0x215, "MODULE_RESET_REQUIRED"};
};

struct module_event_leak_check {
    static constexpr event_type type{0x216, "MODULE_LEAK_CHECK"};
};

struct module_event_leak_check_result {
    static constexpr event_type type{0x217, "MODULE_LEAK_CHECK_RESULT"};
    packet data;
};

struct module_event_message {
    static constexpr event_type type{0x218, "MODULE_MESSAGE"};
    packet data;
    bool close = false;
    context_t context = 0; // the session
    void trace(trace_text& out) const;
};

} // namespace tarv_os
