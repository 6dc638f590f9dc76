#include "common/protocol/http/command_text.h"

#include "common/lib/command_line.h"
#include "common/lib/str.h"

namespace tarv_os {

constexpr size_t command_bytes_limit = 8192;
constexpr size_t command_words_limit = 1024;

std::string command_text::word(std::string_view from_client) {
    const auto breaks_word = [](char c) { return static_cast<uint8_t>(c) <= ' ' || c == '"'; };
    const size_t opener =
        from_client.find_first_of("/\\[{") == 0; // such a text would begin an option or a group
    return str::percent_escape(from_client.substr(0, opener), [](char) { return true; }) +
           str::percent_escape(from_client.substr(opener), breaks_word);
}

bool command_text::is_reserved(std::string_view name) {
    const std::string plain = str::url_decode(name);
    return str::equal_nocase(plain, "userid") || str::equal_nocase(plain, "userlevel");
}

bool command_text::selects_module(const servlet_context& request) {
    return request.access_flags & (httpfile_flag::no_domain | httpfile_flag::is_public);
}

command_text command_text::of_file(const servlet_context& request) {
    command_text command;
    if (selects_module(request))
        command.add("mod cmd ").add_word(request.head.domain).add(" ");
    const char* chosen = request.get_query("cmd");
    if (chosen && request.access_flags & httpfile_flag::cmd_from_query &&
        !(request.access_flags & httpfile_flag::is_public))
        command.add_word(chosen);
    else
        command.add(request.file->content);
    return command.add_options(request.head.query);
}

command_text& command_text::add(std::string_view fixed) {
    text_ += fixed;
    return *this;
}

command_text& command_text::add_option(std::string_view name, std::string_view value) {
    return is_reserved(name) ? *this : add(" /").add_word(name).add(" ").add_word(value);
}

command_text& command_text::add_options(const http_query& query) {
    for (const auto& [name, value] : query)
        add_option(name, value);
    return *this;
}

command_text& command_text::add_user(const servlet_context& request) {
    if (!request.user().empty())
        add(" /userid ").add_word(request.user());
    if (request.user_level())
        add(lib_string(" /userlevel %u", request.user_level()));
    return *this;
}

bool command_text::fits() const {
    std::string line = text_;
    return line.size() < command_bytes_limit &&
           lib_tokenize(line.data(), command_words_limit).words.size() < command_words_limit;
}

} // namespace tarv_os
