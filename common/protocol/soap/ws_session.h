// Common base of SOAP and JSON over a websocket: a connection on which either side sends requests.
#pragma once

#include "common/lib/list.h"
#include "common/os/modular.h"

namespace tarv_os {

// A websocket connection, owned by its module.
class ws_connection : public modular_session {
public:
    // Sends a message, unless the connection is already closing.
    void send_message(packet message, bool close = false);
    bool closing() const { return closing_; }

    packet cmd(packet) override { return packet("?"); }
    void message(packet message, bool close) override;

protected:
    ws_connection(serial& module, serial& peer) : module_(module), peer_(&peer) {}

    virtual void receive(packet message) = 0; // must not delete the session
    // Called for a message that is neither a request nor an answer.
    virtual void unhandled(packet) {}
    static std::string new_call_id();
    void close_connection();

    bool closing_ = false;

private:
    serial& module_;
    serial_ref peer_;
};

// A request that this side has sent, until its answer arrives.
class ws_call {
public:
    ws_call() = default;
    ws_call(const ws_call&) = delete;
    virtual ~ws_call() = default;

    const std::string& id() const { return id_; } // id of the request; set when the call is started
    virtual void closed() = 0; // called if the session ends before the answer arrives

private:
    template <class Call>
    friend class ws_session;
    std::string id_;
};

// A session that owns the calls it has sent. Each call is deleted after its answer has arrived, or
// after closed().
template <class Call>
class ws_session : public ws_connection, public list_element {
public:
    ~ws_session() override {
        closing_ = true;
        while (!calls_.empty())
            calls_.extract(calls_.begin());
    }

    // Assigns an id to the call, and sends it.
    template <std::derived_from<Call> Own>
    Own& start(std::unique_ptr<Own> call) {
        Own& started = *call;
        std::string& id = static_cast<ws_call&>(started).id_;
        do
            id = new_call_id();
        while (calls_.contains(id));
        calls_.emplace(id, std::move(call));
        send_message(static_cast<Call&>(started).encode());
        return started;
    }
    void cancel(const Call& call) { take_call(call.id()); } // deletes the call without notifying it
    size_t open_calls() const { return calls_.size(); }

    void logout() override {
        while (!calls_.empty())
            calls_.extract(calls_.begin()).mapped()->closed();
        end();
    }

protected:
    using ws_connection::ws_connection;

    std::unique_ptr<Call> take_call(std::string_view id) { // null if the id is unknown
        const auto found = calls_.find(id);
        return found == calls_.end() ? nullptr : std::move(calls_.extract(found).mapped());
    }

private:
    std::map<std::string, std::unique_ptr<Call>, std::less<>> calls_;
};

} // namespace tarv_os
