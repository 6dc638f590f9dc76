// The T.30 procedure of one fax call, over any transport for T.38 messages.
#pragma once

#include "common/media/fax/ecm.h"
#include "common/media/fax/g3_receiver.h"
#include "common/media/fax/g3_sender.h"
#include "common/media/t30/t30_capabilities.h"
#include "common/media/t30/t30_frame.h"
#include "common/media/t30/t30_transmitter.h"
#include "common/os/kernel.h"

namespace tarv_os {

enum class fax_status : uint8_t {
    none,
    connected,
    transmitting,
    receiving,
    completed,
    aborted,
    error
};
enum class fax_cause : uint8_t {
    unknown,
    no_response,
    timeout,
    bad_connection,
    by_remote,
    file_type,
    remote,
    protocol,
};

struct fax_report {
    fax_status status = fax_status::none;
    fax_cause cause = fax_cause::unknown;
    std::string description;
    uint32_t page = 0;  // counted from 1; 0 before the document begins
    uint32_t pages = 0; // 0 if unknown
    std::string remote_identity;
};

class t30_user {
public:
    virtual void fax_send(fax_message message) = 0;
    virtual void fax_progress(const fax_report& report) = 0;
    virtual void fax_ended() = 0; // the user must then delete this object

protected:
    ~t30_user() = default;
};

// Has one state for each node of the flow diagram in T.30, section 5.2. A change of state runs the
// handler of the next state immediately, so it must be the last thing that a handler does.
class t30 final : public serial, t30_transmitter_user {
public:
    MEM_CLASS(t30, "t30")

    struct role {
        bool called = false;
        bool receives = false;
        bool ecm_allowed = false;
    };
    t30(t30_user& user, fax_document& document, const char* name, role role, bool trace);

    void set_subscriber_id(std::string_view text);
    void set_modems(fax_modems modems) { capabilities_.offer(modems); }
    void receive(fax_message message);

private:
    using input = t30_input;
    using handler = bool (t30::*)(const t30_event&); // false: the event is ignored
    struct state {
        const char* name;
        handler handle;
    };
    static const state init, calling, called, node_t, node_r, node_a, node_b, node_c, command_rec,
        response_rec;
    static const state node_d, node_i, node_ii, node_iv, node_v, node_vi, rr_response_rec,
        ctc_response_rec, transmit_facsimile;
    static const state node_f, node_iii, node_vii, node_viii, node_ix, node_x, receive_tcf,
        receive_facsimile;

    static constexpr uint32_t max_tries = 3;
    static constexpr uint32_t longest_signal = 3 * ticks_per_second;

    // ---- The state machine (t30.cpp). Functions return true if the event was handled
    void serial_timeout(context_t timer) override { callback_timer::expire(timer); }
    std::function<void()> raising(input expired);
    void raise(const t30_event& e);
    bool run(const t30_event& e);
    bool go(const state& next, const t30_event& e = input::enter);
    bool go_back(const t30_event& e);
    bool stay(callback_timer& timer, uint32_t ticks);
    void report(fax_status status, fax_cause cause = fax_cause::unknown, std::string text = {});
    bool abort(fax_cause cause, const char* text, const state& next = node_c);
    bool unexpected(const t30_event& e, const state& next);

    // ---- The line (t30_line.cpp)
    void on_indicator(fax_control control);
    void check_line();
    void on_silence();
    void on_frame();
    void on_bad_frame();
    void transmit(fax_message message) override { user_.fax_send(std::move(message)); }
    void transmit_ended() override { raise(input::transmit_ended); }
    bool receives_v21() const override { return received_signal_ == fax_indicator::v21_preamble; }
    bool send_frames(std::initializer_list<input> frames, uint32_t pause = 0);
    void queue_frame(input kind);
    bool start_cng();
    void stop_cng();
    void on_cng_timer();

    // ---- States of both sides (t30_phases.cpp)
    bool on_init(const t30_event& e);
    bool on_calling(const t30_event& e);
    bool on_called(const t30_event& e);
    bool on_t(const t30_event& e);
    bool on_r(const t30_event& e);
    bool on_a(const t30_event& e);
    bool on_b(const t30_event& e);
    bool on_c(const t30_event& e);
    bool on_command_rec(const t30_event& e);
    bool on_response_rec(const t30_event& e);
    bool on_command(const t30_event& frame);
    bool on_response(const t30_event& frame);
    bool on_dcn();
    bool skip_frame(const t30_event& frame);
    bool on_dis(const t30_event& frame);
    void connected();

    // ---- States of the sender (t30_sending.cpp)
    bool on_d(const t30_event& e);
    bool on_i(const t30_event& e);
    bool on_ii(const t30_event& e);
    bool on_iv(const t30_event& e);
    bool on_v(const t30_event& e);
    bool on_vi(const t30_event& e);
    bool on_rr_response_rec(const t30_event& e);
    bool on_ctc_response_rec(const t30_event& e);
    bool on_transmit_facsimile(const t30_event& e);
    bool send_training();
    bool send_carrier(const t30_event& e, fax_field sig_end, const state& next);
    // Functions that queue data for sending. They return its duration in milliseconds.
    uint32_t queue_lines(bool ran_dry);
    uint32_t queue_frames();
    bool complete_document();
    bool end_block(input block, input page, input document, const char* failure);
    bool await_answer_to_block(const t30_event& e);

    // ---- States of the receiver (t30_receiving.cpp)
    bool on_f(const t30_event& e);
    bool on_iii(const t30_event& e);
    bool on_vii(const t30_event& e);
    bool on_viii(const t30_event& e);
    bool on_ix(const t30_event& e);
    bool on_x(const t30_event& e);
    bool on_receive_tcf(const t30_event& e);
    bool on_receive_facsimile(const t30_event& e);
    bool on_no_command();
    // Receivers of pages and blocks, created when first needed.
    g3_receiver& page_receiver();
    ecm_receiver& block_receiver();
    void end_received_document();

    t30_user& user_;
    fax_document& document_;
    const role role_;
    const labelled_trace trace_;
    t30_capabilities capabilities_;
    fax_identities identities_;

    // Scripts name the timers in this order of construction. g1 and g2 have a different purpose in
    // each state.
    callback_timer g1_, g2_, cng_timer_;
    t30_transmitter transmitter_;
    callback_timer t0_, t1_, t2_, t4_, t5_;

    std::array<const state*, 3> states_{&init, &node_b, &node_b}; // newest first
    uint32_t changes_ = 0;                                        // number of state changes
    fax_report report_;

    fax_indicator received_signal_ = fax_indicator::no_signal;
    std::optional<callback_timer> line_watch_; // detects a modem signal whose end was lost
    bool line_is_alive_ = false; // something was received since line_watch_ was started
    packet received_;            // data since the end of the last frame or signal
    uint32_t fcs_errors_ = 0;
    bool tone_on_ = false; // CNG or CED is being sent
    bool x_bit_ = false;   // X bit in the frames that we send
    bool dis_seen_ = false;
    uint32_t tries_ = 0;
    uint32_t rejected_ = 0;            // how often the current page or block was requested again
    input last_command_ = input::null; // the last command received, except RR
    input last_post_message_ = input::null; // the last command that ended a page or block
    input last_page_end_ = input::null;     // the command that was answered with MCF or RTN

    std::unique_ptr<g3_sender> pages_out_;
    std::unique_ptr<ecm_sender> blocks_out_;
    std::unique_ptr<g3_receiver> pages_in_;
    std::unique_ptr<ecm_receiver> blocks_in_;
};

} // namespace tarv_os
