#include "common/lib/str.h"
#include "common/protocol/http/command_servlet.h"
#include "common/protocol/http/post/multipart.h"

namespace tarv_os {

// Runs an uploaded configuration line by line, and reports the lines that were refused.
class servlet_cmdcfg final : public collecting_servlet {
public:
    MEM_CLASS(servlet_cmdcfg, "servlet_cmdcfg")
    using collecting_servlet::collecting_servlet;

private:
    static constexpr size_t max_line = 8192;
    static constexpr size_t max_command_word = 31;
    static constexpr size_t max_listed = 100;
    static constexpr size_t row_length = 80;
    static constexpr int accepted_length = 4; // "ok\r\n"

    void recv_content(packet& body, bool complete) override {
        if (!complete)
            return;
        file_ = multipart_reader(context).exec_post(body, complete).str();
        if (file_.starts_with("\xef\xbb\xbf"))
            file_.erase(0, 3);
        if (file_.empty())
            return finish("No file");
        if (!context.get_query("raw") && !context.get_query("xml")) {
            own_lines_ = file_.ends_with('\n') ? 3 : 2;
            file_ += "\n\rconfig write\n\r";
        }
        rest_ = file_;
        run_next_line();
    }

    void run_next_line() {
        while (!rest_.empty()) {
            std::string line(str::take_until(rest_, "\n"));
            std::erase(line, '\r');
            ++lines_;
            if (const char* error = fault_of(line))
                return finish(error);
            if (!line.empty())
                return context.cmd_start(packet(line));
        }
        finish(nullptr);
    }

    // Detects a file that isn't a configuration.
    static const char* fault_of(std::string_view line) {
        if (line.size() > max_line)
            return "Oversized line";
        const size_t blank = std::min(line.find(' '), line.size() - 1);
        for (size_t i = 0; i < line.size(); ++i) {
            if (!line[i])
                return "Null char";
            if (i <= blank && i > max_command_word)
                return "Missing space";
            if (i <= blank && line[i] & 0x80)
                return "Bad char";
        }
        return nullptr;
    }

    void output(packet whole) override {
        if (context.get_query("xml"))
            return context.send_response(std::move(whole), piece::last);
        if (whole.length() == 8 && str::equal_nocase(whole.str(), "failed\r\n"))
            return answer(wrong_password_page);
        if (whole.length() != accepted_length && ++skipped_ <= max_listed)
            listed_.push_back(lines_);
        run_next_line();
    }

    void finish(const char* error) {
        if (!error && !skipped_)
            return answer(content);
        std::string page = "<HTML><BODY><P>Config upload";
        if (skipped_)
            page += skipped_lines();
        if (error)
            page += lines_ ? lib_string("<BR>Error: %s (line %u)", error, lines_)
                           : lib_string("<BR>Error: %s", error);
        answer(page +
               lib_string("<P>Config upload %s</BODY></HTML>", error ? "terminated" : "completed"));
    }

    std::string skipped_lines() const {
        std::string list = lib_string("<BR>Skipped %u of %u lines:", skipped_,
                                      lines_ > own_lines_ ? lines_ - own_lines_ : lines_);
        std::string row;
        for (const unsigned number : listed_) {
            row += lib_string("%s%u", row.empty() ? "<BR>" : ",", number);
            if (row.size() >= row_length)
                list += std::exchange(row, "");
        }
        return list + row + (skipped_ > listed_.size() ? ",..." : "");
    }

    static constexpr char wrong_password_page[] =
        "<HTML>\n<BODY style=\"font-family: Arial, Helvetica, sans-serif; font-size: 10pt;\">\n"
        "<P><strong>Error: Config upload aborted </strong><P> The current admin password does not "
        "match the admin password of the configuration file. Use the webinterface to set the admin "
        "username and password to the admin username and password of the configuration file before "
        "uploading.<P><small>Note: The passwords in the VARS section of the config file are "
        "crypted with a key based on the admin password. If the key used in the config file would "
        "be different from the key in the gateway, all passwords would be broken.</small></BODY>"
        "</HTML>\n";

    std::string file_;
    std::string_view rest_;  // view into file_
    unsigned lines_ = 0;     // lines read so far, including empty ones
    unsigned own_lines_ = 0; // lines that the servlet appends to those of the file
    unsigned skipped_ = 0;
    std::vector<unsigned> listed_; // numbers of the first lines that were refused
};

static const servlet_kind_of<servlet_cmdcfg> cmdcfg_kind(httpfile_type::cmdcfg,
                                                         {http_method::post});

} // namespace tarv_os
