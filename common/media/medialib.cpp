#include "common/media/medialib.h"

#include "common/lib/document/xml.h"
#include "common/os/debug.h"
#include "common/os/module.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

packet media_error_details(uint16_t coder, const ip_addr& remote_addr, uint16_t remote_port,
                           const ip_addr& local_addr, uint16_t local_port) {
    xml_io details;
    const auto media = details.add_tag(xml_io::none, "media");
    details.add_attrib(media, "coder", coder_text(coder));
    const auto add_end = [&](const char* end, const ip_addr& addr, uint16_t port) {
        const auto element = details.add_tag(media, end);
        details.add_attrib_ip(element, "addr", addr);
        details.add_attrib_unsigned(element, "port", port);
    };
    add_end("remote", remote_addr, remote_port);
    add_end("local", local_addr, local_port);
    return details.encode();
}

medialib::~medialib() {
    serial& owner = media_owner();
    if (owned_ && current_ == owned_)
        assertion_failed(lib_string("channel not closed: handler=%s.%u mod=%s channel=%x "
                                    "channel_owned=%x caller=%x",
                                    owner.name(), owner.level(),
                                    owner.owner() ? owner.owner()->instance_name() : "", current_,
                                    owned_, 0)
                             .c_str());
    if (current_)
        current_->reports_to = nullptr;
    if (waiting_)
        waiting_->close();
    // Asks the object that has borrowed our channel to return it. The channel then closes.
    if (owned_ && !close_pending_ && serial_is_alive(&owner))
        peer_.send_to_peer(channel_event_media_unbind{});
}

std::string medialib::media_state() const {
    return lib_string(" medialib:channel=%x,owned=%x,peer=%x,init=%x", current_, owned_,
                      peer_.get(), offered_);
}

void medialib::media_initialize(const rtp_channel_config& config) {
    const bool needed = !owned_ || close_pending_;
    if (media_channel* made = needed ? create_rtp_channel(*this, config) : nullptr)
        add(*made);
    else
        kernel::free_mips(config.mips);
    watch("_media_initialize");
}

void medialib::add(media_channel& made) {
    if (!recording_)
        made.recording(false);
    if (close_pending_) {
        if (media_channel* older = std::exchange(waiting_, &made))
            older->close();
        return;
    }
    owned_ = &made;
    owned_->reports_to = this;
    if (!current_) // otherwise a borrowed channel stays in use
        current_ = owned_;
}

// ---- Lending

bool medialib::lending_event(serial& sender, event& e) {
    if (const auto* offer = e.as<channel_event_media_initialized>(); offer && offer->object)
        bind_request(*offer->object);
    else if (e.is<channel_event_media_reject>())
        media_bind_cancel();
    else if (e.is<channel_event_media_bind>())
        media_bind(sender);
    else if (const auto* lent = e.as<channel_event_media_bind_complete>())
        media_bind_complete(lent->channel);
    else if (e.is<channel_event_media_unbind>())
        media_unbind(sender);
    else if (e.is<channel_event_media_unbind_complete>())
        media_unbind_complete();
    else
        return false;
    return true;
}

void medialib::media_initialized() {
    if (peer_.get() || !current_ || !owned_ || offered_ || close_pending_)
        return;
    offered_ = true;
    media_owner().send_bound(channel_event_media_initialized{.object = &media_owner()});
}

void medialib::offer_local(media_channel& made) {
    owned_ = current_ = &made;
    made.reports_to = this;
    if (!std::exchange(offered_, true))
        media_owner().send_bound(channel_event_media_initialized{.object = &media_owner()});
}

void medialib::bind_request(serial& from) {
    media_owner().send(from, channel_event_media_reject{});
}

void medialib::accept(serial& from) {
    peer_.set(&from);
    peer_.send_to_peer(channel_event_media_bind{});
}

void medialib::media_bind(serial& binder) {
    if (!std::exchange(offered_, false))
        return;
    peer_.lend_to(binder);
    if (current_->bind(binder))
        current_ = nullptr;
    if (close_pending_)
        peer_.send_to_peer(channel_event_media_unbind{});
}

void medialib::media_bind_cancel() {
    if (std::exchange(offered_, false))
        end_close();
}

void medialib::media_bind_complete(media_channel* borrowed) {
    if (!borrowed)
        return;
    current_ = borrowed;
    current_->reports_to = this;
    if (const std::optional<bool> pass_through = get_record())
        current_->t38_pass_through(*pass_through);
}

// The peer `from` ends the loan of its channel, or of ours.
void medialib::media_unbind(serial& from) {
    if (!close_pending_ && owned_)
        peer_.send_to_peer(channel_event_media_unbind{});
    else if (!close_pending_ && !current_)
        peer_.send_to_peer(channel_event_media_unbind_complete{});
    peer_.set(nullptr);
    if (current_ != owned_ && current_)
        std::exchange(current_, owned_)->media_unbind(from);
    end_close();
}

void medialib::media_unbind_complete() {
    peer_.set(nullptr);
    current_ = owned_;
    if (current_)
        current_->reports_to = this;
    end_close();
}

// ---- Closing

bool medialib::media_close() {
    const bool uses_own = current_ == owned_ && !offered_;
    if (uses_own) {
        if (media_channel* closing = std::exchange(owned_, nullptr))
            closing->close();
        current_ = nullptr;
        if (!peer_.get() && !close_pending_)
            return true;
    }
    if (media_channel* unused = std::exchange(waiting_, nullptr))
        unused->close();
    const bool was_pending = std::exchange(close_pending_, true);
    if (was_pending || offered_) // the loan of an offered channel ends after the answer
        return false;
    peer_.send_to_peer(channel_event_media_unbind{});
    peer_.set(nullptr);
    return false;
}

// Completes a delayed close once no channel is offered, lent or borrowed.
void medialib::end_close() {
    if (!close_pending_ || offered_ || current_ != owned_)
        return;
    close_pending_ = false;
    if (owned_)
        owned_->close();
    owned_ = current_ = std::exchange(waiting_, nullptr);
    if (!owned_)
        return media_closed();
    owned_->reports_to = this;
    owned_->activate();
}

// ---- Operations on the media

media_bearer& medialib::bearer() {
    if (current_)
        return *current_;
    return peer_;
}

void medialib::media_local_config(channels& own, uint16_t tag, uint16_t suite) {
    srtp_key_ensure(own.key, tag, suite);
    own.new_ice_credentials();
    bearer().local_config(own.key, own.audio, own.t38);
}

void medialib::media_recording(bool on) {
    recording_ = on;
    bearer().recording(on);
}

bool medialib::control_event(event& e) {
    if (const auto* recording = e.as<channel_event_recording>())
        media_recording(recording->on);
    else if (e.is<channel_event_media_sendrecv>())
        media_sendrecv();
    else if (e.is<channel_event_media_recvonly>())
        media_recvonly();
    else if (e.is<channel_event_media_sendonly>())
        media_sendonly();
    else if (e.is<channel_event_media_inactive>())
        media_inactive();
    else
        return false;
    return true;
}

} // namespace tarv_os
