// Calls of the internal endpoint: the side that the call layer sees, and the endpoint's own.
#pragma once

#include "common/lib/list.h"
#include "common/os/timer.h"
#include "common/voip/channel_event.h"
#include "common/voip/ph_event.h"
#include "common/voip/signaling.h"

#include <deque>
#include <vector>

namespace tarv_os {

class dummysig_call;
class dummysig_call_user;
class dummysig_soap_call;
class sig;
struct dummysig_call_item;

// The call layer's side of a call, or a listener to which calls are offered. It sends SIG_REL only
// once, when the media channel has been deleted and has acknowledged all control data.
class dummysig_call_user final : public call, public list_element {
public:
    static void describe(const void* object, packet& into);
    MEM_CLASS_DESCRIBED(dummysig_call_user, "dummysig_call_user", describe)
    dummysig_call_user(sig& endpoint, const char* name, bool trace);
    ~dummysig_call_user() override;

    serial* create_channel(int kind, serial& user, context_t context, const char* name,
                           uint32_t options) override;
    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t) override;

    void offer(dummysig_call& call, event setup);
    void withdraw(const dummysig_call& call); // removes a call from the offers
    void adopt(std::unique_ptr<dummysig_call> taken);
    void release(const cause_ie& cause);

    serial* channel() const { return channel_.get(); }
    packet channels() const; // media description of the channel
    void connect_channel();
    void disconnect_channel();
    bool control_channel(const octets& data); // false if no channel is connected

    sig& endpoint;

private:
    enum class channel_state : uint8_t { idle, connected, disconnected };

    void on_close(serial_event_close& e);
    void on_listen(sig_event_listen&);
    void on_listen_cancel(sig_event_listen_cancel&);
    void on_accept(sig_event_accept& e);
    void on_control_ack(channel_event_control_ack&);

    void send_control(serial& channel, const octets& data);
    void refuse_offers();
    void refuse_late_accept();
    void send_release();

    // Calls offered but not answered yet; null for a withdrawn one.
    std::deque<dummysig_call*> offers_;
    std::unique_ptr<dummysig_call> call_;
    serial_ref channel_; // the first channel created
    uint32_t controls_pending_ = 0;
    channel_state channel_state_ = channel_state::idle;
    bool releasing_ = false;
    bool released_ = false;
    cause_ie cause_;
};

// A call of the internal endpoint. If a SOAP client has placed it, it has no user until a listener
// accepts it.
class dummysig_call final : public list_element {
public:
    static void describe(const void* object, packet& into);
    MEM_CLASS_DESCRIBED(dummysig_call, "dummysig_call", describe)
    explicit dummysig_call(sig& endpoint, dummysig_call_user* user = nullptr);
    ~dummysig_call();

    void handle(event& e); // handles events of the call layer and of the media channel
    void channel_answered();
    void proceed(); // must be called when the number is complete

    void send(event e); // sends an event to the call layer, once the call has a user
    void hang_up(const cause_ie& cause);
    call_media proposal() const; // proposes the media of the channel

    void place(sig_event_setup setup);
    void offer_to(dummysig_call_user& listener, event setup);
    void accepted_by(dummysig_call_user& user);
    void refused_by(dummysig_call_user& listener, const cause_ie& cause);
    bool is_offered() const { return !listeners_.empty(); }

    std::vector<dummysig_soap_call*> followers; // SOAP clients that receive the call's events
    void end_if_unfollowed(); // must be called when a SOAP client has left the call

    dummysig_call_user* user() const { return user_; }

private:
    enum class state : uint8_t { idle = 0, calling = 6, connected = 10, dialling = 25 };

    void on_fax_send(ph_event_fax_send& e);
    void on_dtmf(ph_event_dtmf& e);
    void on_setup(sig_event_setup& e);
    void on_setup_ack(sig_event_setup_ack& e);
    void on_info(sig_event_info& e);
    void on_call_proc(sig_event_call_proc& e);
    void on_alert(sig_event_alert& e);
    void on_conn(sig_event_conn& e);
    void on_conn_ack(sig_event_conn_ack&);
    void on_disc(sig_event_disc& e);
    void on_rel(sig_event_rel& e);
    void on_facility(sig_event_facility& e);
    void on_user_info(sig_event_user_info& e);
    void on_control(channel_event_control& e);

    void answer_with_tone(const sig_event_setup& setup);
    void answer_with_fax(const sig_event_setup& setup);
    void answer_with_media(const sig_event_setup& setup);
    void answer_by_clients(const sig_event_setup& setup);
    void handle_remote_control(const packet_list& facilities);
    void unpause_done(const packet& channels);
    void clear();
    void end(uint8_t cause);
    void report(const dummysig_call_item& item);
    void enter(state next);

    sig& endpoint_;
    dummysig_call_user* user_;
    p_timer timer_; // waits for more digits
    state state_ = state::idle;
    bool unpause_done_sent_ = false;
    bool connects_on_answer_ = false;            // SIG_CONN waits for the channel
    std::vector<dummysig_call_user*> listeners_; // listeners that the call is offered to
    std::vector<event> waiting_;                 // events held until a listener accepts the call
};

} // namespace tarv_os
