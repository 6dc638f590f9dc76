// How scripts describe packets.

#include "common/lib/bytes.h"
#include "common/lib/document/json.h"
#include "common/lib/str.h"
#include "common/media/stun.h"
#include "test/test.h"
#include "test/values.h"

namespace tarv_os {

// Creates a packet from the attribute "data". With "len", a short text is repeated up to that
// length.
static packet packet_of_data(const script_element& element) {
    const str::view text = element.attribute("data");
    if (text.empty())
        return {};
    uint32_t length = 0;
    test_read_attr_u32(length, element, "len");
    if (length == 0 || length >= test_max_length)
        return packet(text);
    std::string repeated;
    while (repeated.size() < length)
        repeated += text.substr(0, length - repeated.size());
    return packet(repeated);
}

// Joins the lines of a text, without their indentation.
static std::string joined_lines(std::string_view text) {
    std::string joined;
    while (!text.empty()) {
        text.remove_prefix(std::min(text.size(), text.find_first_not_of(" \t\r\n")));
        const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
        joined += line;
        text.remove_prefix(line.size());
    }
    return joined;
}

static stun_transaction transaction_of(const char* digits) {
    stun_transaction made{};
    str::hex_to_bytes(digits, made);
    std::ranges::copy(stun_magic_cookie, made.begin());
    return made;
}

static packet stun_request_of(const script_element& element, const stun_transaction& transaction) {
    stun_credentials user;
    test_read_attr_text(user.local_fragment, element, "lfrag");
    test_read_attr_text(user.remote_fragment, element, "rfrag");
    test_read_attr_text(user.password, element, "password");
    if (!user.local_fragment || !user.remote_fragment || !user.password)
        return stun_binding_request(transaction);
    stun_check check;
    uint32_t tie_breaker = 0;
    test_read_attr_u32(check.priority, element, "priority");
    test_read_attr_unless_false(check.controlling, element, "controlling");
    test_read_attr_u32(tie_breaker, element, "tiebreaker");
    test_read_attr_unless_false(check.use_candidate, element, "nominated");
    check.tie_breaker = tie_breaker;
    return stun_check_request(transaction, user, check);
}

static packet stun_response_of(const script_element& element, const stun_transaction& transaction) {
    stun_mapping mapping;
    text password;
    test_read_attr_addr(mapping.address, element, "addr");
    test_read_attr_u16(mapping.port, element, "port");
    test_read_attr_text(password, element, "password");
    return stun_success_response(transaction, mapping, {.password = password});
}

static packet stun_error_of(const script_element& element, const stun_transaction& transaction) {
    uint16_t error = 0;
    test_read_attr_u16(error, element, "error");
    return stun_error_response(transaction, error);
}

// Creates a STUN message. Returns an empty packet if the kind of message is unknown.
static packet stun_of(const script_element& element) {
    const char* id = element.attribute("id");
    const char* message = element.attribute("message");
    if (!id || !message)
        return {};
    const std::string_view kind = message;
    const stun_transaction transaction = transaction_of(id);
    if (kind == "REQUEST")
        return stun_request_of(element, transaction);
    if (kind == "RESPONSE")
        return stun_response_of(element, transaction);
    if (kind == "ERROR")
        return stun_error_of(element, transaction);
    return {};
}

packet test_read_packet(const script_element& element, packet otherwise) {
    if (!element)
        return otherwise;
    packet made = packet_of_data(element);
    const str::view type = element.attribute("type");
    if (type == "hex" || type == "text") {
        made.put_tail(test_read_data(element));
    } else if (type == "nobreak") {
        made.put_tail(joined_lines(test_read_data(element)));
    } else if (type == "json") {
        json_io document(test_read_data(element));
        if (document.decode())
            document.encode(made);
        else
            remark("this is no JSON");
    } else if (type == "stun") {
        if (packet message = stun_of(element))
            made = std::move(message);
    } else if (!type.empty()) {
        remark(lib_string("no type of packet: %s", type));
    } else if (!made && !test_read_data(element).empty()) {
        remark(lib_string("what <%s> holds counts only with a type, such as type=\"text\"",
                          element.name()));
    }
    uint32_t code = 0;
    test_read_attr_flags(code, element, "code");
    if (made)
        made.set_sort_key(static_cast<int32_t>(code));
    return made;
}

bool test_is_text(std::string_view bytes) {
    return std::ranges::all_of(
        bytes, [](char c) { return (c >= ' ' && c < 0x7f) || c == '\r' || c == '\n'; });
}

// Writes blanks and line ends at the edges of a text as elements, since the reader would drop them.
std::string test_text_source(std::string_view text) {
    std::string source;
    for (size_t at = 0; at < text.size(); ++at) {
        const char c = text[at];
        if (text.substr(at).starts_with("\r\n")) {
            source += "<crlf/>";
            ++at;
        } else if (c == '\r' || c == '\n') {
            source += c == '\r' ? "<cr/>" : "<lf/>";
        } else if (c == ' ' && (source.empty() || source.ends_with('>'))) {
            source += "<s/>";
        } else {
            source += xml_escape({&c, 1});
        }
    }
    return source;
}

std::string test_hex_source(const packet& from) {
    const std::string bytes = from.str();
    return lib_string("%.*H", bytes.size(), byte_view(bytes));
}

std::string test_packet_source(const char* name, const packet& from) {
    const std::string bytes = from.str();
    const bool is_text = test_is_text(bytes);
    const std::string code =
        from.sort_key() ? lib_string(" code=\"%i\"", from.sort_key()) : std::string();
    return lib_string("<%s type=\"%s\"%s>%s</%s>", name, is_text ? "text" : "hex", code,
                      is_text ? test_text_source(bytes) : test_hex_source(from), name);
}

bool test_packet_equal(const packet& a, const packet& b) {
    if (!a || !b)
        return !a && !b;
    return a.equal(b) && a.sort_key() == b.sort_key();
}

} // namespace tarv_os
