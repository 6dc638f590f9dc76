// Tests how the T.30 procedure handles errors that don't occur between two good terminals.
#include "common/media/t30/t30.h"
#include "test/unit/media/fax/fax_pages.h"
#include "test/unit/rig/stack_rig.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

enum class t30_side : uint8_t { sender, receiver };

// The test plays the far terminal, frame by frame.
class t30_dialogue final : t30_user, fax_document {
public:
    explicit t30_dialogue(t30_side ours) : receives_(ours == t30_side::receiver) {
        procedure_.emplace(static_cast<t30_user&>(*this), static_cast<fax_document&>(*this), "T30",
                           t30::role{receives_, receives_, true}, false);
    }

    // Returns the frames that the procedure sends until it pauses.
    std::string answer() {
        for (int tick = 0; tick < 1000 && (frames_.empty() || !silent_ || quiet_ticks_ < 10);
             ++tick)
            run_for(1), ++quiet_ticks_;
        return std::exchange(frames_, {});
    }
    std::string exchange(t30_input frame, const char* information = "",
                         fax_field end = fax_field::hdlc_fcs_ok) {
        procedure_->receive({fax_indicator::v21_preamble});
        send_frame(frame, information, end);
        procedure_->receive({fax_indicator::no_signal});
        return answer();
    }
    void send_frame(t30_input frame, const char* information = "",
                    fax_field end = fax_field::hdlc_fcs_ok) {
        procedure_->receive(
            {{end, fax_carrier::v21}, t30_frame_of(frame, bytes(information), receives_)});
    }
    void signal(fax_indicator what) { procedure_->receive({what}); }
    void send_data(const std::string& data, fax_indicator start = training,
                   fax_field end = fax_field::t4_sig_end) {
        signal(start);
        procedure_->receive({{end, fax_carrier::v17_14400}, packet(data)});
        run_for(20);
    }
    std::string agree_on(const char* dcs, fax_field end = fax_field::t4_sig_end) {
        answer();
        signal(fax_indicator::v21_preamble);
        send_frame(t30_input::dcs, dcs);
        send_data(std::string(2700, '\0'), training, end);
        signal(fax_indicator::no_signal);
        return answer();
    }

    static constexpr fax_indicator training = fax_indicator::v17_14400_short_training;
    fax_report report;
    std::string speeds; // speeds of the training checks received

private:
    void fax_send(fax_message message) override {
        quiet_ticks_ = 0;
        silent_ = message.control == fax_indicator::no_signal;
        if (message.control == fax_control(fax_field::hdlc_data, fax_carrier::v21))
            frame_ += message.data.str();
        if (message.control != fax_control(fax_field::hdlc_fcs_ok, fax_carrier::v21))
            return;
        const std::string bytes = std::exchange(frame_, {});
        const t30_event sent = t30_frame::read(bytes).event;
        frames_ += frames_.empty() ? "" : " ";
        frames_ += t30_name(sent.kind);
        if (sent.is(t30_input::dcs))
            speeds += lib_string(
                "%u ", fax_modem::find(t30_field::read(sent.information)->modems())->rate);
    }
    void fax_progress(const fax_report& progress) override { report = progress; }
    void fax_ended() override {}
    piece read_document() override {
        return {packet(sff_start + sff_page_of(test_page(3)) + sff_end), true};
    }
    void write_document(byte_view) override {}
    void flush_document() override {}
    std::string header_template() const override { return {}; }

    stack_kernel kernel_;
    running_time time_;
    const bool receives_;
    std::string frame_, frames_;
    bool silent_ = false;
    int quiet_ticks_ = 0;
    std::optional<t30> procedure_;
};

} // namespace

TEST(t30, confirms_a_page_again_but_never_a_missed_page) {
    using enum t30_input;
    const std::string page = bytes("0001 4d9a80 0001 4d9a80 001001 001001 001001");
    t30_dialogue fax(t30_side::receiver);
    // The training data lack their end mark.
    EXPECT_EQ(fax.agree_on("00461e", fax_field::t4_data), "CFR");
    fax.send_data(page);
    EXPECT_EQ(fax.exchange(mps, "", fax_field::hdlc_fcs_bad), "CRP");
    EXPECT_EQ(fax.exchange(mps), "MCF");
    EXPECT_EQ(fax.exchange(mps), "MCF");
    fax.send_data(page, fax_indicator::no_signal); // the start of the page's signal is lost
    EXPECT_EQ(fax.exchange(mps), "RTN");
    fax.send_data(page);
    EXPECT_EQ(fax.exchange(mps), "MCF");
    EXPECT_EQ(fax.exchange(eop), "RTN"); // the whole page is lost

    fax.send_data(page);
    EXPECT_EQ(fax.exchange(eom), "MCF");
    EXPECT_EQ(fax.answer(), "NSF DIS");
    fax.exchange(dcn);
    EXPECT_EQ(fax.report.status, fax_status::completed);
    EXPECT_EQ(fax.report.pages, 3u);
}

TEST(t30, counts_the_end_frames_of_each_transmission_separately) {
    using enum t30_input;
    t30_dialogue fax(t30_side::receiver);
    EXPECT_EQ(fax.agree_on("00461f20"), "CFR");
    for (const int ends : {2, 3}) { // the only data frame is lost both times
        fax.signal(fax.training);
        for (int i = 0; i < ends; ++i)
            fax.send_frame(rcp);
        fax.signal(fax_indicator::no_signal);
        EXPECT_EQ(fax.exchange(pps_eop, "000000"), "PPR");
    }
}

TEST(t30, gives_the_last_answer_again_when_asked) {
    using enum t30_input;
    t30_dialogue fax(t30_side::receiver);
    EXPECT_EQ(fax.agree_on("00461f20"), "CFR");
    fax.signal(fax.training);
    fax.signal(fax_indicator::no_signal);
    EXPECT_EQ(fax.exchange(pps_eop, "000000"), "PPR");
    EXPECT_EQ(fax.exchange(rr), "PPR");
    EXPECT_EQ(fax.exchange(eor_eop), "ERR");
    EXPECT_EQ(fax.exchange(rr), "ERR");
}

TEST(t30, polls_a_busy_receiver_for_a_minute) {
    using enum t30_input;
    for (const int busy : {2, 100}) {
        t30_dialogue fax(t30_side::sender);
        EXPECT_EQ(fax.exchange(dis, "00765f20"), "DCS");
        EXPECT_EQ(fax.exchange(cfr), "PPS-EOP");
        EXPECT_EQ(fax.exchange(crp), "PPS-EOP");
        int asked = 0;
        while (asked < busy && fax.exchange(rnr) == "RR")
            ++asked;
        if (busy == 2) {
            EXPECT_EQ(fax.exchange(mcf), "DCN");
            EXPECT_EQ(fax.report.status, fax_status::completed);
        } else {
            EXPECT_NEAR(asked, 45, 10);
            EXPECT_EQ(fax.report.description, "remote not ready");
        }
    }
}

TEST(t30, repeats_a_rejected_page_at_lower_speeds_and_gives_up) {
    using enum t30_input;
    t30_dialogue fax(t30_side::sender);
    EXPECT_EQ(fax.exchange(dis, "00765e"), "DCS");
    do
        EXPECT_EQ(fax.exchange(cfr), "EOP");
    while (fax.exchange(rtn) == "DCS");
    EXPECT_EQ(fax.speeds, "14400 14400 14400 14400 12000 9600 7200 9600 7200 4800 2400 ");
    EXPECT_EQ(fax.report.description, "bad quality by remote");
}

TEST(t30, distinguishes_an_early_disconnect_from_one_after_the_document) {
    using enum t30_input;
    const std::string page = bytes("0001 4d9a80 0001 4d9a80 001001 001001 001001");
    const struct {
        t30_input page_end;
        bool sends_dcn;
        fax_status status;
        const char* description;
    } cases[] = {
        {mps, true, fax_status::aborted, "early disconnect by remote"},
        {eop, false, fax_status::completed, ""},
        {eom, true, fax_status::completed, ""}}; // EOM announces another document, but none follows
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        t30_dialogue fax(t30_side::receiver);
        EXPECT_EQ(fax.agree_on("00461e"), "CFR");
        fax.send_data(page);
        EXPECT_EQ(fax.exchange(c.page_end), "MCF");
        EXPECT_EQ(c.sends_dcn ? fax.exchange(dcn) : fax.answer(), "");
        EXPECT_EQ(fax.report.status, c.status);
        EXPECT_EQ(fax.report.description, c.description);
    }
}

// A lost peer never ends the call, so the procedure must end it.
TEST(t30, gives_up_if_the_peer_falls_silent_within_a_signal) {
    using enum fax_indicator;
    const struct {
        const char* when;
        t30_side side;
        fax_indicator signal;
        fax_cause cause;
    } cases[] = {{"at first", t30_side::sender, v21_preamble, fax_cause::no_response},
                 {"in a page", t30_side::receiver, t30_dialogue::training, fax_cause::timeout},
                 {"after its end", t30_side::receiver, v21_preamble, fax_cause::timeout}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.when);
        t30_dialogue fax(c.side);
        const bool receives = c.side == t30_side::receiver;
        if (receives) {
            EXPECT_EQ(fax.agree_on("00461e"), "CFR");
        }
        fax.signal(c.signal);
        if (receives && c.signal == v21_preamble)
            fax.send_frame(t30_input::mps);
        run_for(120 * ticks_per_second);
        EXPECT_EQ(fax.report.status, fax_status::aborted);
        EXPECT_EQ(fax.report.cause, c.cause);
    }
}

TEST(t30, has_no_document_for_a_polling_caller) {
    t30_dialogue fax(t30_side::receiver);
    EXPECT_EQ(fax.answer(), "NSF DIS");
    EXPECT_EQ(fax.exchange(t30_input::dtc, "00765e"), "DCN");
    EXPECT_EQ(fax.report.status, fax_status::error);
    EXPECT_EQ(fax.report.description, "no document to transmit or incompatible remote");
}
