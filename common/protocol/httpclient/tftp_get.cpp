#include "common/protocol/httpclient/tftp_get.h"

namespace tarv_os {

constexpr uint32_t tftp_repeat_ticks = 50;
constexpr uint32_t tftp_ack_ticks = 250;
constexpr int tftp_default_repeats = 4;

// An event that the transfer sends to itself, so that the user is asked for more data only after
// its own call has returned.
struct httpclient_event_sent {
    static constexpr event_type type{0x2100};
};

tftp_get::tftp_get(httpclient_i& instance, url_context context, socket_provider* provider,
                   httpclient_event_request request, const http_target& target, int repeats)
    : url_get(instance, context, "TFTP_GET", mem_stamp_of_block(this)), provider_(provider),
      server_(target.server), reads_(request.method == httpclient_method::get),
      request_(tftp_file_request{reads_ ? tftp_opcode::read : tftp_opcode::write,
                                 std::string(target.file().substr(1))}
                   .write()),
      repeat_limit_(repeats ? repeats : tftp_default_repeats), unsent_(std::move(request.body)) {
    if (provider)
        socket_ =
            provider->create_socket(socket_type::datagram, 0, *this, 0, "TFTP_GET_SOCKET", false);
    send(socket_.get(), socket_event_bind{});
    send(socket_.get(), socket_event_connect{});
    timer_.start(tftp_repeat_ticks);
}

void tftp_get::serial_event(serial*, event& e) {
    if (auto* datagram = e.as<socket_event_recvfrom_result>()) {
        on_datagram(*datagram);
    } else if (e.is<socket_event_bind_result>()) {
        post_receive();
        send_to_server(request_);
    } else if (e.is<httpclient_event_sent>()) {
        sent();
    } else if (e.is<socket_event_shutdown>()) {
        awaited_ = awaited::nothing;
        if (socket_)
            send(provider_.get(), serial_event_close{socket_.take()});
        leave();
    }
}

void tftp_get::serial_timeout(context_t) {
    if (awaited_ == awaited::nothing || waits_for_user_)
        return;
    if (repeats_++ >= repeat_limit_)
        return fail(501);
    if (awaited_ == awaited::block)
        return recv_next();
    if (awaited_ == awaited::ack) // a server that misses the block repeats its last answer
        return timer_.start(tftp_ack_ticks);
    timer_.start(tftp_repeat_ticks);
    send_to_server(request_);
}

void tftp_get::send_to_server(packet datagram) {
    if (datagram)
        send(socket_.get(), socket_event_sendto{server_.addr, server_.port, std::move(datagram)});
}

void tftp_get::post_receive() {
    send(socket_.get(), socket_event_recv{.count = 1});
}

void tftp_get::fail(int status) {
    awaited_ = awaited::nothing;
    end_with(status);
}

void tftp_get::close() {
    awaited_ = awaited::nothing;
    send(socket_ ? static_cast<serial&>(*socket_) : *this, socket_event_shutdown{});
}

void tftp_get::on_datagram(socket_event_recvfrom_result& e) {
    if (awaited_ == awaited::nothing)
        return;
    if (!ip_addr_is_any(e.src_addr) && e.src_addr != server_.addr)
        return post_receive();
    request_ = {};
    repeats_ = 0;
    server_.port = e.src_port;

    auto message = tftp_message::read(std::move(e.data));
    const tftp_opcode opcode = message ? message->opcode : tftp_opcode{};
    if (opcode == tftp_opcode::error)
        return fail(503);
    if (reads_ && opcode == tftp_opcode::data && message->number == uint16_t(block_ + 1))
        return accept_block(*message);
    if (!reads_ && opcode == tftp_opcode::ack)
        on_ack(message->number);
    post_receive();
}

// ---- Reading

void tftp_get::accept_block(tftp_message& block) {
    block_ = block.number;
    const bool last = block.data.length() < tftp_block_size;
    if (last)
        awaited_ = awaited::nothing;
    if (!std::exchange(begun_, true))
        status(200);
    block.data.set_sort_key(last); // tells the user of the last piece
    waits_for_user_ = !last;
    recv_data(std::move(block.data));
    if (!last)
        return;
    recv_data({});
    send_to_server(tftp_message{tftp_opcode::ack, block_}.write());
    timer_.stop();
}

void tftp_get::recv_next() {
    if (!reads_ || !begun_ || awaited_ == awaited::nothing)
        return;
    waits_for_user_ = false;
    send_to_server(tftp_message{tftp_opcode::ack, block_}.write());
    awaited_ = awaited::block;
    timer_.start(tftp_repeat_ticks);
    post_receive();
}

// ---- Writing

void tftp_get::on_ack(uint16_t number) {
    if (waits_for_user_) // no block is in flight
        return;
    if (number != block_) { // the server has missed the last block
        if (begun_)
            send_block();
        return;
    }
    const bool complete = begun_ && unsent_.length() < tftp_block_size;
    if (std::exchange(begun_, true))
        unsent_.drop_head(tftp_block_size);
    ++block_;
    if (complete) {
        awaited_ = awaited::nothing;
        send_to_server(tftp_message{tftp_opcode::data, block_}.write());
        timer_.stop();
        return status(200);
    }
    if (!end_given_ && unsent_.length() < tftp_block_size) {
        waits_for_user_ = true;
        return sent();
    }
    send_block();
}

// A block of less than 512 bytes ends the file. If the last data fills a block, an empty one
// follows.
void tftp_get::send_block() {
    const int length = std::min(unsent_.length(), tftp_block_size);
    send_to_server(tftp_message{tftp_opcode::data, block_, unsent_.copy_head(length)}.write());
    // No timer runs for a short last block. If its acknowledgement is missing, the user has to
    // close the request, as with HTTP.
    if (length == 0 || length == tftp_block_size)
        timer_.start(tftp_repeat_ticks);
    else
        timer_.stop();
    waits_for_user_ = false;
    awaited_ = awaited::ack;
}

void tftp_get::send_data(packet data) {
    end_given_ |= !data;
    unsent_.join(std::move(data));
    if (!waits_for_user_ || awaited_ == awaited::nothing)
        return;
    if (end_given_ || unsent_.length() >= tftp_block_size)
        send_block();
    else
        send(*this, httpclient_event_sent{});
}

} // namespace tarv_os
