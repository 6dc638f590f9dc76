// An independent IP stack (lwIP), as the host 192.0.2.9 and 2001:db8::9. tick() lets time pass for
// it. Only one can exist at a time.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

class other_stack {
public:
    explicit other_stack(std::function<void(const std::string& frame)> wire);
    ~other_stack();

    void receive(const std::string& frame);
    void tick(); // lets 20 ms pass

    // The library's end of one connection. It sends `to_send`, then closes its direction if
    // `closes` is set.
    void listen(uint16_t port);
    void connect(const char* address, uint16_t port);
    std::string to_send;
    bool closes = false;
    bool reads = true; // if false, the receive window of this side fills up
    std::string received;
    bool got_fin = false;
    bool failed = false;

    void echo_datagrams(uint16_t port);
    void ping(const char* address, const std::string& data);
    std::string echoed; // the data of the last echo reply

private:
    struct parts;
    std::unique_ptr<parts> parts_;
};
