#include "common/protocol/inet/tcp/tcp_listener.h"

#include "common/os/debug.h"
#include "common/protocol/inet/tcp/tcp_layer.h"
#include "common/protocol/inet/tcp/tcp_socket.h"

namespace tarv_os {

void tcp_listener::cancel() {
    listening_ = false;
    pending_.resize(offered_ ? 1 : 0); // the other peers will ask again, and be refused
}

void tcp_listener::queue(tcp_data request) {
    if (const uint32_t backlog = layer_.settings().backlog; pending_.size() >= backlog) {
        debug::printf("%s - backlog limit %u exceeded", socket_.name(), backlog);
        pending_.erase(std::next(pending_.begin(), offered_));
    }
    pending_.push_back(std::make_unique<tcp_data>(std::move(request)));
    offer_next();
}

void tcp_listener::offer_next() {
    for (; !offered_ && !pending_.empty(); pending_.pop_front()) {
        const auto& [ends, local_dst, segment] = *pending_.front();
        if (segment.rst || !segment.syn || segment.ack) {
            layer_.refuse(ends, segment);
            continue;
        }
        offered_ = true;
        layer_.log(socket_, "TCP-In", ends);
        return socket_.send_bound(socket_event_listen_result{
            ends.local_addr, ends.local_port, ends.remote_addr, ends.remote_port, local_dst});
    }
}

void tcp_listener::answer_offer(tcp_socket* taker, reply when) {
    offered_ = false;
    const std::unique_ptr<tcp_data> request = std::move(pending_.front());
    pending_.pop_front();
    if (taker) {
        taker->accept_connection(*request, when);
        pending_.remove_if([&](const auto& other) {
            const bool same = other->ends == request->ends;
            if (same)
                taker->input(std::move(other->segment));
            return same;
        });
    } else {
        layer_.refuse(request->ends, request->segment);
        layer_.log(socket_, "TCP-Rjct", request->ends);
    }
    offer_next();
}

} // namespace tarv_os
