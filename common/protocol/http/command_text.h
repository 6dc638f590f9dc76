// Commands that are made of what a client has sent. Whatever that is, each name and each value
// stays one word, and nothing passes for the options by which the server vouches for the user.
#pragma once

#include "common/protocol/http/servlet.h"

namespace tarv_os {

class command_text {
public:
    explicit command_text(std::string_view fixed = {}) : text_(fixed) {}

    // The file's own command for the module of the path's directory, with the query as options.
    static command_text of_file(const servlet_context& request);
    static bool names_module(const servlet_context& request); // no login has chosen one

    static std::string word(std::string_view from_client);
    static bool is_reserved(std::string_view name);

    command_text& add(std::string_view fixed);
    command_text& add_word(std::string_view from_client) { return add(word(from_client)); }
    command_text& add_option(std::string_view name, std::string_view value); // " /name value"
    command_text& add_options(const http_query& query);
    command_text& add_user(const servlet_context& request);

    bool fits() const; // else a module would lose its end
    const std::string& str() const { return text_; }

private:
    std::string text_;
};

} // namespace tarv_os
