// The channel of one fax call: from a file to the line, or back.
#pragma once

#include "common/media/endpoint/jitter_buffer.h"
#include "common/media/t30/t30.h"
#include "common/media/webfax/fax_dsp.h"
#include "common/media/webfax/fax_file.h"
#include "common/media/webfax/fax_tone.h"

namespace tarv_os {

// The call layer sends the file name and direction in CHANNEL_CONTROL, and receives progress and
// the end ("DISC") in the same way. After CHANNEL_DISCONNECT the channel sends PH-DEACTIVATE. The
// module deletes it when SERIAL_CLOSE is received.
class webfax_ch final : public jitter_buffer, channel_ctrl, t30_user, fax_document {
public:
    MEM_CLASS(webfax_ch, "webfax_ch")
    // Processing power, reserved before creation; the channel releases it.
    static constexpr int mips = 60;

    webfax_ch(module_entity& module, file_provider& files, bool ecm_allowed, bool trace);
    ~webfax_ch() override;

    bool use_dsp() { return dsp_.open(); }

private:
    enum class state : uint8_t { idle, audio, t38_requested, t38, closing, closing_media };

    // ---- The call (webfax_ch.cpp)
    void* get_interface(interface_id id) override;
    coder_list get_coders() override;
    packet get_channels() override { return make_channels({.dtmf = true}); }
    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t timer) override { callback_timer::expire(timer); }
    void on_dsp_event(serial& sender, event& e);
    bool pass_to_dsp(event& e);
    void channel_init(const coder_config& config) override;
    void channel_connect() override;
    void start();
    void request_t38();
    void on_connect_timer();
    void channel_disconnect() override;
    void continue_close();
    void jb_closed() override;

    // ---- Audio, until the fax starts (webfax_ch_audio.cpp)
    void configure_audio(uint16_t coder, uint32_t packet_ms);
    void pace_audio();
    size_t produce(std::span<uint8_t> room) override;
    void play_out(byte_view) override { trace("WEBFAX_CH: dsp xmit"); }

    // ---- Commands and reports (webfax_ch_control.cpp)
    void channel_control(serial& sender, const packet& control) override;
    void parse_url(std::string_view url);
    void parse_argument(std::string_view argument);
    void set_direction(fax_direction direction);
    void send_text(std::string_view text);
    void fail(std::string url);
    void hang_up();
    void fax_progress(const fax_report& report) override;
    void fax_ended() override;

    // ---- The fax
    void ph_fax_recv(uint16_t control, packet data) override;
    void fax_send(fax_message message) override;
    piece read_document() override { return file_.read(); }
    void write_document(byte_view data) override { file_.write(data); }
    void flush_document() override { file_.flush(); }
    std::string header_template() const override { return header_line_; }

    state state_ = state::idle;
    uint16_t coder_ = coder::undefined;
    bool t38_requested_ = false;
    int t38_requests_ = 0;     // of the called side
    bool has_started_ = false; // a call can have only one fax

    serial_ref call_control_;
    std::string partial_url_;
    std::string final_url_; // describes a failure; sent when the channel hangs up
    std::string file_name_;
    fax_direction direction_ = fax_direction::unknown;
    bool ecm_allowed_;
    fax_modems modems_ = fax_modems::all;
    std::string subscriber_id_;
    std::string header_line_;

    struct audio {
        uint32_t packet_ms = 0;
        uint32_t frames = 0; // frames per packet; 0 if no audio is sent
        size_t frame_bytes = 0;
        fax_tone tone;
        std::optional<uint32_t> sent_until; // time stamp after the last audio sent
    } audio_;

    callback_timer audio_timer_, t38_timer_, connect_timer_;
    fax_file file_;
    fax_dsp dsp_;
    std::unique_ptr<t30> t30_; // declared last: its destructor writes to the file
};

} // namespace tarv_os
