// A request of the client protocol: its arguments, and the table of the requests that a client
// signs.
//
//     static const pbx_client_method call_methods[] = {
//         {"call-clear", "id", call_clear},
//         {"call-transfer", "id number|name", blind_transfer},
//     };
#pragma once

#include "common/lib/command_line.h"

#include <array>
#include <string>

namespace tarv_os {

class pbx_client_request;
class pbx_client_session;

// The name of an argument, as in request["hw"]. An unknown name doesn't compile.
class client_argument {
public:
    static constexpr std::array names{
        "message", "session",    "realm",   "username",  "nonce",   "digest",   "seq",
        "id",      "id1",        "id2",     "hw",        "number",  "profile",  "name",
        "filter",  "diversions", "command", "text",      "pseudo",  "im",       "activity",
        "note",    "encrypted",  "version", "allows",    "reserve", "target",   "type",
        "display", "presence",   "dialog",  "challenge", "digits",  "launcher", "mode",
        "contact", "status"};

    consteval client_argument(const char* name) : client_argument(std::string_view(name)) {}
    consteval explicit client_argument(std::string_view name) {
        while (names.at(index_) != name)
            ++index_;
    }
    constexpr size_t index() const { return index_; }

private:
    size_t index_ = 0;
};

// The arguments that a request needs, in the order in which its digest covers them. For example,
// "id number|name [display]" means an id, a number or a name, and optionally a display name.
// "!number" must be absent, and isn't covered.
class client_arguments {
public:
    consteval client_arguments(const char* synopsis);

    bool match(const pbx_client_request& request) const;
    std::string signed_words(const pbx_client_request& request) const; // ":ID:NUMBER:NAME:DISPLAY"

private:
    enum class need : uint8_t { required, optional, one_of_these, absent };
    struct entry {
        uint8_t index;
        need kind;
    };

    std::array<entry, 8> entries_{};
    size_t count_ = 0;
};

class pbx_client_request {
public:
    // None if an argument is given twice. Unknown arguments are ignored.
    static std::optional<pbx_client_request> read(arguments words);

    bool has(client_argument argument) const { return !(*this)[argument].empty(); }
    // Empty if the argument is missing.
    const std::string& operator[](client_argument argument) const {
        return values_[argument.index()];
    }
    // "0x1f" is hexadecimal; 0 if the argument is missing.
    uint32_t number(client_argument argument) const;
    bool is(client_argument argument, std::string_view value) const {
        return (*this)[argument] == value;
    }

private:
    friend class client_arguments;
    std::array<std::string, client_argument::names.size()> values_;
};

// A request within a session. If several methods have the same name, the first whose arguments and
// digest match is run. They must be in one file, which fixes their order. A request for something
// that doesn't exist does nothing.
class pbx_client_method {
public:
    using action = void (*)(pbx_client_session& session, const pbx_client_request& request);

    pbx_client_method(const char* name, client_arguments given, action run);
    pbx_client_method(const pbx_client_method&) = delete;

    const client_arguments given;
    const action run;

    static std::vector<const pbx_client_method*> named(std::string_view name);
};

consteval client_arguments::client_arguments(const char* synopsis) {
    for (std::string_view rest = synopsis; !rest.empty();) {
        std::string_view word = rest.substr(0, rest.find_first_of(" |"));
        const bool before_bar = rest.size() > word.size() && rest[word.size()] == '|';
        const bool after_bar = count_ && rest.data() != synopsis && rest.data()[-1] == '|';
        rest.remove_prefix(std::min(word.size() + 1, rest.size()));
        need kind = before_bar || after_bar ? need::one_of_these : need::required;
        if (word.front() == '!' || word.front() == '[') {
            kind = word.front() == '!' ? need::absent : need::optional;
            word = word.substr(1, word.find(']') - 1);
        }
        entries_.at(count_++) = {static_cast<uint8_t>(client_argument(word).index()), kind};
    }
}

} // namespace tarv_os
