// Commands built from client input. Each name and value stays a single word, whatever the client
// sends, and can't be mistaken for the options by which the server identifies the user.
#pragma once

#include "common/protocol/http/servlet.h"

namespace tarv_os {

class command_text {
public:
    explicit command_text(std::string_view fixed = {}) : text_(fixed) {}

    // The requested file's own command, with the query as options. It is addressed to the module
    // that the path's directory names.
    static command_text of_file(const servlet_context& request);
    // True if the directory in the path selects the module. Otherwise, the login selects it.
    static bool selects_module(const servlet_context& request);

    static std::string word(std::string_view from_client);
    static bool is_reserved(std::string_view name);

    command_text& add(std::string_view fixed);
    command_text& add_word(std::string_view from_client) { return add(word(from_client)); }
    // Appends " /name value".
    command_text& add_option(std::string_view name, std::string_view value);
    command_text& add_options(const http_query& query);
    command_text& add_user(const servlet_context& request);

    bool fits() const; // false if the command is too long, and would be truncated
    const std::string& str() const { return text_; }

private:
    std::string text_;
};

} // namespace tarv_os
