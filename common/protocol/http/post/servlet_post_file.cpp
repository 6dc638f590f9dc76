#include "common/lib/str.h"
#include "common/protocol/http/command_servlet.h"
#include "common/protocol/http/post/multipart.h"

namespace tarv_os {

// Asks a module whether it accepts a file, passes the file on as it arrives, and then runs the
// command of the requested page, whose output is the answer.
class servlet_post_file final : public collecting_servlet {
public:
    MEM_CLASS(servlet_post_file, "servlet_post_file")
    using collecting_servlet::collecting_servlet;

private:
    static constexpr int first_write_above = 1000; // modules identify a file by its first bytes
    enum class state : uint8_t { asking, ready, writing, written };

    void login_ok() override {
        command_text upload("upload mod ");
        upload.add_word(context.head.domain);
        if (const char* destination = context.get_query("dest"))
            upload.add(" ").add_word(destination);
        if (!command_text::selects_module(context))
            upload.add_options(context.head.query);
        if (refuse_unless_fitting(command_text::of_file(context)))
            run(upload);
    }

    void recv_content(packet& body, bool complete) override {
        pending_.join(form_.exec_post(body, complete));
        body_complete_ = complete;
        go_on();
    }

    int unstored() const override { return pending_.length(); }

    void go_on() {
        if (state_ != state::ready)
            return;
        if (body_complete_ && !form_.file_complete())
            return refuse("No file");
        const int enough = has_written_ ? 0 : first_write_above;
        if (!form_.file_complete() && pending_.length() <= enough)
            return context.recv_more();
        if (form_.file_complete() && !refuse_unless_fitting(final_command()))
            return answer("");
        has_written_ = true;
        wrote_last_ = form_.file_complete();
        state_ = state::writing;
        context.cmd_write(std::exchange(pending_, packet::empty_packet()), last_if(wrote_last_),
                          form_.file_length());
    }

    command_text final_command() const {
        return command_text::of_file(context)
            .add(" /filename")
            .add_option(form_.file().name, str::url_encode(form_.file().value));
    }

    void cmd_write_result(packet result) override {
        if (state_ != state::writing)
            return;
        if (!result.empty())
            complaint_ = result;
        if (!wrote_last_) {
            state_ = state::ready;
            return go_on();
        }
        state_ = state::written;
        if (!complaint_)
            complaint_ = std::move(result); // null if the upload can be completed
        if (complaint_)
            output(std::move(complaint_));
        else
            run(final_command());
    }

    void output(packet whole) override {
        if (state_ == state::written) {
            whole.put_head(xml_head_if_styled());
            context.send_response(std::move(whole), piece::last);
        } else if (whole.equal(packet("ok\r\n"))) {
            state_ = state::ready;
            go_on();
        } else {
            refuse("Busy with another upload, try later");
        }
    }

    void refuse(const char* cause) {
        pending_ = {};
        answer_error(xml_head_if_styled() +
                     lib_string("<info status='error' name='File' cause='%s'/> ", cause));
        body_complete_ ? answer("") : context.recv_more();
    }

    multipart_reader form_{context};
    state state_ = state::asking;
    packet pending_ = packet::empty_packet(); // bytes of the file that aren't written yet
    packet complaint_;                        // the module's latest error
    bool body_complete_ = false;
    bool has_written_ = false;
    bool wrote_last_ = false;
};

static const servlet_kind_of<servlet_post_file> post_file_kind(httpfile_type::post_file,
                                                               {http_method::post});

} // namespace tarv_os
