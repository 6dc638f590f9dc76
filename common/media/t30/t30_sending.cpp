// The states of the terminal that sends the document.
#include "common/media/t30/t30.h"

namespace tarv_os {

constexpr uint32_t modem_change_ticks = 4;
constexpr uint32_t queued_ahead_ms = 500;
constexpr uint32_t max_corrections = 3; // if more corrections are needed, a slower modem is used

const t30::state t30::node_d{"D", &t30::on_d};
const t30::state t30::node_i{"I", &t30::on_i};
const t30::state t30::node_ii{"II", &t30::on_ii};
const t30::state t30::node_iv{"IV", &t30::on_iv};
const t30::state t30::node_v{"V", &t30::on_v};
const t30::state t30::node_vi{"VI", &t30::on_vi};
const t30::state t30::rr_response_rec{"rr-response-rec", &t30::on_rr_response_rec};
const t30::state t30::ctc_response_rec{"ctc-response-rec", &t30::on_ctc_response_rec};
const t30::state t30::transmit_facsimile{"transmit facsimile", &t30::on_transmit_facsimile};

// ---- The training check

bool t30::on_d(const t30_event& e) {
    const bool may_try = tries_ < max_tries;
    if (e.is(input::enter))
        return send_training();
    if (e.is(input::transmit_ended))
        return go(response_rec);
    if (e.is(input::no_response))
        return may_try ? send_training() : abort(fax_cause::timeout, "training, max. tries");
    if (e.is(input::dis, input::dtc))
        return may_try ? on_dis(e) : abort(fax_cause::bad_connection, "wrong response, max. tries");
    if (e.is(input::ftt))
        return capabilities_.fall_back()
                   ? send_training()
                   : abort(fax_cause::bad_connection, "training failed, max. tries");
    return e.is(input::cfr) ? go(node_i) : unexpected(e, node_c);
}

bool t30::send_training() {
    constexpr int check_ticks = 75;
    const fax_modem& modem = capabilities_.modem();
    x_bit_ = true;
    send_frames({input::tsi, input::dcs}, modem_change_ticks);
    trace_("Start training %s.", modem.name);
    transmitter_.queue_signal(modem.training.indicator, modem.training.ticks);
    transmitter_.queue_page_data(packet(std::vector<uint8_t>(check_ticks * modem.octets_a_tick())));
    transmitter_.queue_end(fax_field::t4_sig_end, 1);
    trace_("Stop training.");
    transmitter_.queue_signal(fax_indicator::no_signal, 0);
    return true;
}

// ---- Phase C: a page, or a block of it

bool t30::on_i(const t30_event& e) {
    if (e.is(input::enter) && capabilities_.ecm())
        return go(node_iv);
    return send_carrier(e, fax_field::t4_sig_end, node_ii);
}

bool t30::on_iv(const t30_event& e) {
    return send_carrier(e, fax_field::hdlc_sig_end, node_v);
}

bool t30::send_carrier(const t30_event& e, fax_field sig_end, const state& next) {
    const fax_modem& modem = capabilities_.modem();
    if (e.is(input::enter)) {
        transmitter_.queue_pause(modem_change_ticks);
        transmitter_.queue_signal(modem.page.indicator, modem.page.ticks);
        trace_("Start msg carrier %s.", modem.name);
        return stay(g1_, modem.page.ticks + 1);
    }
    if (e.is(input::back)) {
        transmitter_.queue_end(sig_end, 1);
        transmitter_.queue_signal(fax_indicator::no_signal, modem_change_ticks);
        return true;
    }
    if (e.is(input::g1))
        return go(transmit_facsimile);
    return e.is(input::transmit_ended) && go(next);
}

bool t30::on_transmit_facsimile(const t30_event& e) {
    if (!e.is(input::enter, input::g1, input::transmit_ended))
        return false;
    if (e.is(input::enter)) {
        if (!pages_out_)
            pages_out_ = std::make_unique<g3_sender>(document_, identities_);
        if (!blocks_out_ && capabilities_.ecm())
            blocks_out_ = std::make_unique<ecm_sender>(*pages_out_);
        pages_out_->min_line_octets = capabilities_.min_line_octets();
        report(fax_status::transmitting);
    }
    const uint32_t queued_ms =
        capabilities_.ecm() ? queue_frames() : queue_lines(e.is(input::transmit_ended));
    if (pages_out_->error())
        return abort(fax_cause::file_type, pages_out_->error());
    const bool all_queued =
        capabilities_.ecm() ? blocks_out_->block_sent() : pages_out_->page_sent();
    if (queued_ms || !all_queued)
        return stay(g1_, std::max(queued_ms / 20, 1u));
    if (!transmitter_.is_idle() || g1_.running())
        return true;
    return go_back(input::back);
}

// If the file has no data yet and the transmitter has run dry, queues fill bits to keep the carrier
// on.
uint32_t t30::queue_lines(bool ran_dry) {
    const int octets_a_tick = capabilities_.modem().octets_a_tick();
    packet lines;
    const auto milliseconds = [&] {
        return static_cast<uint32_t>(lines.length() * 20 / octets_a_tick);
    };
    while (milliseconds() < queued_ahead_ms) {
        packet line = pages_out_->next_line();
        if (!line)
            break;
        lines.join(std::move(line));
    }
    if (lines.empty() && ran_dry && !pages_out_->page_sent() && !pages_out_->error())
        lines.put_tail(std::vector<uint8_t>(octets_a_tick));
    const uint32_t queued_ms = milliseconds();
    if (!lines.empty())
        transmitter_.queue_page_data(std::move(lines));
    return queued_ms;
}

// The pause after a frame allows for the zeros that HDLC may insert into it.
uint32_t t30::queue_frames() {
    const int octets_a_tick = capabilities_.modem().octets_a_tick();
    uint32_t queued_ms = 0;
    while (queued_ms < queued_ahead_ms) {
        packet frame = blocks_out_->next_frame();
        if (!frame)
            break;
        const int length = frame.length();
        const uint32_t stuffing = (length + 5 * octets_a_tick - 1) / (5 * octets_a_tick);
        trace_("transmit facsimile frame with size %i and delay %ims.", length, stuffing * 20);
        queued_ms += length * 20 / octets_a_tick + stuffing * 20;
        transmitter_.queue_frame(std::move(frame), stuffing + 1);
        if (blocks_out_->block_sent())
            trace_("transmit facsimile completed.");
    }
    return queued_ms;
}

// ---- Phase D without error correction

bool t30::on_ii(const t30_event& e) {
    if (e.is(input::no_response) && tries_ >= max_tries)
        return abort(fax_cause::timeout, "no response, max. tries");
    if (e.is(input::enter, input::no_response))
        return send_frames({pages_out_->is_last_page() ? input::eop : input::mps});
    if (e.is(input::transmit_ended))
        return go(response_rec);
    if (e.is(input::rtn)) {
        // After too many rejections, the page is repeated only with a slower modem.
        const bool may_repeat = ++rejected_ <= max_corrections || capabilities_.fall_back();
        if (may_repeat && pages_out_->repeat_page())
            return go(node_d);
        return abort(fax_cause::bad_connection, "bad quality by remote");
    }
    if (!e.is(input::mcf, input::rtp))
        return unexpected(e, node_c);
    rejected_ = 0;
    const bool last = pages_out_->is_last_page();
    pages_out_->next_page();
    return last ? complete_document() : go(e.is(input::mcf) ? node_i : node_d);
}

bool t30::complete_document() {
    report(fax_status::completed);
    return go(node_c);
}

// ---- Phase D with error correction

// Sends the command after a block: `block` in the middle of a page, `page` at its end, or
// `document` at the end of the last page.
bool t30::end_block(input block, input page, input document, const char* failure) {
    if (tries_ >= max_tries)
        return abort(fax_cause::timeout, failure);
    return send_frames({!blocks_out_->page_sent()     ? block
                        : !pages_out_->is_last_page() ? page
                                                      : document});
}

bool t30::await_answer_to_block(const t30_event& e) {
    if (e.is(input::transmit_ended))
        return go(response_rec);
    if (e.is(input::rnr))
        return go(rr_response_rec);
    if (e.is(input::no_rr_response))
        return abort(fax_cause::timeout, "remote not ready");
    return unexpected(e, node_c);
}

bool t30::on_v(const t30_event& e) {
    if (e.is(input::enter, input::no_response))
        return end_block(input::pps_null, input::pps_mps, input::pps_eop,
                         "synchronisation lost during error correction");
    if (e.is(input::ctc_response))
        return go(node_iv);
    if (e.is(input::no_ctc_response))
        return abort(fax_cause::timeout, "no continue to correct");
    if (e.is(input::ppr)) {
        blocks_out_->on_ppr(e.information);
        if (++rejected_ <= max_corrections)
            return go(node_iv);
        return capabilities_.fall_back() ? go(ctc_response_rec) : go(node_vi);
    }
    if (!e.is(input::mcf))
        return await_answer_to_block(e);
    const bool was_last = blocks_out_->page_sent() && pages_out_->is_last_page();
    rejected_ = 0;
    blocks_out_->confirmed();
    return was_last ? complete_document() : go(node_iv);
}

// Gives up on the block: tells the receiver to continue without the missing frames.
bool t30::on_vi(const t30_event& e) {
    if (e.is(input::enter, input::no_response))
        return end_block(input::eor_null, input::eor_mps, input::eor_eop,
                         "synchronisation lost after max. tries for error correction");
    if (e.is(input::err))
        return abort(fax_cause::bad_connection, "error correction aborted, max. tries");
    return await_answer_to_block(e);
}

// The receiver isn't ready: sends RR until it is, or until T5 expires.
bool t30::on_rr_response_rec(const t30_event& e) {
    constexpr uint32_t t5_ticks = 60 * ticks_per_second;
    if (e.is(input::enter) && !t5_.running())
        t5_.start(t5_ticks);
    if (e.is(input::transmit_ended))
        return go(response_rec);
    if (e.is(input::rnr))
        return go_back(t5_.running() ? e : input::no_rr_response);
    const bool asks = e.is(input::enter, input::no_response);
    if (asks && t5_.running() && tries_ < max_tries)
        return send_frames({input::rr});
    if (!asks && !e.is_frame())
        return false;
    t5_.stop();
    return go_back(asks ? input::no_rr_response : e);
}

// Asks the receiver by CTC to continue with a slower modem.
bool t30::on_ctc_response_rec(const t30_event& e) {
    if (e.is(input::enter, input::no_response))
        return tries_ < max_tries ? send_frames({input::ctc}) : go_back(input::no_ctc_response);
    if (e.is(input::transmit_ended))
        return go(response_rec);
    return e.is_frame() && go_back(e.is(input::ctr) ? input::ctc_response : input::no_ctc_response);
}

} // namespace tarv_os
