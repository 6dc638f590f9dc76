// SOAP over HTTP: a module that offers it, the connections that bring requests, and the sessions in
// which clients poll for events.
//
//     class relay : public modular, public soap_appl {
//     public:
//         static inline constinit soap_methods methods;
//         explicit relay(arguments args)
//             : modular(args[0], "RELAY"), soap_appl(*this, "http://example.com/relay", methods) {}
//         modular_session* login(modular_login& e) override { return get_http_session(e); }
#pragma once

#include "common/lib/btree.h"
#include "common/lib/list.h"
#include "common/os/modular.h"
#include "common/os/timer.h"
#include "common/protocol/soap/soap_method.h"

#include <functional>
#include <memory>

namespace tarv_os {

class soap_appl;
class soap_handle_session;
class soap_http_session;

using soap_request = soap_request_of<soap_http_session>;
using soap_methods = soap_methods_of<soap_http_session>;
using soap_method = soap_method_of<soap_http_session>;

// An object that clients identify by a number, which is unique within the application.
class soap_handle : public btree_node {
public:
    explicit soap_handle(soap_appl& appl);
    virtual ~soap_handle() = default;

    soap_appl& appl() const { return appl_; }
    int32_t handle() const { return handle_; } // 0 if no number was free

private:
    soap_appl& appl_;
    int32_t handle_;
};

// A client's HTTP connection. It belongs to the session that its last request named.
class soap_http_session final : public modular_session,
                                public serial,
                                public btree_node,
                                public list_element {
public:
    MEM_CLASS(soap_http_session, "soap_http_session");
    soap_http_session(soap_appl& appl, const serial& peer);
    ~soap_http_session() override;

    soap_appl& appl() const { return appl_; }
    // Account of the login; none for an administrator of the device.
    const text& account() const { return account_; }
    bool is_admin() const { return is_admin_ && (!still_admin_ || still_admin_()); }
    const ip_addr& address() const { return address_; }
    void write_status(xml_io& document, xml_io::index parent) const;

    // Finds a session by its handle, and moves the connection to it. Null if there is none. Only an
    // administrator finds the sessions of other accounts.
    template <class Session = soap_handle_session>
    Session* attach_handle(int32_t handle);
    // Assigns the connection to a session. Returns false if the connection belongs to another
    // session, or the session to another account.
    bool attach(soap_handle_session& session);

    // Sends an answer that was delayed. `connection` may be gone by now.
    static void send_response(const serial_ref& connection, packet answer);
    void send_response(packet answer);

    // The methods that every application has.
    soap_handle_session* initialize(soap_message& request); // null if the session is refused
    void end(int32_t handle);
    void poll(int32_t handle, soap_style style);
    // Runs an administration command. Returns null if the answer follows later.
    const char* admin_request(const text& command, soap_style style);
    soap_writer answer(const soap_message& request, xml_io& response) const;

    packet cmd(packet body) override;
    void logout() override;
    void serial_timeout(context_t) override; // answers a poll that was held for long enough

private:
    friend class soap_appl;
    friend class soap_handle_session;
    const serial* peer() const { return peer_; }
    void log_in(const modular_login& login);
    bool may_use(const soap_handle_session& session) const;
    void move_to(soap_handle_session& session);

    soap_appl& appl_;
    const serial* const peer_; // identifies the client's connection; only compared
    text account_;
    bool is_admin_ = false;
    std::function<bool()> still_admin_;
    ip_addr address_;
    soap_handle_session* session_ = nullptr;
    bool admin_pending_ = false;             // the next answer belongs to an Admin request
    soap_style style_ = soap_style::encoded; // style of answers that come later
};

// A client's session. It outlives connections, and ends some time after the last one has gone. The
// application's own class keeps events for the client until it polls.
class soap_handle_session : public serial, public list_element, public soap_handle {
public:
    explicit soap_handle_session(soap_appl& appl);
    ~soap_handle_session() override;

    int32_t key() const { return key_; }
    const list<soap_http_session>& connections() const { return connections_; }
    virtual void status(packet& /*into*/) const {} // appends the session's status as XML

    // Answers the held poll, if there is one. Must be called when an event has arrived.
    void poll_response();
    // True if the client polls for events. If it doesn't poll yet, it has some time to begin, and
    // counts as polling until then.
    bool check_poll();
    bool is_polled() { return polling_ || poll_timer_.running(); }
    void end(); // answers the held poll, and deletes the session

    void serial_timeout(context_t context) override;

protected:
    virtual bool has_events() const = 0;
    virtual void write_events(soap_writer& out) = 0;
    virtual void poll_resumed() {}
    virtual void poll_timeout() {} // called when the client has stopped polling

private:
    friend class soap_http_session;
    void hold_poll(soap_http_session& connection);
    void attach(soap_http_session& connection);
    void detach(soap_http_session& connection);

    const int32_t key_;
    text account_; // account that created the session
    bool made_by_admin_ = false;
    p_timer hold_timer_;
    p_timer poll_timer_;
    p_timer detach_timer_;
    list<soap_http_session> connections_;
    soap_http_session* polling_ = nullptr; // the connection whose poll is held
};

class soap_appl {
public:
    soap_appl(modular& module, const char* name_space, const soap_methods& methods);
    soap_appl(const soap_appl&) = delete;
    virtual ~soap_appl() = default;

    // The client's connection, created if necessary. `still_admin` tells whether an administrator
    // still is one; without it, the rights last as long as the login.
    soap_http_session* get_http_session(const modular_login& login,
                                        std::function<bool()> still_admin = {});

    // Finds an object by its handle. Returns null if no object of this type has the handle.
    template <class Object>
    Object* find_handle(int32_t handle) const {
        return dynamic_cast<Object*>(handles_.find(handle));
    }

    const char* name_space() const { return name_space_; }
    void status(packet& into) const; // appends the application's status as XML
    void log_to(serial* receiver) { log_ = receiver; }

    // Runs an administration command, in a separate document. Null if the answer follows by
    // soap_http_session::send_response().
    virtual const char* admin(soap_http_session& session, xml_io& command, packet text) = 0;
    virtual void version(soap_writer&) {}
    virtual std::unique_ptr<soap_handle_session> create_session(soap_message& request) = 0;

protected:
    const owning_list<soap_handle_session>& sessions() const { return sessions_; }

    // Must be called in the destructor of a module whose sessions still use it while they are
    // deleted.
    void delete_sessions();

private:
    friend class soap_handle;
    friend class soap_handle_session;
    friend class soap_http_session;
    int32_t next_handle(); // 0 if all handles are in use
    packet answer(soap_request& request) const;
    void log(serial& from, packet message) const;

    modular& module_;
    const char* const name_space_;
    const soap_methods& methods_;
    serial_ref log_;
    btree<soap_http_session, &soap_http_session::peer> http_sessions_;
    list<soap_http_session> idle_http_; // HTTP connections without a session
    btree<soap_handle, &soap_handle::handle> handles_;
    int32_t last_handle_ = 0;
    owning_list<soap_handle_session> sessions_;
    owning_list<soap_handle_session> closing_; // sessions that the module is about to delete
};

// The method Admin, for applications with an administration:
//     static const soap_method admin(pbx::methods, "Admin", soap_admin);
void soap_admin(soap_request& request);

template <class Session>
Session* soap_http_session::attach_handle(int32_t handle) {
    Session* session = appl_.find_handle<Session>(handle);
    if (!session || !may_use(*session))
        return nullptr;
    move_to(*session);
    return session;
}

} // namespace tarv_os
