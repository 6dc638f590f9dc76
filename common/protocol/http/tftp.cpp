#include "common/protocol/http/tftp.h"

#include "common/os/timer.h"
#include "common/protocol/http/servlet.h"
#include "common/protocol/inet/tftp_message.h"

namespace tarv_os {

constexpr uint32_t tftp_idle_ticks = 500;
constexpr size_t tftp_session_limit = 1000;

// One TFTP transfer. It acts as the context of a servlet, and splits the servlet's output into
// blocks.
class tftp_request final : public servlet_context, public serial, public list_element {
public:
    MEM_CLASS(tftp_request, "tftp_request")

    tftp_request(tftp& server, socket_provider& provider, const socket_event_recvfrom_result& e)
        : serial("TFTP_REQUEST", mem_stamp_of_block(this), server.trace, server.owner()),
          server_(server), provider_(&provider) {
        trace("tftp_req constr. %#a:%i->%a", e.src_addr, e.src_port, e.dst_addr);
        client = e.src_addr;
        idle_timer_.start(tftp_idle_ticks);
        socket_ = provider.create_socket(socket_type::datagram, 0, *this, 0, "TFTP_SOCKET", trace);
        send_to_socket(socket_event_bind{});
        send_to_socket(socket_event_connect{.addr = e.src_addr, .port = e.src_port});
        open(tftp_file_request::read(e.data));
        trace("constr done error=%i", error_);
    }
    ~tftp_request() override { close_socket(); }
    bool is_answered() const { return answered_; } // so the client's address is genuine

private:
    enum error : uint16_t { no_error = 0, file_not_found = 1, illegal_operation = 4 };

    void open(const tftp_file_request& request) {
        trace("filename=%s", request.name);
        if (request.opcode != tftp_opcode::read) {
            trace("tftp opcode %i", request.opcode);
            error_ = illegal_operation;
            return;
        }
        file = httpfile::find(request.name);
        if (file && file->flags & httpfile_flag::tftp &&
            (file->type == httpfile_type::static_file || file->type == httpfile_type::vars)) {
            access_flags = file->flags;
            trace("servlet:get");
            servlet_ = servlet_factory(*this, file->type, http_method::get);
            trace("servlet:getdone");
        } else {
            trace("error 1");
            error_ = file_not_found;
        }
    }

    void serial_event(serial*, event& e) override {
        using t = tftp_request;
        dispatch<&t::on_connected, &t::on_datagram, &t::on_sent, &t::on_shutdown>(*this, e);
    }
    void serial_timeout(context_t) override {
        trace("idle timeout, shutdown");
        send_to_socket(socket_event_shutdown{});
    }

    void on_connected(socket_event_connect_complete&) {
        send_to_socket(socket_event_recv{.count = 1});
        trace("conn complete");
        if (servlet_)
            return servlet_->login_ok();
        trace("error ack");
        const uint8_t no_message[2] = {};
        send_to_socket(socket_event_send{
            tftp_message{tftp_opcode::error, error_, packet(no_message)}.write()});
    }

    void on_datagram(socket_event_recv_result& e) {
        const auto message = tftp_message::read(std::move(e.data));
        if (!message)
            return;
        trace("opcode=%i seq=%i last=%i", message->opcode, message->number, block_);
        if (message->opcode != tftp_opcode::ack || !servlet_)
            return;
        send_to_socket(socket_event_recv{.count = 1});
        answered_ = true;
        if (message->number != block_) {
            trace("tftp seq no error");
            return send_block();
        }
        if (pending_.length() < tftp_block_size) {
            trace("last packet !!!!");
            return send_to_socket(socket_event_shutdown{});
        }
        pending_.drop_head(tftp_block_size);
        ++block_;
        trace("in sequence l=%i c=%i", pending_.length(), last_);
        trace("send next");
        if (last_ || pending_.length() >= tftp_block_size)
            send_block();
        else
            servlet_->send_result();
    }

    void on_sent(socket_event_send_result&) {
        if (!error_)
            return;
        trace("last packet sent");
        send_to_socket(socket_event_shutdown{});
    }

    void on_shutdown(socket_event_shutdown&) {
        trace("shutdown received");
        close_socket();
        serial::send(server_, serial_event_close{this});
    }

    void send_block() {
        send_to_socket(socket_event_send{
            tftp_message{tftp_opcode::data, block_, pending_.copy_head(tftp_block_size)}.write()});
        idle_timer_.start(tftp_idle_ticks);
    }

    // A servlet only sends when asked, and then at least one block or its last piece.
    void send_response(packet content, piece which) override {
        pending_.join(std::move(content));
        last_ = which == piece::last;
        send_block();
    }
    void send(packet, packet body, piece which, later_content) override {
        send_response(std::move(body), which);
    }
    void cmd_start(packet) override { trace("dummy do cmd"); }

    void send_to_socket(event e) { serial::send(socket_.get(), std::move(e)); }
    void close_socket() {
        if (socket_)
            serial::send(provider_.get(), serial_event_close{socket_.take()});
    }

    tftp& server_;
    const serial_ptr<socket_provider> provider_;
    serial_ptr<socket> socket_;
    p_timer idle_timer_{*this};
    std::unique_ptr<servlet> servlet_; // null after an error
    error error_ = no_error;
    packet pending_;    // data not acknowledged yet, beginning with the block in flight
    bool last_ = false; // the servlet has sent everything
    bool answered_ = false;
    uint16_t block_ = 1; // number of the block in flight; wraps around
};

tftp::tftp(const serial& module, socket_provider& provider)
    : serial(module, "TFTP", mem_stamp_of_block(this)), module_(module), provider_(&provider),
      listen_socket_(
          provider.create_socket(socket_type::datagram, 0, *this, 0, "TFTP_LISTEN", false)) {}

tftp::~tftp() {
    send(provider_.get(), serial_event_close{listen_socket_});
}

void tftp::enable() {
    debug::printf("tftp server enabled");
    send(listen_socket_.get(), socket_event_bind{.port = tftp_port});
    send(listen_socket_.get(), socket_event_connect{});
}

// Source addresses can be forged. At the limit, transfers without any answer give way.
bool tftp::make_room() {
    if (requests_.count() < tftp_session_limit)
        return true;
    const auto unanswered =
        std::ranges::find_if(requests_, [](const tftp_request& r) { return !r.is_answered(); });
    return unanswered != requests_.end() && requests_.remove(*unanswered);
}

void tftp::serial_event(serial*, event& e) {
    trace = module_.trace;
    if (e.is<socket_event_connect_complete, socket_event_recvfrom_result>())
        send(listen_socket_.get(), socket_event_recv{.count = 1});
    if (const auto* datagram = e.as<socket_event_recvfrom_result>();
        datagram && provider_ && make_room()) {
        trace("tftp rx: %#a:%i -> %#a:%i", datagram->src_addr, datagram->src_port,
              datagram->dst_addr, datagram->dst_port);
        requests_.put_tail(std::make_unique<tftp_request>(*this, *provider_, *datagram));
    } else if (const auto* close = e.as<serial_event_close>()) {
        if (auto* request = alive_as<tftp_request>(close->closing))
            requests_.remove(*request);
    }
}

} // namespace tarv_os
