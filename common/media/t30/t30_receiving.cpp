// The states of the terminal that receives the document.
#include "common/media/t30/t30.h"

namespace tarv_os {

const t30::state t30::node_f{"F", &t30::on_f};
const t30::state t30::node_iii{"III", &t30::on_iii};
const t30::state t30::node_vii{"VII", &t30::on_vii};
const t30::state t30::node_viii{"VIII", &t30::on_viii};
const t30::state t30::node_ix{"IX", &t30::on_ix};
const t30::state t30::node_x{"X", &t30::on_x};
const t30::state t30::receive_tcf{"receive TCF", &t30::on_receive_tcf};
const t30::state t30::receive_facsimile{"receive facsimile", &t30::on_receive_facsimile};

g3_receiver& t30::page_receiver() {
    if (!pages_in_)
        pages_in_ = std::make_unique<g3_receiver>(document_);
    return *pages_in_;
}

ecm_receiver& t30::block_receiver() {
    if (!blocks_in_)
        blocks_in_ = std::make_unique<ecm_receiver>(page_receiver());
    return *blocks_in_;
}

void t30::end_received_document() {
    page_receiver().end_document();
    if (blocks_in_ && blocks_in_->has_gaps())
        report(fax_status::aborted, fax_cause::bad_connection,
               "error correction aborted, max. tries");
    else
        report(fax_status::completed);
}

// ---- Waiting for a command or a page

bool t30::on_f(const t30_event& e) {
    if (e.is(input::v21))
        tries_ -= tries_ > 0;
    if (e.is(input::enter, input::back, input::v21))
        return go(command_rec);
    if (e.is(input::no_command, input::t2))
        return on_no_command();
    if (e.is_training()) {
        t2_.stop();
        return go(receive_facsimile);
    }
    if (e.is(input::page_data) && pages_in_) // the start of the page's signal was lost
        pages_in_->expect_page(capabilities_.resolution());
    if (e.is(input::dis, input::dtc)) {
        tries_ = 0;
        return on_dis(e);
    }
    if (e.is(input::dcs)) {
        capabilities_.apply_dcs(e.information);
        connected();
        return go(receive_tcf);
    }
    return e.is_frame() && go(capabilities_.ecm() ? node_vii : node_iii, e);
}

bool t30::on_no_command() {
    if (t2_.running()) {
        if (received_signal_ < fax_indicator::v21_preamble)
            return true;
        return go(receives_v21() ? command_rec : receive_facsimile);
    }
    // The document is complete, and only the DCN was lost.
    if (report_.status >= fax_status::completed)
        return go(node_b);
    if (t30_event(last_command_).ends_message()) {
        tries_ = 0;
        return go(node_r);
    }
    if (!capabilities_.ecm() || tries_ > 1)
        return abort(fax_cause::timeout, "synchronisation lost", node_b);
    return go(command_rec);
}

// Waits for the training check while timer g1 runs, and receives it while g2 runs.
bool t30::on_receive_tcf(const t30_event& e) {
    if (e.is(input::enter))
        return stay(g1_, longest_signal);
    if (e.is_training())
        g1_.stop();
    if (e.is_training() || e.is(input::page_data))
        return stay(g2_, longest_signal);
    if (e.is(input::no_signal) && g1_.running()) // the DCS has ended, and the check will start
        return stay(g1_, 94);
    if (e.is(input::transmit_ended)) {
        if (g1_.running() || g2_.running())
            return true;
        return go_back(input::back);
    }
    if (!e.is(input::no_signal, input::g1, input::g2))
        return false;
    g1_.stop();
    g2_.stop();
    return send_frames(
        {capabilities_.is_good_training(std::exchange(received_, {})) ? input::cfr : input::ftt});
}

bool t30::on_receive_facsimile(const t30_event& e) {
    if (e.is(input::enter)) {
        page_receiver().expect_page(capabilities_.resolution());
        if (capabilities_.ecm())
            block_receiver();
        report(fax_status::receiving);
        return true;
    }
    bool ended = e.is(input::no_signal);
    if (e.is(input::page_data)) {
        const packet data = std::exchange(received_, {});
        ended = !capabilities_.ecm() && page_receiver().receive_data(data);
    } else if (e.is(input::fcd) && capabilities_.ecm()) {
        block_receiver().on_fcd(e.information, capabilities_.frame_size());
    } else if (e.is(input::rcp) && capabilities_.ecm()) {
        ended = block_receiver().on_rcp();
    } else if (!ended) {
        return false;
    }
    if (ended)
        return go_back(input::back);
    return true;
}

// ---- Phase D without error correction

bool t30::on_iii(const t30_event& e) {
    if (e.is(input::transmit_ended))
        return go(node_f);
    if (!e.is(input::eom, input::mps, input::eop))
        return unexpected(e, node_b);
    // If the same command arrives again, it may be a retransmission, without a page before it. It
    // gets the same response.
    if (std::exchange(last_page_end_, e.kind) != e.kind)
        page_receiver().expect_page(capabilities_.resolution());
    const bool good = page_receiver().page_complete();
    send_frames({good ? input::mcf : input::rtn});
    if (good && e.is(input::eop))
        end_received_document();
    return true;
}

// ---- Phase D with error correction. Each node passes on the frames that it doesn't handle

bool t30::on_vii(const t30_event& e) {
    if (e.is(input::transmit_ended))
        return go(node_f);
    if (!e.is(input::ctc))
        return e.is_frame() && go(node_viii, e);
    capabilities_.apply_ctc(e.information);
    return send_frames({input::ctr});
}

static ecm_receiver::ends ended_by(const t30_event& e) {
    return e.is(t30_input::pps_null, t30_input::eor_null) ? ecm_receiver::ends::block
                                                          : ecm_receiver::ends::page;
}

bool t30::on_viii(const t30_event& e) {
    if (e.is(input::transmit_ended))
        return go(node_f);
    if (e.is_pps())
        block_receiver().on_pps(e.information, ended_by(e));
    else if (!e.is(input::enter))
        return e.is_frame() && go(node_ix, e);
    if (!block_receiver().block_complete())
        return send_frames({input::ppr});
    if (e.is(input::pps_eop))
        end_received_document();
    return send_frames({input::mcf});
}

bool t30::on_ix(const t30_event& e) {
    if (e.is(input::transmit_ended))
        return go(node_f);
    if (e.within(input::eor_null, input::eor_pri_eop))
        block_receiver().on_eor(ended_by(e));
    else if (!e.is(input::enter))
        return e.is_frame() && go(node_x, e);
    if (e.is(input::eor_eop))
        end_received_document();
    return send_frames({input::err});
}

bool t30::on_x(const t30_event& e) {
    if (!e.is(input::rr))
        return unexpected(e, node_b);
    return go(t30_event(last_post_message_).is_pps() ? node_viii : node_ix);
}

} // namespace tarv_os
