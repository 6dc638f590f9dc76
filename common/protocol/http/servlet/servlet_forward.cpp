#include "common/lib/str.h"
#include "common/protocol/http/command_servlet.h"

namespace tarv_os {

// Runs the name of its file, with the query, as a command. Any output but "ok" is an error.
class servlet_forward final : public collecting_servlet {
public:
    MEM_CLASS(servlet_forward, "servlet_forward")
    using collecting_servlet::collecting_servlet;

private:
    static constexpr int max_error = 127;

    void login_ok() override {
        command_text command(lib_string("%s?", context.file->name));
        const char* separator = "";
        for (const auto& [name, value] : context.head.query)
            if (!command_text::is_reserved(name))
                command.add(std::exchange(separator, "&")).add_word(name).add("=").add_word(value);
        run(command);
    }

    void output(packet whole) override {
        const std::string said = whole.copy_head(max_error).str();
        if (!said.empty() && !str::equal_nocase(said, "ok\r\n"))
            answer_error(said);
        answer("");
    }
};

static const servlet_kind_of<servlet_forward> forward_kind(httpfile_type::forward,
                                                           {http_method::get});

} // namespace tarv_os
