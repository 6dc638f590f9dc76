// How a fax call starts and ends, and how each side waits for frames.
#include "common/media/t30/t30.h"

namespace tarv_os {

constexpr uint32_t t0_ticks = 60 * ticks_per_second; // wait for an answer of the called terminal
constexpr uint32_t t1_ticks = 35 * ticks_per_second; // time for mutual identification
constexpr uint32_t t2_ticks = 6 * ticks_per_second;  // wait for a command
constexpr uint32_t t4_ticks = 3 * ticks_per_second;  // wait for a response
constexpr uint32_t silence_ticks = 11;               // pause after the peer's signal before we send

const t30::state t30::init{"init", &t30::on_init};
const t30::state t30::calling{"calling", &t30::on_calling};
const t30::state t30::called{"called", &t30::on_called};
const t30::state t30::node_t{"T", &t30::on_t};
const t30::state t30::node_r{"R", &t30::on_r};
const t30::state t30::node_a{"A", &t30::on_a};
const t30::state t30::node_b{"B", &t30::on_b};
const t30::state t30::node_c{"C", &t30::on_c};
const t30::state t30::command_rec{"command-rec", &t30::on_command_rec};
const t30::state t30::response_rec{"response-rec", &t30::on_response_rec};

// ---- Phase A: tones

bool t30::on_init(const t30_event&) {
    return go(role_.called ? called : calling);
}

bool t30::on_calling(const t30_event& e) {
    if (e.is(input::enter)) {
        t0_.start(t0_ticks);
        return start_cng();
    }
    if (e.is(input::cng_pause))
        return t0_.running() ? start_cng() : abort(fax_cause::no_response, "", node_b);
    if (!e.is(input::v21))
        return e.is(input::t0, input::no_signal, input::ced);
    stop_cng();
    t0_.stop();
    return go(node_t);
}

bool t30::on_called(const t30_event& e) {
    if (e.is(input::enter))
        return stay(g1_, 10);
    if (e.is(input::g2))
        return go(node_r);
    if (!e.is(input::g1))
        return false;
    tone_on_ = !tone_on_;
    transmit({tone_on_ ? fax_indicator::ced : fax_indicator::no_signal});
    trace_("CED %s.", tone_on_ ? "started" : "stopped");
    return tone_on_ ? stay(g1_, 175) : stay(g2_, 4);
}

// ---- Phase B: capabilities

// The caller waits for a DIS.
bool t30::on_t(const t30_event& e) {
    if (e.is(input::enter)) {
        dis_seen_ = false;
        t1_.start(t1_ticks);
        return go(command_rec);
    }
    if (e.is(input::v21)) {
        stop_cng();
        return go(command_rec);
    }
    if (e.is(input::no_command) && receives_v21())
        return go(command_rec);
    if (e.is(input::no_command) && fcs_errors_)
        return true;
    if (e.is(input::no_command, input::cng_pause))
        return t1_.running() ? start_cng() : abort(fax_cause::no_response, "", node_b);
    if (e.is(input::t2))
        return fcs_errors_ && start_cng();
    if (!e.is(input::dis, input::dtc))
        return unexpected(e, node_b);
    t1_.stop();
    return on_dis(e);
}

// The receiver sends its capabilities until it gets an answer.
bool t30::on_r(const t30_event& e) {
    if (e.is(input::enter)) {
        dis_seen_ = false;
        t1_.start(t1_ticks);
    }
    if (e.is(input::transmit_ended))
        return go(response_rec);
    if (!e.is(input::enter, input::no_response))
        return e.is_frame() && go(node_f, e);
    if (!t1_.running())
        return abort(fax_cause::no_response, "");
    return role_.called ? send_frames({input::nsf, input::csi, input::dis})
                        : send_frames({input::nsc, input::cig, input::dtc});
}

bool t30::on_dis(const t30_event& frame) {
    capabilities_.apply_dis(frame.information);
    connected();
    return go(node_a);
}

void t30::connected() {
    dis_seen_ = true;
    if (report_.status == fax_status::none)
        report(fax_status::connected);
}

bool t30::on_a(const t30_event&) {
    if (!role_.receives && capabilities_.peer_can_receive())
        return go(node_d);
    if (role_.receives && capabilities_.peer_has_document())
        return go(node_r);
    return abort(fax_cause::remote, "no document to transmit or incompatible remote");
}

// ---- Phase E: the end, with or without a DCN

bool t30::on_c(const t30_event& e) {
    if (e.is(input::enter))
        return send_frames({input::dcn}) && stay(g1_, longest_signal);
    if (e.is(input::transmit_ended))
        return stay(g1_, ticks_per_second);
    return e.is(input::g1) ? go(node_b) : e.is(input::t2);
}

bool t30::on_b(const t30_event& e) {
    if (e.is(input::g1)) {
        user_.fax_ended();
        return true;
    }
    if (!e.is(input::enter))
        return false;
    blocks_out_.reset();
    pages_out_.reset();
    blocks_in_.reset();
    pages_in_.reset();
    return stay(g1_, 1);
}

// ---- Waiting for a frame. g1 runs while the peer sends, g2 after it has stopped

bool t30::on_command_rec(const t30_event& e) {
    const auto nothing = [this] {
        ++tries_;
        return go_back(input::no_command);
    };
    if (e.is(input::enter) || (e.is(input::transmit_ended) && fcs_errors_)) {
        if (received_signal_ == fax_indicator::no_signal) {
            if (!t2_.running())
                t2_.start(t2_ticks);
            return nothing();
        }
        fcs_errors_ = 0;
        t2_.start(t2_ticks);
        return stay(g1_, longest_signal);
    }
    if (e.is(input::v21)) {
        t2_.stop();
        g2_.stop();
        fcs_errors_ = 0;
    }
    if (e.is(input::v21, input::fcs_error))
        return stay(g1_, longest_signal);
    if (e.is_training()) {
        g1_.stop();
        g2_.stop();
        return go_back(input::no_command);
    }
    if (e.is(input::no_signal)) {
        g1_.stop();
        return stay(g2_, silence_ticks);
    }
    if (e.is(input::g1, input::g2) && !fcs_errors_)
        return nothing();
    if (e.is(input::g1))
        return abort(fax_cause::timeout, "error, busy line", node_b);
    if (e.is(input::g2)) {
        t2_.stop();
        return send_frames({input::crp});
    }
    return e.is_frame() && on_command(e);
}

bool t30::on_command(const t30_event& frame) {
    if (frame.is(input::dcn)) {
        g1_.stop();
        return on_dcn();
    }
    t2_.stop();
    if (fcs_errors_ || frame.is_optional())
        return skip_frame(frame);
    g1_.stop();
    tries_ = 0;
    if (!frame.is(input::rr)) // an RR only requests the response to the last command again
        last_command_ = frame.kind;
    if (frame.within(input::eom, input::eor_pri_eop))
        last_post_message_ = frame.kind;
    return go_back(frame);
}

bool t30::on_response_rec(const t30_event& e) {
    if (e.is(input::enter)) {
        fcs_errors_ = 0;
        return stay(t4_, t4_ticks);
    }
    if (e.is(input::v21)) {
        t4_.stop();
        g2_.stop();
    }
    if (e.is(input::v21, input::fcs_error, input::crp))
        return stay(g1_, longest_signal);
    if (e.is(input::no_signal)) {
        g1_.stop();
        return stay(g2_, silence_ticks);
    }
    if (e.is(input::g1) && g2_.running())
        return true; // the peer's signal has ended
    if (e.is(input::g1))
        return abort(fax_cause::timeout, "no response, busy line");
    if (e.is(input::g2, input::t4)) {
        g1_.stop();
        t4_.stop();
        ++tries_;
        return go_back(input::no_response);
    }
    return e.is_frame() && on_response(e);
}

bool t30::on_response(const t30_event& frame) {
    if (!frame.is(input::dcn) &&
        (fcs_errors_ || frame.is_optional() || frame.is(input::fnv, input::tr)))
        return skip_frame(frame);
    g1_.stop();
    if (frame.is(input::dcn))
        return on_dcn();
    tries_ = frame.is(input::dis, input::dtc) ? tries_ + 1 : 0;
    return go_back(frame);
}

// DCN ends the call. That is normal after a complete document, even if the sender had announced
// another.
bool t30::on_dcn() {
    const bool was_last_page =
        report_.status == fax_status::receiving && t30_event(last_post_message_).ends_message();
    if (was_last_page && page_receiver().page_complete())
        end_received_document();
    return report_.status < fax_status::completed
               ? abort(fax_cause::by_remote, "early disconnect by remote", node_b)
               : go(node_b);
}

// Skips an optional frame, or a frame in a sequence with errors, which the peer must repeat.
bool t30::skip_frame(const t30_event& frame) {
    if (!fcs_errors_ && frame.is(input::csi, input::tsi, input::cig)) {
        identities_.remote = t30_read_identity(frame.information);
        trace_("Received subscriber id \"%s\" (%s)", identities_.remote, t30_name(frame.kind));
    }
    g1_.start(longest_signal);
    return !fcs_errors_;
}

} // namespace tarv_os
