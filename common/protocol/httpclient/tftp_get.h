// Reads or writes a file by TFTP (RFC 1350). Reports status 200, 503 if the server refuses, or 501
// if it doesn't answer. If only the answer to the last block written is missing, no status follows.
#pragma once

#include "common/os/timer.h"
#include "common/protocol/httpclient/httpclient_i.h"
#include "common/protocol/inet/tftp_message.h"

namespace tarv_os {

class tftp_get final : public url_get {
public:
    MEM_CLASS(tftp_get, "tftp_get")

    tftp_get(httpclient_i& instance, url_context context, socket_provider* provider,
             httpclient_event_request request, const http_target& target, int repeats);

    void send_data(packet data) override;
    void recv_next() override;
    void close() override;

private:
    enum class awaited : uint8_t { first_answer, block, ack, nothing };

    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t) override;
    void on_datagram(socket_event_recvfrom_result& e);
    void accept_block(tftp_message& block);
    void on_ack(uint16_t number);
    void send_block();
    void send_to_server(packet datagram);
    void post_receive();
    void fail(int status);

    const serial_ptr<socket_provider> provider_;
    serial_ptr<socket> socket_;
    p_timer timer_{*this};
    http_host server_; // address of the server, with the port from which it answers
    const bool reads_;
    packet request_; // the request packet, kept until the server answers
    const int repeat_limit_;
    int repeats_ = 0;
    awaited awaited_ = awaited::first_answer;
    uint16_t block_ = 0; // last block received, or the block in flight; wraps around
    bool begun_ = false;

    packet unsent_; // data not acknowledged yet, beginning with the block in flight
    bool end_given_ = false;
    bool waits_for_user_ = false;
};

} // namespace tarv_os
