#include "common/protocol/http/command_servlet.h"
#include "common/protocol/http/post/multipart.h"

namespace tarv_os {

// Passes an uploaded boot code to the update.
class servlet_bmc final : public collecting_servlet {
public:
    MEM_CLASS(servlet_bmc, "servlet_bmc")
    using collecting_servlet::collecting_servlet;

private:
    static constexpr int signature_at = 16;
    static constexpr std::string_view signature = "14125500";
    static constexpr int accepted_length = 4; // "ok\r\n"

    void recv_content(packet& body, bool complete) override {
        if (!complete)
            return;
        file_ = multipart_reader(context).exec_post(body, complete);
        if (!file_)
            return refuse("BMC upload - miss file");
        packet start = file_.copy_head(signature_at + signature.size());
        start.drop_head(signature_at);
        if (start.str() != signature)
            return refuse(lib_string(" --- NOT a BMC file --- filelen=%u", file_.length()));
        context.cmd_start(packet("upload mod SIF2"));
    }

    void output(packet whole) override {
        if (whole.length() != accepted_length)
            return refuse("BMC upload - busy, need boot");
        const uint32_t length = file_.length();
        context.cmd_write(std::move(file_), piece::last, length);
    }

    void cmd_write_result(packet) override { answer(content); }

    void refuse(std::string_view why) {
        debug::print(why);
        answer("<HTML><HEAD><TITLE>Upload failed</TITLE></HEAD>\n<BODY><H1>Upload failed</H1>\n"
               "<P>Check file type, file content and file length\n</BODY></HTML>\n");
    }

    packet file_;
};

static const servlet_kind_of<servlet_bmc> bmc_kind(httpfile_type::bmc, {http_method::post});

} // namespace tarv_os
