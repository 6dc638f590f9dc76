// The content of script elements: text or hexadecimal digits, with nested elements that encode
// their own content.

#include "common/lib/codec/base64.h"
#include "common/lib/crypto/cipher.h"
#include "common/lib/crypto/digest.h"
#include "common/lib/crypto/md5.h"
#include "common/lib/crypto/sha.h"
#include "common/lib/str.h"
#include "test/test.h"
#include "test/values.h"

#include <charconv>

namespace tarv_os {

// ---- Text between the elements

// Reads pairs of hexadecimal digits, and skips everything else.
std::string test_read_hex(std::string_view digits) {
    std::string bytes;
    const char* const end = digits.data() + digits.size();
    const char* stray = nullptr; // first letter or digit that doesn't belong to a byte
    for (const char* at = digits.data(); at < end;) {
        uint8_t byte = 0;
        const char* after = std::from_chars(at, std::min(at + 2, end), byte, 16).ptr;
        if (after == at + 2)
            bytes += static_cast<char>(byte);
        else if (!stray && isalnum(static_cast<unsigned char>(*at))) // the rest are separators
            stray = at;
        at = std::max(after, at + 1);
    }
    if (stray)
        remark(lib_string("no pair of digits: %s",
                          std::string(stray, std::min<size_t>(end - stray, 8))));
    return bytes;
}

// If the text is on lines of its own, its last line end and the indentation after it aren't part of
// it.
static std::string plain_characters(const char* text) {
    std::string decoded(text);
    decoded.resize(xml_decode_entities(decoded.data(), text));
    const size_t last = decoded.find_last_not_of(' ');
    if (last == std::string::npos || decoded[last] != '\n')
        return decoded;
    decoded.resize(last);
    if (decoded.ends_with('\r'))
        decoded.pop_back();
    return decoded;
}

// ---- Encoders

template <class Digest>
static std::string digest_of_content(const script_element& element) {
    const auto digest = digest_of<Digest>(test_read_data(element));
    return {digest.begin(), digest.end()};
}

// Pads the bytes with zeros to the length given by the attribute.
static std::string filled_up(std::string bytes, const script_element& element, const char* name) {
    uint32_t length = 0;
    test_read_attr_u32(length, element, name);
    bytes.resize(std::max<size_t>(bytes.size(), std::min(length, test_max_length)));
    return bytes;
}

static std::string rc4_key_of(const script_element& element) {
    if (const char* password = element.attribute("pwd"))
        return filled_up(password, element, "pwd-padding");
    std::array<uint8_t, 128> key;
    const size_t length = str::hex_to_bytes(element.attribute("key"), key);
    return {key.begin(), key.begin() + length};
}

static std::string rc4_of_content(const script_element& element) {
    const std::string plain = filled_up(test_read_data(element), element, "padding");
    const auto encrypted = rc4(plain, rc4_key_of(element));
    return {encrypted.begin(), encrypted.end()};
}

struct content_encoder {
    std::string_view element;
    std::string (*encode)(const script_element& element);
    bool is_binary; // if plain characters surround the encoder, binary output is written as digits
};

static constexpr content_encoder encoders[] = {
    {"sha1", digest_of_content<sha1>, true},
    {"sha256", digest_of_content<sha256>, true},
    {"md5", digest_of_content<md5>, true},
    {"rc4", rc4_of_content, true},
    {"urlencode", [](const script_element& e) { return str::url_encode(test_read_data(e)); },
     false},
    {"base64encode", [](const script_element& e) { return base64_encode(test_read_data(e)); },
     false},
    {"s", [](const script_element&) { return std::string(" "); }, false},
    {"z", [](const script_element&) { return std::string(1, '\0'); }, false},
    {"crlf", [](const script_element&) { return std::string("\r\n"); }, false},
    {"cr", [](const script_element&) { return std::string("\r"); }, false},
    {"lf", [](const script_element&) { return std::string("\n"); }, false},
};

static std::string encoded(const script_element& element, bool between_digits) {
    const auto encoder = std::ranges::find(encoders, element.name(), &content_encoder::element);
    if (encoder == std::end(encoders)) {
        remark(lib_string("no element for texts: <%s>", element.name()));
        return {};
    }
    const std::string bytes = encoder->encode(element);
    return encoder->is_binary && !between_digits
               ? lib_string("%.*H", bytes.size(), byte_view(bytes))
               : bytes;
}

static std::string content_of(const script_element& element, bool digits) {
    std::string data;
    if (!element)
        return data;
    const xml_io& document = element.document();
    script_element child = element.first_child();
    for (auto at = document.get_first(element.index()); at != xml_io::none;
         at = document.get_next(element.index(), at)) {
        switch (document.type(at)) {
        case xml_io::node_type::element:
            data += encoded(child, digits);
            child = child.next_sibling();
            break;
        case xml_io::node_type::content:
            data += digits ? test_read_hex(document.text(at)) : plain_characters(document.text(at));
            break;
        case xml_io::node_type::attribute:
        case xml_io::node_type::value:
        case xml_io::node_type::packet:
        case xml_io::node_type::reference:
            break;
        }
    }
    return data;
}

std::string test_read_data(const script_element& element) {
    return content_of(element, str::view(element.attribute("type")) == "hex");
}

std::string test_read_hex_data(const script_element& element) {
    return content_of(element, true);
}

std::string test_read_text_data(const script_element& element) {
    return content_of(element, false);
}

} // namespace tarv_os
